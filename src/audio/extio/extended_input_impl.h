#pragma once

#include <cstdint>

#include "audio/extio/gain_ramp.h"
#include "audio/extio/mix_graph.h"
#include "audio/extio/sound_joint.h"
#include "base/ring_buffer.h"
#include "dsp/rate_converter.h"
#include "media/extended_io.h"

class tExtendedIOImpl;

// What one reader hears: the microphone alone, straight from the processor, or a mix made for it.
class tExtendedInputImpl final : public tExtendedInput, public tiMixSink {
public:
    tExtendedInputImpl(tExtendedIOImpl& owner, uint32_t type,
                       const tExtendedIOChannelParams& params);

    void Release() override;
    bool GetParams(tExtendedIOChannelParams& params) override;
    bool SetParams(const tExtendedIOChannelParams& params) override;
    void SetLive(bool live) override;
    size_t Read(std::span<int16_t> out) override { return ReadSamples(out, nullptr); }
    void Clear() override;
    Event& GetReadEvent() override { return readEvent_; }
    // `speech`, when given, tells whether somebody talks into the microphone.
    size_t ReadSamples(std::span<int16_t> out, bool* speech);

    uint32_t GetType() const override { return type_; }
    bool IsActive() const override { return mixing_; }
    uint32_t GetRate() const override { return params_.rateCode; }
    void Push(const tAudioBlockRef& block, bool jumps) override;

    // The rest is for the mixer, under the audio lock.
    bool SetMicRate(uint32_t micRate);
    void SetMixing(bool on);
    void FeedMic(std::span<const float> samples);
    void Reset();

private:
    friend class tExtendedIOImpl;

    static constexpr size_t kMaxPiece = 960;
    static constexpr uint32_t kRingSamples = 3840;

    size_t ReadFloats(std::span<float> out, bool* speech);
    size_t TakeFromRing(std::span<float> out);
    void LogLost();
    void WriteToRing(std::span<float> samples);

    tExtendedIOImpl& owner_;
    const uint32_t type_;
    tExtendedIOChannelParams params_;
    Event readEvent_{Event::Reset::Manual};
    bool live_ = false;
    uint32_t specialMutes_ = 0;  // players that keep the microphone away from this reader
    bool mixing_ = false;
    bool hasRates_ = false;
    tRateConverter fromMic_;
    tGainRamp micGain_{false};  // on the way without the mixer
    tSoundJoint joint_;
    tRingBuffer ring_{kRingSamples * sizeof(float)};
    uint32_t lost_ = 0;  // samples dropped since the last read
};
