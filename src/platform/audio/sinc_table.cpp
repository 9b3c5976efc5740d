/*
 * Computes windowed sinc kernels once, one row per step, so that Interpolate() only has to
 * multiply and add.
 */
#include "platform/audio/sinc_table.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// Zero crossings lie further apart when the band is narrower.
SincTable::SincTable(double band, uint32_t steps)
    : taps_(2 * uint32_t(std::ceil(16 / band))), steps_(steps), kernels_(size_t{steps} * taps_) {
    for (uint32_t step = 0; step < steps; ++step) {
        float* kernel = &kernels_[size_t{step} * taps_];
        double sum = 0;
        for (uint32_t i = 0; i < taps_; ++i) {
            // Step 0 puts the centre on the last tap of the first half: with 32 taps, i = 15 gives
            // 0.
            const double at = i + 1 - taps_ / 2.0 - double(step) / steps;
            const double angle = std::numbers::pi * at * band * 0.95;
            const double window = 0.5 + 0.5 * std::cos(2 * std::numbers::pi * at / (taps_ + 2));
            kernel[i] = float((angle == 0 ? 1 : std::sin(angle) / angle) * window);
            sum += kernel[i];
        }
        // Each kernel then sums to 1, so a constant level comes through unchanged.
        for (uint32_t i = 0; i < taps_; ++i) kernel[i] = float(kernel[i] / sum);
    }
}

int16_t SincTable::Round(float sample) {
    return int16_t(std::lrint(std::clamp(sample, -32768.0f, 32767.0f)));
}
