// How a channel's sound is mixed and played, and where clients may listen in.
#include "engine/channel_audio.h"
#include "engine/media_channel.h"

namespace {

// In the client's records and in the decoder's.
constexpr uint32_t kTicksPerMs = 8;

struct FieldPair {
    uint32_t client;
    uint32_t decoder;
};
constexpr FieldPair kDecoderFields[] = {
    {ZEL_CHANNEL_SPEAKER_MUTE, tParticipantParams::kMute},
    {ZEL_CHANNEL_OUTPUT_GAIN, tParticipantParams::kGain},
    {ZEL_CHANNEL_MIX_GAIN, tParticipantParams::kMixGain},
    {ZEL_CHANNEL_CONCEALMENT, tParticipantParams::kLossConcealment},
    {ZEL_CHANNEL_ADAPTIVE_PLAYOUT, tParticipantParams::kAdaptivePlayout},
    {ZEL_CHANNEL_MINIMUM_DELAY, tParticipantParams::kMinimumDelay},
};

}  // namespace

uint32_t tChannelAudio::GetAudioParams(tZelChannelAudio& params) {
    const tLockGuard guard(channel_.GetLock());
    const uint32_t asked = params.mask;
    params = {};
    params.mask = asked & (ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN | ZEL_CHANNEL_HOOK |
                           ZEL_CHANNEL_MIX_GROUP);
    if (asked & ZEL_CHANNEL_MIC_MUTE) params.mic_mute = inputParams_.muteMic;
    if (asked & ZEL_CHANNEL_INPUT_GAIN) params.input_gain = inputParams_.gain;
    if (asked & ZEL_CHANNEL_HOOK) params.hook = inputParams_.mixTag != 0;
    if (asked & ZEL_CHANNEL_MIX_GROUP) params.mix_group = inputParams_.mixGroup;

    tParticipantParams decoder;
    for (const auto& [client, field] : kDecoderFields) {
        if (asked & client) decoder.mask |= field;
    }
    if (decoder.mask == 0 || decoder_->GetParams(decoder) != 0) return ZEL_OK;
    for (const auto& [client, field] : kDecoderFields) {
        if (decoder.mask & field) params.mask |= asked & client;
    }
    params.speaker_mute = decoder.mute;
    params.output_gain = decoder.gain;
    params.mix_gain = decoder.mixGain;
    params.concealment = decoder.lossConcealment;
    params.adaptive_playout = decoder.adaptivePlayout;
    params.minimum_delay = decoder.minimumDelay / kTicksPerMs;
    return ZEL_OK;
}

uint32_t tChannelAudio::SetAudioParams(tZelChannelAudio& params) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SetAudioParams(mask=%08X)",
                          channel_.GetName(), params.mask);
    const tLockGuard guard(channel_.GetLock());
    const uint32_t asked = params.mask;
    params.mask = asked & (ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP);

    tExtendedIOChannelParams input = inputParams_;
    input.mask = 0;
    tParticipantParams decoder;
    if (asked & ZEL_CHANNEL_MIC_MUTE) {
        input.mask |= tExtendedIOChannelParams::kMuteMic;
        input.muteMic = params.mic_mute != 0;
    }
    if (asked & ZEL_CHANNEL_INPUT_GAIN) {
        input.mask |= tExtendedIOChannelParams::kGain;
        input.gain = params.input_gain;
    }
    if ((asked & ZEL_CHANNEL_MIX_GROUP) && params.mix_group != inputParams_.mixGroup) {
        input.mask |= tExtendedIOChannelParams::kMixGroup;
        decoder.mask |= tParticipantParams::kMixGroup;
        input.mixGroup = decoder.mixGroup = params.mix_group;
    }
    // The own handle as tag keeps the channel's participants out of what it sends.
    const uint32_t tag = params.hook ? handle_ : 0;
    if ((asked & ZEL_CHANNEL_HOOK) && tag != inputParams_.mixTag) {
        input.mask |= tExtendedIOChannelParams::kMixTag;
        decoder.mask |= tParticipantParams::kMixTag;
        input.mixTag = decoder.mixTag = tag;
    }
    for (const auto& [client, field] : kDecoderFields) {
        if (asked & client) decoder.mask |= field;
    }
    decoder.mute = params.speaker_mute != 0;
    decoder.gain = params.output_gain;
    decoder.mixGain = params.mix_gain;
    decoder.lossConcealment = params.concealment != 0;
    decoder.adaptivePlayout = params.adaptive_playout != 0;
    decoder.minimumDelay = params.minimum_delay * kTicksPerMs;

    if (input.mask != 0 && input_->SetParams(input)) {
        inputParams_ = input;
        params.mask |= asked & (ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN);
    }
    if (decoder.mask != 0 && decoder_->SetParams(decoder) == 0) {
        for (const auto& [client, field] : kDecoderFields) params.mask |= asked & client;
    }
    return ZEL_OK;
}

uint32_t tChannelAudio::GetHookPoint(uint32_t id, tAudioDataHook*& hook) {
    const tLockGuard guard(channel_.GetLock());
    switch (id) {
        case ZEL_HOOK_SENT:
            hook = &encoder_->GetAudioDataHook();
            return ZEL_OK;
        case ZEL_HOOK_RECEIVED:
            hook = &decoder_->GetAudioDataHook();
            return ZEL_OK;
        default:
            log_.Print(kLogErrors, "%s: tMediaChannel::GetHookPoint: invalid id=%X",
                       channel_.GetName(), id);
            return ZEL_INVALID;
    }
}
