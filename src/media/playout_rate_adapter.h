#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Plays speech faster or slower at the same pitch, by leaving out or repeating pitch periods where
// the sound joins best. Works in frames of 20 ms; never allocates. Its owner's lock guards it.
class tPlayoutRateAdapter {
public:
    static constexpr uint32_t kNormalSpeed = 100;
    static constexpr size_t kMaxFrame = 960;

    explicit tPlayoutRateAdapter(uint32_t rateHz) { Init(rateHz); }

    // In percent: 115 plays 15 % faster. Outside 50 to 200 it becomes 100.
    void SetSpeed(uint32_t percent);
    uint32_t Speed() const { return speed_; }

    void Reset();                   // drops what isn't played yet
    void SetRate(uint32_t rateHz);  // another rate starts anew, at normal speed

    // Takes all of `in` and returns the samples written, at most MaxOutput.
    size_t Process(std::span<const int16_t> in, std::span<int16_t> out);
    size_t MaxOutput(size_t inputSamples) const {
        return (pendingCount_ + inputSamples) / frame_ * std::max(frame_, outputFrame_);
    }

    size_t OutputFrame() const { return outputFrame_; }
    size_t PendingSamples() const { return pendingCount_; }

private:
    void Init(uint32_t rateHz);
    void ChooseOutputFrame();
    void ProcessFrame(const int16_t* in, int16_t* out);
    void Shorten(const int16_t* in, int16_t* out);
    void Lengthen(const int16_t* in, int16_t* out);
    void Repeat(const int16_t* in, int16_t* out, size_t known);
    size_t FirstSegment(size_t missing) const;
    void Keep(const int16_t* from, size_t count);

    uint32_t rate_ = 0;
    size_t frame_ = 0;
    size_t outputFrame_ = 0;
    uint32_t speed_ = kNormalSpeed;
    size_t coarseStep_ = 0;
    size_t fineRadius_ = 0;

    std::array<int16_t, 2 * kMaxFrame> carry_;  // taken in, but not yet played
    size_t carryCount_ = 0;
    std::array<int16_t, kMaxFrame> pending_;
    size_t pendingCount_ = 0;
};
