// The channel's part in adapting its rate.
#include <algorithm>

#include "ars/ars_feedback.h"
#include "engine/media_channel.h"
#include "engine/media_engine.h"
#include "rtp/app_check_code.h"

uint32_t tMediaChannel::GetCollectorParams(tZelBandwidthInfo& info) {
    const tLockGuard guard(lock_), session(session_.GetLock());
    tArsCollectorParams params;
    if (!engine_.GetArs().GetCollectorParams(handle_, params)) return ZEL_FAILED;
    info = {params.windows, params.threshold};
    return ZEL_OK;
}

uint32_t tMediaChannel::SetCollectorParams(const tZelBandwidthInfo& info) {
    const tLockGuard guard(lock_), session(session_.GetLock());
    return engine_.GetArs().SetCollectorParams(handle_, {info.windows, info.threshold})
               ? ZEL_OK
               : ZEL_FAILED;
}

void tMediaChannel::OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) {
    const uint32_t now = Clock::System().TickMs();
    const uint32_t ssrc = session_.GetPeerSSRC(peer);
    engine_.GetArs().AddParticipant(now, handle_, ssrc);  // who only listens reports too
    ParseArsFeedback(data, [&](const tArsFeedbackRecord& record) {
        engine_.GetArs().OnFeedback(now, handle_, ssrc, record);
    });
}

bool tMediaChannel::SendArsPacket(std::span<uint8_t> report) {
    if (report.empty()) return false;
    // Their numbers are their own, by which ciphers tell the packets of a source apart.
    const bool isEncrypted = session_.GetEncryption() != nullptr;
    if (isEncrypted && noRtcp_) return false;
    if ((reportsInRtcp_ || isEncrypted) && !noRtcp_) {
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
