#include <utility>

#include "rtp/session.h"
#include "rtp/transport.h"

namespace {

constexpr uint32_t kReportStepMs = 500;
constexpr uint32_t kTimeoutStepMs = 5000;
constexpr uint32_t kStoodStillMs = 1000;
constexpr size_t kMostRemoved = 32;  // at once: a flood of strangers ends as a flood of farewells

}  // namespace

bool tSession::Process() {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return false;
    const uint32_t now = clock_.TickMs();
    const uint32_t pause = now - std::exchange(processTick_, now);
    if (pause > kStoodStillMs) peers_.ForgiveSilence(now, pause);
    sent_.Forget(now);
    if (now - timeoutStepTick_ >= kTimeoutStepMs && RemoveSilentPeers(now)) timeoutStepTick_ = now;
    if (now - reportStepTick_ < kReportStepMs) return false;
    reportStepTick_ = now;
    SendDueReport(now);
    peers_.CheckAlarms(now);
    return true;
}

void tSession::SendDueReport(uint32_t now) {
    bool due = false;
    CallLibrary("RTCP_MultiSessionIsReportDue", [&](RTP_Channel& channel) {
        due = RTCP_MultiSessionIsReportDue(channel, now);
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
    if (report.type == RTCP_Packet::kSenderReport) sentReports_.Add(report, now);
    for (const RTCP_ReportBlock& block : report.reports) {
        if (tSessionPeer* const peer = peers_.Find(block.source))
            peer->aboutPeer = ReceiverReportOf(block, now);
    }
}

bool tSession::RemoveSilentPeers(uint32_t now) {
    const std::vector<uint32_t> silent = peers_.ListTimedOut(kMostRemoved, now);
    for (const uint32_t id : silent) {
        log_.Print(kLogWarnings, "Peer Removed by Timeout|id:%08X", id);
        RemovePeer(id);
    }
    return silent.size() < kMostRemoved;
}

// Whoever has been silent longest goes.
void tSession::MakeRoom(uint32_t now) {
    constexpr size_t kMostPeers = 5'000;
    if (peers_.Count() <= kMostPeers) return;
    for (const uint32_t id : peers_.ListMostSilent(kMostRemoved, now)) RemovePeer(id);
}
