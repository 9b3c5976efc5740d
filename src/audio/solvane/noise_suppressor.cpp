#include "audio/solvane/noise_suppressor.h"

#include <algorithm>

using slv::Complex32;

namespace {

constexpr float kLeastNoise = 1;          // power
constexpr float kLeastNoiseByEcho = 128;  // hides what the echo filter leaves
constexpr float kHighestRatio = 32;
constexpr float kSmoothing = 0.03f;
constexpr float kVoiceRise = 0.3f;
constexpr float kClearVoice = 5;  // noise hardly ever swings so far
constexpr float kLearning = 0.002f;
constexpr float kLowBinFloor = 0.1f;
constexpr size_t kLowBins = 4;

// Noise swings around its mean: only what is louder than its usual peaks is a signal.
constexpr float kNoiseMargin = 1.7f;
constexpr int kMinimumBlocks = 500;  // a second, longer than a voice stays on one tone
constexpr float kMeanToMinimum = 1.5f;
constexpr float kMostToLowest = 3;
constexpr float kEchoMargin = 1.5f;

float GetRatio(float power, float noise) {
    return std::max(std::min(power / noise, kHighestRatio) - 1, 0.0f);
}

Complex32 Scale(Complex32 x, float ratio, float floor) {
    const float gain = std::max(ratio / (ratio + 1), floor);
    return {static_cast<int32_t>(static_cast<float>(x.re) * gain),
            static_cast<int32_t>(static_cast<float>(x.im) * gain)};
}

}  // namespace

tNoiseSuppressor::tOutput tNoiseSuppressor::Process(size_t bin, Complex32 value,
                                                    float reverberation, const tState& state) {
    tRecord& r = records_[bin];
    const auto power = static_cast<float>(slv::Power(slv::Round16(value)));
    const float least = state.echoIsLeft ? kLeastNoiseByEcho : kLeastNoise;
    r.fastRatio += (GetRatio(power, r.fastPower + least) - r.fastRatio) * kSmoothing;
    const float ratio = GetRatio(power, r.slowPower * kNoiseMargin + least);
    const bool isVoice = state.nearTalks && (state.nearHeard || ratio > kClearVoice);
    r.slowRatio +=
        (ratio - r.slowRatio) * (isVoice && ratio > r.slowRatio ? kVoiceRise : kSmoothing);
    r.peak = std::max(r.peak * 0.9987f, r.fastRatio);

    r.fastPower += (power - r.fastPower) * kSmoothing;
    if (state.learn) Learn(r, power);
    HoldMinimum(r, reverberation);

    const float lowest = bin < kLowBins ? kLowBinFloor : state.floor;
    return {Scale(value, r.fastRatio, lowest), Scale(value, r.slowRatio, lowest)};
}

// From what may be noise. Louder sounds are a voice, or a noise so new that its minimum must show
// it first.
void tNoiseSuppressor::Learn(tRecord& r, float power) {
    if (r.slowRatio < 1) r.slowPower += (power - r.slowPower) * kLearning / (1 + r.slowRatio);
}

// A voice leaves every bin within a second, noise doesn't. Neither does the echo of a long room.
void tNoiseSuppressor::HoldMinimum(tRecord& r, float reverberation) {
    if (++r.blocks <= 0) return;
    const float noise = std::max(r.fastPower - kEchoMargin * reverberation, 0.0f);
    r.minimum = std::min(r.minimum, noise);
    r.lowest = std::min(r.lowest, r.fastPower);
    if (r.blocks < kMinimumBlocks) return;
    r.slowPower = std::max(r.slowPower, r.minimum * kMeanToMinimum);
    // Who talks without a pause may fill a second, but hardly two.
    r.slowPower = std::min(r.slowPower, std::min(r.lowest, r.lastLowest) * kMostToLowest);
    r.lastLowest = r.lowest;
    r.minimum = r.lowest = kNoMinimum;
    r.blocks = 0;
}

float tNoiseSuppressor::SumSlowRatios() const {
    float sum = 0;
    for (const tRecord& record : records_) sum += record.slowRatio;
    return sum;
}
