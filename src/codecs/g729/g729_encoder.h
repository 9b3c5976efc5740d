/*
 * Joins the G.729 encoder state to the general encoder interface. What the coding carries from
 * frame to frame sits in one module, so that another encoder's state can be taken over by a single
 * assignment.
 */
#pragma once

#include "codecs/g729/g729_classes.h"
#include "codecs/g729/g729_encoder_state.h"
#include "codecs/sound_codec_base.h"
#include "zelaudiolib.h"

class tG729Encoder final : public tSoundEncoderBase {
public:
    tG729Encoder();

    const tiSoundEncoderClass* GetClass() const override;
    // The codec's own voice detection decides, not `active`.
    uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t maxFrames,
                    uint16_t active) override;
    uint32_t GetPcmSize(uint32_t frames) const override { return 2 * g729::kFrame * frames; }
    // This is the upper bound, with speech in every frame; SID frames take 2 octets and
    // untransmitted ones none.
    uint32_t GetMaxCodedSize(uint32_t frames) const override { return g729::kSpeechBytes * frames; }
    uint32_t GetRateCode() const override { return ZEL_RATE_8000; }
    bool CanCopyState() const override { return true; }
    bool CopyStateFrom(const tiSoundEncoder* source) override;

private:
    bool ApplyFormat(uint32_t changedOptions) override;

    // Everything that later frames depend on.
    struct tModule {
        g729::tG729EncoderState state;
        // Number of the frame last coded, for the voice detection.
        int frame = 0;
        bool vadEnable = false;

        g729::tFrameParams Encode(std::span<const int16_t, g729::kFrame> in);
    };
    tModule module_;
    // The last SID frame sent, repeated when a packet would otherwise be empty.
    std::array<uint8_t, g729::kSidBytes> lastSid_{};
};
