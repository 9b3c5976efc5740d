/*
 * Keeps two decaying envelopes of the level: the slower one, peak_, is held against the threshold,
 * and the faster one gives a block's minimum, towards which the noise floor moves.
 */
#include "media/level_activity_detector.h"

#include <algorithm>

namespace {

constexpr int32_t kFirstNoise = 500;
constexpr int32_t kFullScale = 32767;
constexpr uint32_t kNoiseBlock = 1024;

}  // namespace

void tLevelActivityDetector::Init(double rate, double thresholdFactor, double hangoverMs) {
    factor_ = thresholdFactor;
    hangover_ = static_cast<int32_t>(hangoverMs * 0.001 * rate);
    remaining_ = 0;
    counted_ = 0;
    peak_ = fast_ = 0;
    blockMinimum_ = kFullScale;
    noiseFloor_ = kFirstNoise << 16;
    active_ = false;
}

bool tLevelActivityDetector::IsActive(std::span<const int16_t> samples) {
    if (counted_ == 0) blockMinimum_ = kFullScale;
    const double threshold = (noiseFloor_ >> 16) * factor_;
    for (const int16_t sample : samples) {
        const int32_t level = std::min(sample < 0 ? -int32_t{sample} : int32_t{sample}, kFullScale);
        peak_ = std::max(level, static_cast<int32_t>(int64_t{peak_} * 65402 >> 16));
        fast_ = std::max(level, static_cast<int32_t>(int64_t{fast_} * 64682 >> 16));
        // Not below 20, so that digital silence does not pull the floor, and with it the
        // threshold, to zero.
        blockMinimum_ = std::max(20, std::min(blockMinimum_, fast_));
        if (peak_ > threshold) {
            // Set anew while it is loud, so the hangover runs from the last sample above the
            // threshold.
            remaining_ = hangover_;
            active_ = true;
        } else if (remaining_ > 0) {
            --remaining_;
        } else {
            active_ = false;
        }
    }
    counted_ += static_cast<uint32_t>(samples.size());
    if (counted_ >= kNoiseBlock) {
        // A 32nd of the way per block: from 500 towards 20 it goes to 485.
        noiseFloor_ -= (noiseFloor_ - (blockMinimum_ << 16)) >> 5;
        counted_ = 0;
    }
    return active_;
}
