// How a channel's sound is mixed and played, and where clients may listen in.
#include "engine/channel_audio.h"
#include "engine/media_channel.h"

namespace {

// In the client's records and in the decoder's.
constexpr uint32_t kTicksPerMs = 8;

// What the decoder sees to.
constexpr uint32_t kPlayoutFields = ZEL_CHANNEL_SPEAKER_MUTE | ZEL_CHANNEL_OUTPUT_GAIN |
                                    ZEL_CHANNEL_MIX_GAIN | ZEL_CHANNEL_CONCEALMENT |
                                    ZEL_CHANNEL_ADAPTIVE_PLAYOUT | ZEL_CHANNEL_MINIMUM_DELAY;

}  // namespace

uint32_t tChannelAudio::GetAudioParams(tZelChannelAudio& params) {
    const tLockGuard guard(channel_.GetLock());
    const uint32_t asked = params.mask;
    params = {};
    params.mask = asked & (kPlayoutFields | ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN |
                           ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP);
    if (asked & ZEL_CHANNEL_MIC_MUTE) params.mic_mute = inputParams_.muteMic;
    if (asked & ZEL_CHANNEL_INPUT_GAIN) params.input_gain = inputParams_.gain;
    if (asked & ZEL_CHANNEL_HOOK) params.hook = hook_;
    if (asked & ZEL_CHANNEL_MIX_GROUP) params.mix_group = inputParams_.mixGroup;

    const tParticipantParams played = decoder_->GetParams();
    if (asked & ZEL_CHANNEL_SPEAKER_MUTE) params.speaker_mute = played.mute;
    if (asked & ZEL_CHANNEL_OUTPUT_GAIN) params.output_gain = played.gain;
    if (asked & ZEL_CHANNEL_MIX_GAIN) params.mix_gain = played.mixGain;
    if (asked & ZEL_CHANNEL_CONCEALMENT) params.concealment = played.lossConcealment;
    if (asked & ZEL_CHANNEL_ADAPTIVE_PLAYOUT) params.adaptive_playout = played.adaptivePlayout;
    if (asked & ZEL_CHANNEL_MINIMUM_DELAY) params.minimum_delay = played.minimumDelay / kTicksPerMs;
    return ZEL_OK;
}

uint32_t tChannelAudio::SetAudioParams(tZelChannelAudio& params) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SetAudioParams(mask=%08X)",
                          channel_.GetName(), params.mask);
    const tLockGuard guard(channel_.GetLock());
    const uint32_t asked = params.mask;
    params.mask = asked & (kPlayoutFields | ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP);

    tExtendedIOChannelParams input = inputParams_;
    input.mask = 0;
    tParticipantParams played = decoder_->GetParams();
    if (asked & ZEL_CHANNEL_MIC_MUTE) {
        input.mask |= tExtendedIOChannelParams::kMuteMic;
        input.muteMic = params.mic_mute != 0;
    }
    if (asked & ZEL_CHANNEL_INPUT_GAIN) {
        input.mask |= tExtendedIOChannelParams::kGain;
        input.gain = params.input_gain;
    }
    if (asked & (ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP)) {
        const bool hook = asked & ZEL_CHANNEL_HOOK ? params.hook != 0 : hook_;
        input.mask |= tExtendedIOChannelParams::kMixGroup | tExtendedIOChannelParams::kMixTag;
        if (asked & ZEL_CHANNEL_MIX_GROUP) input.mixGroup = params.mix_group;
        input.mixTag = ChooseMixTag(hook, input.mixGroup);
        played.mixGroup = input.mixGroup;
        played.mixTag = input.mixTag;
        hook_ = hook;
    }
    if (asked & ZEL_CHANNEL_SPEAKER_MUTE) played.mute = params.speaker_mute != 0;
    if (asked & ZEL_CHANNEL_OUTPUT_GAIN) played.gain = params.output_gain;
    if (asked & ZEL_CHANNEL_MIX_GAIN) played.mixGain = params.mix_gain;
    if (asked & ZEL_CHANNEL_CONCEALMENT) played.lossConcealment = params.concealment != 0;
    if (asked & ZEL_CHANNEL_ADAPTIVE_PLAYOUT) played.adaptivePlayout = params.adaptive_playout != 0;
    if (asked & ZEL_CHANNEL_MINIMUM_DELAY) played.minimumDelay = params.minimum_delay * kTicksPerMs;

    if (input.mask != 0 && input_->SetParams(input)) {
        inputParams_ = input;
        params.mask |= asked & (ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN);
    }
    decoder_->SetParams(played);
    return ZEL_OK;
}

// The own handle as tag keeps the channel's participants out of what it sends. Without a tag nobody
// else is connected: neither before the first hook, nor after the end of a conference, whose
// members must not go on hearing each other because they all have no group now.
uint32_t tChannelAudio::ChooseMixTag(bool hook, uint32_t group) const {
    const bool wasAlone = inputParams_.mixTag == 0;
    const bool leaves = inputParams_.mixGroup != 0;
    const bool staysAlone = hook_ && group == 0 && (leaves || wasAlone);
    return hook && !staysAlone ? handle_ : 0;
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
            return channel_.Fail(ZEL_INVALID, "GetHookPoint: invalid id=%X", id);
    }
}
