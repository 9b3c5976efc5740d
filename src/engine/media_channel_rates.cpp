// The channel's part in adapting its rate.
#include <algorithm>

#include "engine/media_channel.h"
#include "engine/media_engine.h"
#include "media/ars/ars_feedback.h"
#include "rtp/app_check_code.h"

uint32_t tMediaChannel::GetARSParams(tZelAudioArs& params) {
    const tLockGuard guard(lock_);
    if (!IsAudio()) return ZEL_FAILED;
    params = audio_.GetArsParams();
    return ZEL_OK;
}

uint32_t tMediaChannel::SetARSParams(const tZelAudioArs& params) {
    const tLogScope scope(
        &log_, kLogFull,
        "%s: tMediaChannel::SetARSParams(audio:enable=%s, profile=%u, bitrates=%u,%u,%u)",
        GetName(), params.enable ? "true" : "false", params.profile, params.start_rate,
        params.minimum_rate, params.maximum_rate);
    const tLockGuard guard(lock_);
    return IsAudio() ? audio_.SetArsParams(params) : uint32_t{ZEL_FAILED};
}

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

void tMediaChannel::ForgetLosses() {
    if (!audio_.IsArsEnabled()) return;
    const tLockGuard session(session_.GetLock());
    engine_.GetArs().ResetLossStats(handle_);
    engine_.GetArs().SetReportInterval(handle_);
}

void tMediaChannel::OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) {
    const uint32_t now = Clock::System().TickMs();
    const uint32_t ssrc = session_.GetPeerSSRC(peer);
    ParseArsFeedback(data, [&](const tArsFeedbackRecord& record) {
        engine_.GetArs().OnFeedback(now, handle_, ssrc, record);
    });
}

bool tMediaChannel::SendArsPacket(std::span<uint8_t> report) {
    if (report.empty()) return false;
    if (reportsInRtcp_ && !noRtcp_) {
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
    return audio_.IsOpen() && audio_.Queue().PushMediaPacket(packet);
}

bool tMediaChannel::GetAudioMode(tArsAudioMode& mode) {
    tAudioEncoderParams params;
    params.mask = tAudioEncoderParams::kCodecType | tAudioEncoderParams::kFecType |
                  tAudioEncoderParams::kGrouping | tAudioEncoderParams::kCodecFormat;
    if (!audio_.IsOpen() || audio_.Encoder().GetParams(params) != 0) return false;
    mode = {params.codecType, params.codecFormat.mode, params.grouping, params.fecType};
    return true;
}

bool tMediaChannel::SetAudioMode(const tArsAudioMode& mode) {
    if (!audio_.IsOpen()) return false;
    tAudioEncoderParams params;
    params.mask = tAudioEncoderParams::kCodecType | tAudioEncoderParams::kFecType |
                  tAudioEncoderParams::kGrouping | tAudioEncoderParams::kCodecFormat;
    params.codecType = mode.codecType;
    params.fecType = mode.fec;
    params.grouping = mode.grouping;
    params.codecFormat.mask = tSoundFormat::kMode | tSoundFormat::kOptions;
    params.codecFormat.mode = mode.rateIndex;
    params.codecFormat.optionMask = kZantOptionRedundancy;  // packet FEC does its work
    return audio_.SetEncoderParams(params);
}
