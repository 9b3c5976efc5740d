#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <utility>

#include "rtp/session.h"
#include "rtp/transport.h"

namespace {

constexpr uint32_t kReportStepMs = 500;
constexpr uint32_t kTimeoutStepMs = 5000;
constexpr uint32_t kStoodStillMs = 1000;
constexpr int kMostRemoved = 32;  // at once: a flood of strangers ends as a flood of farewells

// A tick as its age; 0 stays "never".
template <typename Report>
Report WithAge(Report report, uint32_t now) {
    if (report.age != 0) report.age = now - report.age;
    return report;
}

uint64_t NtpOf(const tZelSenderReport& report) {
    return uint64_t{report.ntp_seconds} << 32 | report.ntp_fraction;
}

// How far apart two sender reports were made, in ms, if their senders have one clock.
int64_t Distance(const tZelSenderReport& a, const tZelSenderReport& b) {
    const int64_t difference = static_cast<int64_t>(NtpOf(a) - NtpOf(b));
    return (difference * 1000 >> 32) - int64_t{b.age} + int64_t{a.age};
}

}  // namespace

bool tSession::Process() {
    tLockGuard guard(lock_);
    if (channel_ == nullptr) return false;
    const uint32_t now = clock_.TickMs();
    const uint32_t pause = now - std::exchange(processTick_, now);
    if (pause > kStoodStillMs) ForgiveSilence(now, pause);
    sent_.Forget(now);
    if (now - timeoutStepTick_ >= kTimeoutStepMs && RemoveSilentPeers(now)) timeoutStepTick_ = now;
    if (now - reportStepTick_ < kReportStepMs) return false;
    reportStepTick_ = now;
    SendDueReport(now);
    CheckAlarms(now);
    return true;
}

void tSession::SendDueReport(uint32_t now) {
    bool due = false;
    Library("RTCP_MultiSessionIsReportDue", [&] {
        due = RTCP_MultiSessionIsReportDue(*channel_, now);
        return RTP_Error::Ok;
    });
    if (!due) return;
    std::array<uint8_t, kMaxRtcpSize> compound;
    uint32_t count = 0;
    const uint32_t size = PackReadyPackets(compound, count);
    if (size == 0 || !SendRtcp(std::span(compound).first(size))) return;
    RecordSentReport(outRecords_[0], now);
}

void tSession::RecordSentReport(const RTCP_Packet& report, uint32_t now) {
    if (report.type == RTCP_Packet::kSenderReport) {
        if (sentReports_.size() == kSentReports) sentReports_.pop_back();
        sentReports_.insert(sentReports_.begin(),
                            {static_cast<uint32_t>(report.ntpTime >> 16), now});
        lastSenderReport_ = SenderReportOf(report, now);
    }
    for (const RTCP_ReportBlock& block : report.reports) {
        if (Peer* const peer = FindPeer(block.source)) peer->aboutPeer = ReportOf(block, now);
    }
}

tZelSenderReport tSession::SenderReportOf(const RTCP_Packet& report, uint32_t now) {
    const auto seconds = static_cast<uint32_t>(report.ntpTime >> 32);
    return {now,
            seconds,
            static_cast<uint32_t>(report.ntpTime),
            report.rtpTimestamp,
            report.packetCount,
            report.octetCount};
}

tZelReceiverReport tSession::ReportOf(const RTCP_ReportBlock& block, uint32_t now) {
    return {.age = now,
            .fraction_lost = block.fractionLost,
            .lost = block.lost,
            .highest_sequence = block.highestSequence,
            .jitter = block.jitter,
            .last_report = block.lastReport,
            .delay = block.sinceLastReport,
            .round_trip = 0};
}

// While this process stood still, it heard nobody.
void tSession::ForgiveSilence(uint32_t now, uint32_t pause) {
    for (auto& [id, peer] : peers_) {
        const uint32_t silence = now - peer.lastActivity;
        peer.lastActivity = now - (silence - std::min(silence, pause));
    }
}

void tSession::CheckAlarms(uint32_t now) {
    for (auto& [id, peer] : peers_) alarms_.CheckSilence(id, peer.alarm, now - peer.lastActivity);
    if (!alarms_.IsPlayoutDue(now)) return;
    for (auto& [id, peer] : peers_) alarms_.CheckPlayout(id, peer.alarm);
}

bool tSession::RemoveSilentPeers(uint32_t now) {
    int removed = 0;
    for (auto next = peers_.begin(); next != peers_.end();) {
        const auto peer = next++;
        if (now - peer->second.lastActivity < peerTimeoutMs_) continue;
        if (++removed > kMostRemoved) return false;
        log_.Print(kLogWarnings, "Peer Removed by Timeout|id:%08X", peer->first);
        if (transport_ && transport_->SendsTo(peer->second.track.Home())) {
            lostSsrc_ = peer->second.ssrc;
            lostTrack_ = peer->second.track;
        }
        RemovePeer(peer);
    }
    return true;
}

// Whoever has been silent longest goes.
void tSession::MakeRoom(uint32_t now) {
    constexpr size_t kMostPeers = 5'000;
    if (peers_.size() <= kMostPeers) return;
    std::vector<std::pair<uint32_t, uint32_t>> silences;
    silences.reserve(peers_.size());
    for (const auto& [id, peer] : peers_) silences.emplace_back(now - peer.lastActivity, id);
    const auto leaving = std::span(silences).first(kMostRemoved);
    std::ranges::nth_element(silences, silences.begin() + kMostRemoved, std::greater());
    for (const auto& [silence, id] : leaving) RemovePeer(peers_.find(id));
}

void tSession::SetAlarmThresholds(const tPeerAlarmThresholds& thresholds) {
    tLockGuard guard(lock_);
    alarms_.SetThresholds(thresholds);
    // A peer is not forgotten before its silence could be told.
    if (thresholds.silenceMs != tPeerAlarmThresholds::kOff) {
        peerTimeoutMs_ = std::max(peerTimeoutMs_, thresholds.silenceMs);
    }
}

tPeerAlarmThresholds tSession::GetAlarmThresholds() {
    tLockGuard guard(lock_);
    return alarms_.GetThresholds();
}

uint32_t tSession::GetLastSenderReport(tZelSenderReport& out) {
    tLockGuard guard(lock_);
    if (channel_ == nullptr) return ZEL_FAILED;
    out = WithAge(lastSenderReport_, clock_.TickMs());
    return ZEL_OK;
}

uint32_t tSession::GetPeerReports(uint32_t peer, tZelReceiverReport* aboutPeer,
                                  tZelSenderReport* ofPeer, tZelReceiverReport* byPeer) {
    tLockGuard guard(lock_);
    if (channel_ == nullptr) return ZEL_FAILED;
    const Peer* const found = FindPeer(peer);
    if (found == nullptr) return ZEL_NO_PARTICIPANT;
    const uint32_t now = clock_.TickMs();
    if (aboutPeer) *aboutPeer = WithAge(found->aboutPeer, now);
    if (ofPeer) *ofPeer = WithAge(found->ofPeer, now);
    if (byPeer) *byPeer = WithAge(found->byPeer, now);
    return ZEL_OK;
}

uint32_t tSession::GetReportedLoss() {
    constexpr uint32_t kOldestMs = 15000;  // two reports may get lost
    tLockGuard guard(lock_);
    const uint32_t now = clock_.TickMs();
    uint32_t worst = 0;
    for (const auto& [id, peer] : peers_) {
        if (peer.byPeer.age != 0 && now - peer.byPeer.age <= kOldestMs)
            worst = std::max(worst, peer.byPeer.fraction_lost);
    }
    return (worst * 100 + 255) / 256;
}

uint32_t tSession::FindMatchingPeer(const tZelSdesInfo& identity, const tZelSenderReport& timing) {
    constexpr uint32_t kOldestMs = 10000;
    constexpr int64_t kFarthestSeconds = 10;
    constexpr int64_t kFarthestMs = 700;  // farther: the person's clock was set in between
    const auto usable = [](const tZelSenderReport& report) {
        return report.age != 0 && report.age <= kOldestMs && NtpOf(report) != 0;
    };
    tLockGuard guard(lock_);
    if (channel_ == nullptr || !usable(timing)) return 0;

    const uint32_t now = clock_.TickMs();
    const std::string_view cname(identity.cname, strnlen(identity.cname, sizeof identity.cname));
    uint32_t nearest = 0;
    int64_t smallest = INT64_MAX;
    for (const auto& [id, peer] : peers_) {
        if (identity.mask & peer.mask & ZEL_INFO_CNAME) {
            if (peer.texts[0] != cname) continue;
            const tZelSenderReport report = WithAge(peer.ofPeer, now);
            if (usable(report) && std::abs(Distance(timing, report)) > kFarthestMs) return 0;
            const uint32_t mixer = MixerOf(peer);
            return mixer != 0 ? mixer : id;
        }
        const tZelSenderReport report = WithAge(peer.ofPeer, now);
        const int64_t seconds = int64_t{timing.ntp_seconds} - report.ntp_seconds;
        if (!usable(report) || std::abs(seconds) > kFarthestSeconds) continue;
        const int64_t distance = std::abs(Distance(timing, report));
        if (distance < smallest) {
            smallest = distance;
            nearest = id;
        }
    }
    return nearest;
}
