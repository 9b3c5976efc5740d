/*
 * Wraps the decoding functions in an object whose one state runs through Decode and RecoverFrames
 * alike, so sound recovered from copies continues what was decoded before it.
 */
#pragma once

#include "codecs/sound_codec_base.h"
#include "codecs/zant/zant_classes.h"
#include "codecs/zant/zant_dec_state.h"
#include "codecs/zant/zant_extensions.h"

class tZantDecoder final : public tSoundDecoderBase, public tiZantRecovery {
public:
    tZantDecoder() : tSoundDecoderBase(kZantDesc) {}

    const tiSoundDecoderClass* GetClass() const override;
    uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override;
    uint32_t GetPcmSize(uint32_t frames) const override;
    uint32_t GetDefaultFrameCount() const override { return 1; }
    uint32_t GetRateCode() const override;
    /* The extension is this object itself, and lives no longer than the decoder. */
    tiZantRecovery* GetExtension() override { return this; }

    uint32_t RecoverFrames(std::span<int16_t> out,
                           std::span<const std::span<const uint8_t>> packets) override;
    uint32_t GetRecoveryDepth() const override;

private:
    tZantDecState state_;
};
