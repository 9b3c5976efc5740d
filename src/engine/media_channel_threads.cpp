// The ways of packets through a channel, and the threads that move them.
#include <algorithm>

#include "ars/ars_feedback.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"
#include "rtp/app_check_code.h"

namespace {

constexpr uint32_t kEncodeWaitMs = 20;
constexpr uint32_t kSendWaitMs = 50;  // its timers count in half seconds

}  // namespace

void tMediaChannel::EncodeThreadProc(Event& stop) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::EncodeThreadProc()", GetName());
    SetThreadPriority(ThreadPriority::Highest);
    const uint32_t wait = IsVideo() ? Event::kForever : kEncodeWaitMs;
    for (;;) {
        const int signalled = WaitAny({&stop, &part_.GetEncodeEvent()}, wait);
        if (signalled == 1) return;
        TryStep([&] { part_.EncodeStep(signalled == 2); });
    }
}

void tMediaChannel::SendThreadProc(Event& stop) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SendThreadProc()", GetName());
    SetThreadPriority(ThreadPriority::Highest);
    uint32_t lastTick = Clock::System().TickMs();
    // Routers let nobody in before something has left: who joins muted sends a keep-alive at once.
    constexpr uint32_t kFirstPacketMs = 100;  // who isn't muted needs none
    uint32_t lastSend = lastTick + kFirstPacketMs - keepAliveMs_;
    bool heldBack = false;  // the queue's event stays set while its pacer lets nothing out
    for (bool running = true; running;) {
        const int signalled =
            heldBack ? WaitAny({&stop}, 1)
                     : WaitAny({&stop, &queue_.GetEvent(), ports_.Transport().GetOwedEvent()},
                               kSendWaitMs);
        const uint32_t now = Clock::System().TickMs();
        if (signalled == 1) running = false;
        TryStep([&] {
            if (signalled == 2 || heldBack) {
                const int32_t result = SendQueuedPacket();
                heldBack = result == tOutgoingQueue::kHeldBack;
                if (result == tOutgoingQueue::kSent) lastSend = now;
            }
            if (now != lastTick) {
                lastTick = now;
                const tLockGuard guard(lock_);
                session_.Process();
            }
            if (keepAliveMs_ == 0) {
                lastSend = now;
            } else if (now - lastSend > keepAliveMs_) {
                session_.SendKeepAlive();
                lastSend = now;
            }
            // Only this thread's owner ends the transport, after this thread.
            ports_.Transport().FinishSends();
        });
    }
}

int32_t tMediaChannel::SendQueuedPacket() {
    tPacketSinkFor sink([this](RTP_Packet& packet) {
        // A standstill leaves one or two. On a machine that can't keep up all are late, and go out.
        outdated_ = part_.IsOutdated(packet) ? outdated_ + 1 : 0;
        if (outdated_ == 1 || outdated_ == 2) return false;
        packet.streamKey = handle_;
        session_.PrepareBeforeFEC(packet);
        {
            const tLockGuard session(session_.GetLock());
            part_.RateControl().OnPacketSent(Clock::System().TickMs(), packet);
        }
        return session_.SendPacket(packet);
    });
    return queue_.PopMediaPacket(sink);
}

bool tMediaChannel::OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data,
                                uint32_t waitedMs) {
    const tLockGuard guard(lock_);
    return session_.ReceiveRtp(sender, data, waitedMs);
}

bool tMediaChannel::OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) {
    const tLockGuard guard(lock_);
    return session_.ReceiveRtcp(sender, data);
}

uint32_t tMediaChannel::PushMediaPacket(uint32_t kind, std::span<const uint8_t> packet) {
    if (kind > ZEL_PACKET_RTCP) return ZEL_INVALID;
    const tLockGuard guard(lock_);
    if (state_ == tChannelState::Closed) return ZEL_NO_CHANNEL;
    if (packet.empty()) return ZEL_FAILED;  // nothing for the client's cipher either
    // After a stop nobody is announced any more, however long the client's network goes on.
    if (!IsStarted()) return ZEL_FAILED;
    // The session works in place, and the client's bytes are not ours to change.
    pushed_.assign(packet.begin(), packet.end());
    const bool taken = kind == ZEL_PACKET_RTP ? session_.ReceiveRtp({}, pushed_)
                                              : session_.ReceiveRtcp({}, pushed_);
    return taken ? ZEL_OK : ZEL_FAILED;
}

void tMediaChannel::OnMediaPacket(RTP_Packet& packet) {
    if (held_) return;
    tPooledPacket first;
    switch (newcomers_.Judge(packet, first)) {
        case tNewcomers::Answer::Waits:
            return;
        case tNewcomers::Answer::Welcome:
            part_.RateControl().AddParticipant(packet.arrivalTime, packet.participantKey);
            if (first) TakeMediaPacket(*first);
            break;
        case tNewcomers::Answer::Known:
            break;
    }
    TakeMediaPacket(packet);
}

void tMediaChannel::TakeMediaPacket(RTP_Packet& packet) {
    packet.streamKey = handle_;
    part_.PushReceivedPacket(packet);
}

void tMediaChannel::OnRetransmit(uint32_t, uint32_t length, uint16_t) {
    queue_.AddSentBytes(length);
}

void tMediaChannel::OweEvent(std::function<void()> call) {
    EngineEvents().Post(handle_, std::move(call));
}

void tMediaChannel::OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) {
    const uint32_t now = Clock::System().TickMs();
    const uint32_t ssrc = session_.GetPeerSSRC(peer);
    part_.RateControl().AddParticipant(now, ssrc);  // who only listens reports too
    // Pictures would make room for parity that can't be sent.
    const bool sendsParity = !IsVideo() || payloads_.Find(TAV_FEC);
    ParseArsFeedback(data, [&](tArsFeedbackRecord record) {
        if (!sendsParity) record.fecParity = 0;
        if (record.source == session_.GetSSRC()) session_.OnReportOnUs(ssrc);
        part_.RateControl().OnFeedback(now, ssrc, record);
    });
}

bool tMediaChannel::SendArsPacket(std::span<uint8_t> report) {
    if (report.empty()) return false;
    // Their numbers are their own, by which ciphers tell the packets of a source apart. And they
    // have no payload type where the client named only the codecs of an SDP.
    const bool fitRtp = session_.GetEncryption() == nullptr && payloads_.Find(TAV_STAT);
    if (noRtcp_ && !fitRtp) return false;
    if (!noRtcp_ && (reportsInRtcp_ || !fitRtp)) {
        const size_t padded = (report.size() + 3) / 4 * 4;
        std::fill_n(report.data() + report.size(), padded - report.size(), uint8_t{0});
        RTCP_Packet app;
        app.data = {report.data(), padded};
        return MakeRtcpAppCheckCode(app) && session_.SendRtcpApp(app);
    }
    RTP_Packet packet;
    packet.codecType = TAV_STAT;
    packet.payload = report.data();
    packet.payloadSize = static_cast<uint32_t>(report.size());
    return queue_.PushMediaPacket(packet);
}
