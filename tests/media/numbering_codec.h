/*
 * Fake codecs that make playback readable: a decoded packet is a run of one number, so a test can
 * see from the samples which packet was played, made up or recovered. The plain decoder answers a
 * loss with a marker value, and the repeating one can also rebuild a missing packet from one of
 * the two after it. A class template creates either of them.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>

#include "base/rate_codes.h"
#include "codecs/sound_codec.h"
#include "codecs/zant/zant_extensions.h"

// A codec that shows what was played: every sample of a packet is the number that the packet
// carries, and samples made up for lost ones are kConcealed. Packets last 20 ms.
class tNumberingDecoder : public tiSoundDecoder {
public:
    static constexpr int16_t kConcealed = -1;
    static constexpr uint32_t kPacketSamples = 160;

    const tiSoundDecoderClass* GetClass() const override;
    uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override {
        int16_t sample = kConcealed;
        // Reads the first two bytes, which a packet that is not lost must have. Copying avoids any
        // demand on their alignment.
        if (!lost) std::memcpy(&sample, in.data(), sizeof(sample));
        const auto written = out.first(std::min<size_t>(kPacketSamples, out.size()));
        std::ranges::fill(written, sample);
        // Counted in bytes, not samples: a full packet gives 320.
        return uint32_t(written.size_bytes());
    }
    uint32_t GetPcmSize(uint32_t frames) const override { return frames * kPacketSamples * 2; }
    uint32_t GetDefaultFrameCount() const override { return 1; }
    uint32_t GetRateCode() const override { return ZEL_RATE_8000; }
    uint32_t GetFormat(tSoundFormat*) const override { return 0; }
    bool SetFormat(const tSoundFormat*) override { return false; }
};

template <class Decoder>
class tNumberingDecoderClass final : public tiSoundDecoderClass {
public:
    std::unique_ptr<tiSoundDecoder> CreateInstance() const override {
        return std::make_unique<Decoder>();
    }
    const char* GetName() const override { return "numbers"; }
    uint32_t GetFormat(tSoundFormat*) const override { return 0; }
    // Says that the decoder fills losses itself, which Decode does with kConcealed.
    bool ConcealsLoss() const override { return true; }
    uint32_t GetMaxFramesPerPacket() const override { return 4; }
};

inline const tNumberingDecoderClass<tNumberingDecoder> kNumberingDecoderClass;

// Each packet also tells the two before it.
class tRepeatingDecoder final : public tNumberingDecoder, private tiZantRecovery {
public:
    tiZantRecovery* GetExtension() override { return this; }

private:
    uint32_t RecoverFrames(std::span<int16_t> out,
                           std::span<const std::span<const uint8_t>> packets) override {
        // Entry 0 is the missing packet, so the list needs at least three entries. The nearer
        // follower is preferred.
        for (size_t i = 1; i <= 2; ++i) {
            if (packets[i].empty()) continue;
            const uint32_t bytes = Decode(out, packets[i], false);
            // A follower's number less its distance is the missing one: 42 at entry 1 or 43 at
            // entry 2 both give 41. A 0 at entry 1 would give -1, the same as kConcealed.
            for (int16_t& sample : out.first(bytes / 2)) sample = int16_t(sample - i);
            return bytes;
        }
        return 0;
    }
    // Two packets of 160 samples, matching the two entries searched above.
    uint32_t GetRecoveryDepth() const override { return 320; }
};

inline const tNumberingDecoderClass<tRepeatingDecoder> kRepeatingDecoderClass;

// Defined down here because the object it returns needs the complete decoder class.
inline const tiSoundDecoderClass* tNumberingDecoder::GetClass() const {
    return &kNumberingDecoderClass;
}
