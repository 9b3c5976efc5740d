#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/extio/mix_graph.h"
#include "base/log.h"
#include "dsp/pitch_concealer.h"

// The microphone as one source among others in a mix. Capture and mixer run on different threads; a
// queue of 50 ms stands between them. The audio lock guards it.
class tInput final : public tiMixSource {
public:
    static constexpr uint32_t kType = 0x100002;

    explicit tInput(tLog& log) : log_(log) {}

    void SetRate(uint32_t rateCode);
    uint32_t Rate() const { return rateCode_; }
    size_t QuantumSamples() const;  // 10 ms

    // One more listener, or one less. The queue is filled only while there are any.
    void SetMixActive(bool on);
    void PushQuantum(std::span<const int16_t> quantum);

    uint32_t GetType() const override { return kType; }
    bool IsActive() const override { return listeners_ != 0; }
    tAudioBlockRef PopInput(const tMixTime& time) override;

private:
    static constexpr size_t kMaxQuantum = 160;
    static constexpr size_t kQueuedQuanta = 5;

    void Reinit();
    void Append(std::span<const int16_t> samples);
    void Shrink();

    tLog& log_;
    uint32_t listeners_ = 0;
    uint32_t rateCode_ = 0;
    std::array<int16_t, (kQueuedQuanta + 1) * kMaxQuantum> queue_;
    size_t queued_ = 0;
    bool begins_ = true;
    tPitchConcealer concealer_;
};
