#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>

// The level of one frequency in a signal, as the amplitude of a sine. The length should hold whole
// periods.
inline double ToneLevel(std::span<const int16_t> samples, double hz, double rate) {
    double re = 0, im = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double phase = 2 * std::numbers::pi * hz * double(i) / rate;
        re += samples[i] * std::cos(phase);
        im += samples[i] * std::sin(phase);
    }
    return samples.empty() ? 0 : 2 * std::hypot(re, im) / double(samples.size());
}
