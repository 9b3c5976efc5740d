#include "platform/audio/rate_puller.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

RatePuller::RatePuller(uint32_t fromHz, uint32_t toHz) {
    const uint32_t common = std::gcd(fromHz, toHz);
    from_ = fromHz / common;
    to_ = toHz / common;
    if (from_ == to_) return;

    // Zero crossings lie further apart when the new rate is the lower one: it sets the bandwidth.
    const double band = std::min(1.0, double(to_) / from_);
    taps_ = uint32_t(std::ceil(32 / band));
    history_.resize(2 * taps_);
    kernels_.resize(size_t{to_} * taps_);
    for (uint32_t phase = 0; phase < to_; ++phase) {
        float* kernel = &kernels_[size_t{phase} * taps_];
        double sum = 0;
        for (uint32_t i = 0; i < taps_; ++i) {
            const double at = i + 1 - taps_ / 2.0 - double(phase) / to_;
            const double angle = std::numbers::pi * at * band * 0.95;
            const double window = 0.5 + 0.5 * std::cos(2 * std::numbers::pi * at / (taps_ + 2));
            kernel[i] = float((angle == 0 ? 1 : std::sin(angle) / angle) * window);
            sum += kernel[i];
        }
        for (uint32_t i = 0; i < taps_; ++i) kernel[i] = float(kernel[i] / sum);
    }
}

void RatePuller::Push(int16_t sample) {
    newest_ = (newest_ + 1) % taps_;
    history_[newest_] = history_[newest_ + taps_] = sample;
}

int16_t RatePuller::Filter() const {
    const float* kernel = &kernels_[size_t{phase_} * taps_];
    const float* oldest = &history_[newest_ + 1];
    float sum = 0;
    for (uint32_t i = 0; i < taps_; ++i) sum += kernel[i] * oldest[i];
    return int16_t(std::lrint(std::clamp(sum, -32768.0f, 32767.0f)));
}
