// Sound in the hands of rate control.
#include "ars/ars_audio_profile.h"
#include "codecs/sound_codec.h"
#include "engine/channel_audio.h"
#include "engine/media_engine.h"

void tChannelAudio::RegisterStream() {
    const tLockGuard session(session_.GetLock());
    const uint32_t now = Clock::System().TickMs();
    rateControl_ = std::make_unique<tArsStreamBinding>(now, *this, engine_.AdaptedVideos(), &log_,
                                                       CreateArsAudioProfile());
    rateControl_->SetRateRange(now, ars_.maximum_rate, ars_.minimum_rate);
    rateControl_->SetRate(now, ars_.start_rate);
    rateControl_->SetOn(ars_.enable != 0);
}

uint32_t tChannelAudio::GetARSParams(tZelAudioArs& params) {
    const tLockGuard guard(channel_.GetLock());
    params = ars_;
    return ZEL_OK;
}

uint32_t tChannelAudio::SetARSParams(const tZelAudioArs& params) {
    const tLogScope scope(
        &log_, kLogFull,
        "%s: tMediaChannel::SetARSParams(audio:enable=%s, profile=%u, bitrates=%u,%u,%u)",
        channel_.GetName(), params.enable ? "true" : "false", params.profile, params.start_rate,
        params.minimum_rate, params.maximum_rate);
    const tLockGuard guard(channel_.GetLock());
    if (params.enable && params.profile != 0) return ZEL_BAD_VALUE;

    const tLockGuard session(session_.GetLock());
    const uint32_t now = Clock::System().TickMs();
    bool changed = (params.enable != 0) != (ars_.enable != 0);
    if (changed) rateControl_->SetOn(params.enable != 0);
    if (params.enable) {
        if (changed || params.profile != ars_.profile) {
            rateControl_->SetProfile(now, CreateArsAudioProfile());
            changed = true;
        }
        if (changed || params.maximum_rate != ars_.maximum_rate ||
            params.minimum_rate != ars_.minimum_rate) {
            rateControl_->SetRateRange(now, params.maximum_rate, params.minimum_rate);
        }
        if (changed || params.start_rate != ars_.start_rate) {
            rateControl_->SetRate(now, params.start_rate);
        }
    }
    ars_ = params;
    return ZEL_OK;
}

void tChannelAudio::ForgetLosses() {
    if (!ars_.enable) return;
    const tLockGuard session(session_.GetLock());
    rateControl_->ResetLossStats();
    rateControl_->DelayReports();
}

bool tChannelAudio::GetAudioMode(tArsAudioMode& mode) {
    // It sends with its own codec, which the other end may not have named.
    if (!channel_.Payloads().Find(CT_ZANT_V2_5)) return false;
    const tAudioEncoderState state = encoder_->GetState();
    // Another one's mode doesn't tell how fast: then it begins with the highest.
    const uint32_t rateIndex =
        state.codecType == CT_ZANT_V2_5 ? state.codecFormat.mode : 0xFFFFFFFF;
    // Parity packets are numbered apart, which ciphers refuse.
    mode = {state.codecType, rateIndex, state.grouping, state.fec,
            session_.GetEncryption() == nullptr};
    return true;
}

bool tChannelAudio::SetAudioMode(const tArsAudioMode& mode) {
    tSoundFormat format;
    format.mask = tSoundFormat::kMode;
    format.mode = mode.rateIndex;
    return SetEncoderParams({.codecType = mode.codecType,
                             .fec = mode.fec,
                             .grouping = mode.grouping,
                             .codecFormat = format});
}
