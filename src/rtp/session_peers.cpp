/*
 * Keeps the session's peers by id, with a second map from SSRC to id, and works out from their
 * records who is silent, who is mixed and who matches a participant elsewhere. Packets and reports
 * refresh lastActivity through OnHeard, and the alarms, the timeout and the list of the most
 * silent all measure from it. Times are 32-bit ticks compared by unsigned subtraction, which stays
 * right when the tick wraps.
 */
#include "rtp/session_peers.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <ranges>
#include <span>
#include <string_view>
#include <utility>

#include "rtp/rtp_library.h"
#include "rtp/sent_reports.h"

namespace {

uint64_t NtpOf(const tZelSenderReport& report) {
    return uint64_t{report.ntp_seconds} << 32 | report.ntp_fraction;
}

// How far apart two sender reports were made, in ms, if their senders have one clock.
int64_t Distance(const tZelSenderReport& a, const tZelSenderReport& b) {
    // The difference is signed, in units of 2^-32 s. One second is 2^32: shifted by 10 it is 2^22,
    // times 1000 and shifted by 22 it is 1000 ms. The ages then bring both reports to the present:
    // if a was made 1000 ms after b, with ages 500 and 1500, the result is 1000 - 1500 + 500 = 0,
    // so the clocks agree.
    const int64_t difference = static_cast<int64_t>(NtpOf(a) - NtpOf(b));
    // In steps: a product of the whole would overflow after 25 days.
    return ((difference >> 10) * 1000 >> 22) - int64_t{b.age} + int64_t{a.age};
}

}  // namespace

void tSessionPeer::OnPacket(const RTP_Address& sender, uint32_t now) {
    // The client's record has no room for an IPv6 address.
    mask |= sender.kind == RTP_Address::kIPv6 ? ZEL_INFO_PORT : ZEL_INFO_ADDRESS | ZEL_INFO_PORT;
    track.OnPacket(sender, now);
}

void tSessionPeer::SetText(const RTCP_SdesItem& item) {
    constexpr size_t kLongest = 254;
    const size_t index = static_cast<size_t>(item.type) - 1;
    const uint32_t bit = ZEL_INFO_CNAME << index;
    const bool isPriv = item.type == SdesType::Priv;
    const std::string_view first = (isPriv ? item.prefix : item.text).substr(0, kLongest);
    // A PRIV item fills two neighbouring texts, its prefix at its own index and its value at the
    // next.
    const std::string_view second = isPriv ? item.text.substr(0, kLongest) : std::string_view();

    const bool empty = first.empty() && second.empty();
    // An empty item withdraws a text that was known. For one that was never known there is nothing
    // to do, not even to make room for texts.
    if (empty && !(mask & bit)) return;
    mask = empty ? mask & ~bit : mask | bit;
    if (texts.empty()) texts.resize(RTP_ChannelParams::kTexts);
    texts[index] = first;
    if (isPriv) texts[index + 1] = second;
}

uint32_t tSessionPeers::List(uint32_t maxCount, uint32_t* ids, uint32_t skip) const {
    // The map is ordered by id, so skip pages through it: a skip of 10 and a maxCount of 5 give
    // the 11th to the 15th. ids must have room for maxCount.
    auto wanted = peers_ | std::views::keys | std::views::drop(skip) | std::views::take(maxCount);
    return static_cast<uint32_t>(std::ranges::copy(wanted, ids).out - ids);
}

tSessionPeer* tSessionPeers::Find(uint32_t id) {
    const auto peer = peers_.find(id);
    return peer == peers_.end() ? nullptr : &peer->second;
}

tSessionPeer* tSessionPeers::FindBySsrc(uint32_t ssrc) {
    const auto known = bySsrc_.find(ssrc);
    return known == bySsrc_.end() ? nullptr : Find(known->second);
}

void tSessionPeers::Add(tSessionPeer peer) {
    const uint32_t id = peer.id, ssrc = peer.ssrc;
    // The peer goes in first. If the second insertion throws, Remove can still find the id,
    // whereas an SSRC entry without its peer would be out of its reach. An id that is already
    // there keeps its old record.
    peers_.emplace(id, std::move(peer));
    bySsrc_.emplace(ssrc, id);
}

void tSessionPeers::Remove(uint32_t id) {
    const auto peer = peers_.find(id);
    if (peer == peers_.end()) return;
    bySsrc_.erase(peer->second.ssrc);
    peers_.erase(peer);
}

void tSessionPeers::OnHeard(tSessionPeer& peer, uint32_t now) {
    peer.lastActivity = now;
    alarms_.OnHeard(peer.id, peer.alarm);
}

void tSessionPeers::NoteMixing(tSessionPeer& peer, const RTP_Packet& packet, uint32_t now) {
    // A packet of its own shows that the peer is heard directly again.
    if (peer.mixer != 0) {
        LogPrintfSafe(&log_, kLogFull, "Peer (%08X) unmixed from (%08X)", peer.id, peer.mixer);
        peer.mixer = 0;
    }
    for (size_t i = 0; i < packet.csrcCount; ++i) {
        tSessionPeer* const contributor = Find(packet.csrcSources[i]);
        if (contributor == nullptr) continue;
        OnHeard(*contributor, now);
        // A mixer may name itself among the contributors. It counts as heard, but is not mixed to
        // itself.
        if (contributor == &peer) continue;
        if (contributor->mixer == 0) {
            LogPrintfSafe(&log_, kLogFull, "Peer (%08X) mixed to (%08X)", contributor->id, peer.id);
        }
        contributor->mixer = peer.id;
    }
}

uint32_t tSessionPeers::MixerOf(const tSessionPeer& peer) const {
    // Remove leaves the mixer's id in the peers it spoke for, so it is checked here at each
    // reading.
    return peers_.contains(peer.mixer) ? peer.mixer : 0;
}

uint32_t tSessionPeers::GetReportedLoss(uint32_t now) const {
    constexpr uint32_t kOldestMs = 15000;  // two reports may get lost
    uint32_t worst = 0;
    for (const auto& [id, peer] : peers_) {
        if (peer.byPeer.age != 0 && now - peer.byPeer.age <= kOldestMs)
            worst = std::max(worst, peer.byPeer.fraction_lost);
    }
    // The loss is in 1/256 and is rounded up, so that the least loss still shows: 1 gives 355 /
    // 256 = 1 percent, 64 gives 25, and 0 stays 0.
    return (worst * 100 + 255) / 256;
}

void tSessionPeers::SetAlarmThresholds(const tPeerAlarmThresholds& thresholds) {
    alarms_.SetThresholds(thresholds);
    // A peer is not forgotten before its silence could be told.
    if (thresholds.silenceMs != tPeerAlarmThresholds::kOff) {
        // The timeout is only ever raised here. A shorter threshold later doesn't bring it down.
        timeoutMs_ = std::max(timeoutMs_, thresholds.silenceMs);
    }
}

void tSessionPeers::CheckAlarms(uint32_t now) {
    for (auto& [id, peer] : peers_) alarms_.CheckSilence(id, peer.alarm, now - peer.lastActivity);
    // Asked once for the whole round, so that the playout of all peers is checked together or not
    // at all.
    if (!alarms_.IsPlayoutDue(now)) return;
    for (auto& [id, peer] : peers_) alarms_.CheckPlayout(id, peer.alarm);
}

void tSessionPeers::ForgiveSilence(uint32_t now, uint32_t pause) {
    for (auto& [id, peer] : peers_) {
        const uint32_t silence = now - peer.lastActivity;
        // The pause is taken off the silence, but no more than there is: 5000 ms less a pause of
        // 3000 leaves 2000, and a pause of 8000 leaves 0. Otherwise lastActivity would lie in the
        // future and the next subtraction would wrap to a huge silence.
        peer.lastActivity = now - (silence - std::min(silence, pause));
    }
}

std::vector<uint32_t> tSessionPeers::ListTimedOut(size_t most, uint32_t now) const {
    std::vector<uint32_t> silent;
    for (const auto& [id, peer] : peers_) {
        if (silent.size() == most) break;
        if (now - peer.lastActivity >= timeoutMs_) silent.push_back(id);
    }
    return silent;
}

std::vector<uint32_t> tSessionPeers::ListMostSilent(size_t most, uint32_t now) const {
    std::vector<std::pair<uint32_t, uint32_t>> silences;
    silences.reserve(peers_.size());
    for (const auto& [id, peer] : peers_) silences.emplace_back(now - peer.lastActivity, id);
    most = std::min(most, silences.size());
    // The silence comes first in each pair and so decides the order. Only the first part is
    // separated from the rest: its ids are the most silent, but in no order among themselves. The
    // limit above keeps the iterator within the vector.
    std::ranges::nth_element(silences, silences.begin() + most, std::greater());
    const auto ids = silences | std::views::take(most) | std::views::values;
    return {ids.begin(), ids.end()};
}

uint32_t tSessionPeers::FindMatching(const tZelSdesInfo& identity, const tZelSenderReport& timing,
                                     uint32_t now) const {
    constexpr uint32_t kOldestMs = 10000;
    constexpr int64_t kFarthestSeconds = 10;
    constexpr int64_t kFarthestMs = 700;  // farther: the person's clock was set in between
    const auto usable = [](const tZelSenderReport& report) {
        return report.age != 0 && report.age <= kOldestMs && NtpOf(report) != 0;
    };
    // Without a recent report of the other participant nothing is matched, not even by CNAME.
    if (!usable(timing)) return 0;

    const std::string_view cname(identity.cname, strnlen(identity.cname, sizeof identity.cname));
    uint32_t nearest = 0;
    int64_t smallest = INT64_MAX;
    for (const auto& [id, peer] : peers_) {
        const tZelSenderReport report = WithAge(peer.ofPeer, now);
        // Where both CNAMEs are known they decide alone: a different one rules the peer out, and
        // an equal one ends the search, with no match if the clocks disagree. A peer that is heard
        // through a mixer is given as that mixer.
        if (identity.mask & peer.mask & ZEL_INFO_CNAME) {
            if (peer.texts[0] != cname) continue;
            if (usable(report) && std::abs(Distance(timing, report)) > kFarthestMs) return 0;
            const uint32_t mixer = MixerOf(peer);
            return mixer != 0 ? mixer : id;
        }
        const int64_t seconds = int64_t{timing.ntp_seconds} - report.ntp_seconds;
        if (!usable(report) || std::abs(seconds) > kFarthestSeconds) continue;
        const int64_t distance = std::abs(Distance(timing, report));
        // Among peers without a CNAME to compare, the nearest clock wins. On a tie the lower id
        // stays, since the map is walked upwards.
        if (distance < smallest) {
            smallest = distance;
            nearest = id;
        }
    }
    return nearest;
}
