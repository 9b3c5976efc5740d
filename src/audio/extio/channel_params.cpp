/*
 * Merges channel parameters under their masks and writes parameters as text for the log. A merge
 * reports which fields really changed, so that callers can act on those alone. Both ToText
 * functions share one builder, which leaves out the fields that the mask doesn't name.
 */
#include "audio/extio/channel_params.h"

#include <cmath>

#include "base/text.h"
#include "zelaudiolib.h"

using Params = tExtendedIOChannelParams;

Params DefaultChannelParams() {
    return {.mask = kAllChannelParams,
            .rateCode = ZEL_RATE_16000,
            .channels = 1,
            .gain = 1,
            .mixGain = 1};
}

uint32_t MergeChannelParams(Params& into, const Params& from) {
    uint32_t changed = 0;
    const auto merge = [&](uint32_t bit, auto Params::* field) {
        // An equal value isn't reported: a request with the old rate and a new gain returns kGain
        // alone.
        if (!(from.mask & bit) || into.*field == from.*field) return;
        into.*field = from.*field;
        changed |= bit;
    };
    const auto mergeGain = [&](uint32_t bit, float Params::* field) {
        // A NaN differs even from itself, so once stored it would count as changed at each merge.
        if (std::isfinite(from.*field)) merge(bit, field);
    };
    merge(Params::kRate, &Params::rateCode);
    merge(Params::kChannels, &Params::channels);
    merge(Params::kChannelId, &Params::channelId);
    merge(Params::kMixGroup, &Params::mixGroup);
    merge(Params::kMixTag, &Params::mixTag);
    merge(Params::kMuteMic, &Params::muteMic);
    merge(Params::kMuteSpk, &Params::muteSpk);
    mergeGain(Params::kGain, &Params::gain);
    mergeGain(Params::kMixGain, &Params::mixGain);
    // Named fields count as set even when their value stayed the same; unknown bits are dropped.
    into.mask |= from.mask & kAllChannelParams;
    return changed;
}

namespace {

class tFieldText {
public:
    explicit tFieldText(uint32_t mask) : mask_(mask) { Append("Mask=%u", mask); }

    template <typename Value>
    tFieldText& Add(uint32_t bit, const char* format, Value value) {
        if (mask_ & bit) Append(format, value);
        return *this;
    }
    // Lets a chain of Add calls be returned as a string.
    operator std::string() const { return text_; }

private:
    template <typename Value>
    void Append(const char* format, Value value) {
        // The longest field fits: "; LoopbackGain=" takes 15 characters and the largest negative
        // float 47, which makes 63 with the final zero.
        char field[64];
        SafeSprintf(field, sizeof field, format, value);
        text_ += field;
    }
    const uint32_t mask_;
    std::string text_;
};

}  // namespace

std::string ToText(const Params& params) {
    return tFieldText(params.mask)
        .Add(Params::kRate, "; Rate=%u", params.rateCode)
        .Add(Params::kChannels, "; Channels=%u", params.channels)
        .Add(Params::kChannelId, "; ChannelId=0x%x", params.channelId)
        .Add(Params::kMixGroup, "; MixGroup=0x%x", params.mixGroup)
        .Add(Params::kMixTag, "; MixTag=0x%x", params.mixTag)
        .Add(Params::kMuteMic, "; MuteMic=%d", params.muteMic)
        .Add(Params::kMuteSpk, "; MuteSpk=%d", params.muteSpk)
        .Add(Params::kGain, "; Gain=%f", params.gain)
        .Add(Params::kMixGain, "; MixGain=%f", params.mixGain);
}

std::string ToText(const tExtendedIOParams& params) {
    using IO = tExtendedIOParams;
    return tFieldText(params.mask)
        .Add(IO::kSpkMute, "; SpkMute=%d", params.spkMute)
        .Add(IO::kSpkGain, "; SpkGain=%f", params.spkGain)
        .Add(IO::kMicMute, "; MicMute=%d", params.micMute)
        .Add(IO::kMicGain, "; MicGain=%f", params.micGain)
        .Add(IO::kLoopback, "; Loopback=%d", params.loopback)
        .Add(IO::kLoopbackGain, "; LoopbackGain=%f", params.loopbackGain);
}
