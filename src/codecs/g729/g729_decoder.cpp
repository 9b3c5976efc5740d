/*
 * Splits a packet into 10-octet speech frames and an optional SID frame at its end, and passes
 * them in order to the decoder state. The output is limited by its room and by kG729MaxFrames.
 */
#include "codecs/g729/g729_decoder.h"

#include <algorithm>

using namespace g729;

const tiSoundDecoderClass* tG729Decoder::GetClass() const {
    return GetG729DecoderClass();
}

uint32_t tG729Decoder::Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) {
    const uint32_t most =
        static_cast<uint32_t>(std::min<size_t>(out.size() / kFrame, kG729MaxFrames));
    uint32_t frames = 0;
    const auto decode = [&](const tFrameParams* params) {
        state_.Decode(params, out.subspan(frames++ * kFrame).first<kFrame>());
    };
    const auto conceal = [&] {
        while (frames < std::min(rememberedFrames_, most)) decode(nullptr);
    };
    if (lost) {
        conceal();
        return GetPcmSize(frames);
    }

    tFrameParams params;
    for (; in.size() >= kSpeechBytes && frames < most; in = in.subspan(kSpeechBytes)) {
        bits2prm_ld8k(in.first(kSpeechBytes), params);
        decode(&params);
    }
    // A rest of two or more octets is a SID frame: 22 octets are two speech frames and one SID.
    pausing_ = in.size() >= kSidBytes && frames < most;
    if (pausing_) {
        bits2prm_ld8k(in.first(kSidBytes), params);
        decode(&params);
        conceal();
        // A pause may raise the remembered count but does not lower it, so lone SID frames keep
        // the packet's length.
        rememberedFrames_ = std::max(rememberedFrames_, frames);
    } else if (frames) {
        rememberedFrames_ = frames;
    }
    return GetPcmSize(frames);
}
