/*
 * Posts events for a peer that falls silent, is heard again, loses many packets or has much media
 * waiting. A flag in the peer lets silence be reported once until the peer is heard again, while
 * loss and delay are posted at each check that finds them over their thresholds. CheckPlayout uses
 * playout_ without a null test, so IsPlayoutDue has to have returned true first.
 */
#include "rtp/peer_alarms.h"

#include <algorithm>

#include "zelaudiolib.h"

void tPeerAlarms::OnHeard(uint32_t id, Peer& peer) {
    if (!peer.silent_) return;
    peer.silent_ = false;
    Post(ZEL_EVENT_HEARD_AGAIN, id);
}

void tPeerAlarms::CheckSilence(uint32_t id, Peer& peer, uint32_t silenceMs) {
    if (peer.silent_ || silenceMs <= thresholds_.silenceMs) return;
    peer.silent_ = true;
    Post(ZEL_EVENT_SILENT, id);
}

// The share lost over the last five samples; 0 until there are as many.
double tPeerAlarms::Peer::PushSample(Sample sample) {
    // A counter that went back began anew.
    if (samples_[0].all > sample.all) count_ = 0;
    std::shift_right(samples_.begin(), samples_.end(), 1);
    samples_[0] = sample;
    count_ = std::min(count_ + 1, samples_.size());
    // Both counters are totals, so the share comes from newest minus oldest: from 100 packets with
    // 2 lost to 300 with 12 lost is 10 / 200, or 50 per mille.
    const uint32_t all = sample.all - samples_.back().all;
    const uint32_t lostBefore = samples_.back().lost;  // more, where some were rebuilt since
    if (count_ < samples_.size() || all == 0 || sample.lost < lostBefore) return 0;
    return double(sample.lost - lostBefore) / all;
}

bool tPeerAlarms::IsPlayoutDue(uint32_t now) {
    constexpr uint32_t kStepMs = 2001;
    constexpr uint32_t kOff = tPeerAlarmThresholds::kOff;
    if (thresholds_.lossPerMille == kOff && thresholds_.waitingMs == kOff) return false;
    // The unsigned difference stays right when the clock wraps.
    if (now - playoutTick_ < kStepMs || playout_ == nullptr) return false;
    playoutTick_ = now;
    return true;
}

void tPeerAlarms::CheckPlayout(uint32_t id, Peer& peer) {
    tPlayoutInfo played;
    if (!playout_->GetPlayoutInfo(id, played)) return;
    if (thresholds_.lossPerMille != tPeerAlarmThresholds::kOff &&
        static_cast<uint64_t>(peer.PushSample({played.received, played.lost}) * 1000) >
            thresholds_.lossPerMille) {
        Post(ZEL_EVENT_LOSS, id);
    }
    if (played.waitingMs > thresholds_.waitingMs) Post(ZEL_EVENT_DELAY, id);
}
