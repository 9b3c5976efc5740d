#pragma once

#include <array>
#include <cstddef>
#include <span>

// How much of a frame of 8 kHz sound can be foretold from one pitch period earlier: near 1 for
// vowels, near 0 for noise.
class tPitchGainAnalyzer {
public:
    static constexpr size_t kFrame = 160;

    void Reset() { *this = {}; }
    float Analyze(std::span<const float, kFrame> frame);

private:
    static constexpr size_t kMinLag = 30, kMaxLag = 120;
    static constexpr size_t kHalf = 80, kSubframe = 40;

    size_t OpenLoopLag(const float* half) const;
    size_t RefineLag(const float* subframe, size_t low, size_t range) const;
    float PredictionError(const float* subframe, size_t lag) const;

    std::array<float, kMaxLag + kFrame> signal_{};  // the frame behind the end of the last one
};
