// The channel's part in adapting its rate.
#include "engine/media_channel.h"
#include "engine/media_engine.h"

uint32_t tMediaChannel::GetARSParams(tZelAudioArs& params) {
    const tLockGuard guard(lock_);
    return IsAudio() ? audio_.GetArsParams(params) : uint32_t{ZEL_FAILED};
}

uint32_t tMediaChannel::SetARSParams(const tZelAudioArs& params) {
    const tLogScope scope(&log_, kLogFull,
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

// Reports come only from peers that adapt their rate; this end doesn't yet.
void tMediaChannel::OnArsFeedback(uint32_t, std::span<const uint8_t>) {}
