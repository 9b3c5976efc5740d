#pragma once

#include "codecs/g729/g729_classes.h"
#include "codecs/g729/g729_decoder_state.h"
#include "codecs/sound_codec_base.h"
#include "zelaudiolib.h"

constexpr uint32_t kG729MaxFrames = 24;  // in a packet

class tG729Decoder final : public tSoundDecoderBase {
public:
    tG729Decoder() : tSoundDecoderBase(kG729Desc) {}

    const tiSoundDecoderClass* GetClass() const override;
    uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override;
    bool IsPausing() const override { return pausing_; }
    uint32_t GetPcmSize(uint32_t frames) const override { return 2 * g729::kFrame * frames; }
    uint32_t GetDefaultFrameCount() const override { return 2; }
    uint32_t GetRateCode() const override { return ZEL_RATE_8000; }

private:
    g729::tG729DecoderState state_;
    // Frames in the last packet of speech: how much sound a lost one or a lone SID frame stands
    // for.
    uint32_t rememberedFrames_ = 2;
    bool pausing_ = false;
};
