#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/codec_list.h"
#include "codecs/sound_codec.h"
#include "dsp/rate_converter.h"

// One encoder of a codec, fed at any sample rate. Frames are the codec's own. Its owner's lock
// guards it; encoding allocates only while packets grow.
class tCodecInstance {
public:
    // Null when the list has no such codec, or the codec refuses.
    static std::unique_ptr<tCodecInstance> Create(const tEncoderCodecList& list,
                                                  uint32_t codecType);
    explicit tCodecInstance(std::unique_ptr<tiSoundEncoder> encoder);  // input at 16 kHz

    // Codes `in` into `out`, which has room for MaxCodedSize bytes. 0 on failure.
    uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t frames,
                    uint16_t speech);
    void Reset() {
        encoder_->Reset();
        converter_.Reset();
    }

    uint32_t InputSamples(uint32_t frames) const;  // at the input rate; 0 for a codec without sizes
    uint32_t TimestampIncrement(uint32_t frames) const;  // in 1/8000 s
    // 0: the codec's sizes make no sense, and it can't be used.
    uint32_t MaxFramesPerPacket() const { return maxFrames_; }
    uint32_t MaxCodedSize(uint32_t frames) const { return encoder_->GetMaxCodedSize(frames); }

    bool SetInputRate(uint32_t rateCode) {
        return converter_.SetRates(rateCode, encoder_->GetRateCode());
    }
    uint32_t InputRate() const { return converter_.InputRate(); }

    // With the mode that was set, also while protection takes a lower one.
    tSoundFormat GetFormat() const;
    bool SetFormat(const tSoundFormat& format);

    // Where the codec can, packets carry copies of those before them, as many as this loss calls
    // for. Their voice takes fewer bits then: with the copies it is `extraBitRate` more than the
    // mode's at most. Allocates nothing.
    void ProtectAgainst(uint32_t lossPercent, uint32_t extraBitRate);

    const tiSoundEncoder& Encoder() const { return *encoder_; }

private:
    uint32_t FindMaxFramesPerPacket() const;
    void AllowCopies();
    void ChooseCopies();

    std::unique_ptr<tiSoundEncoder> encoder_;
    tRateConverter converter_;
    uint32_t maxFrames_ = 0;
    uint32_t mode_ = 0;  // as set
    uint32_t loss_ = 0;
    uint32_t extraBitRate_ = 0;
    std::vector<int16_t> converted_;
};
