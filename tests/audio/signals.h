#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>

#include "base/rate_codes.h"
#include "media/extended_io.h"
#include "support/tone_level.h"

// What is left of a signal without one frequency, as a root mean square.
inline double RestBesideTone(std::span<const int16_t> samples, double frequency, double rate) {
    double power = 0;
    for (const int16_t sample : samples) power += static_cast<double>(sample) * sample;
    power /= static_cast<double>(samples.size());
    const double tone = ToneLevel(samples, frequency, rate);
    return std::sqrt(std::max(0.0, power - tone * tone / 2));
}

// A block of tuning data that leaves the speaker's gain at 32767 at most.
inline constexpr std::array<uint8_t, 40> kQuietSpeaker{0, 0, 0,   0,   0, 0, 0,   0,
                                                       0, 0, 255, 255, 0, 0, 127, 255};

// A source of sound: a sine, or a constant for frequency 0. It ends after `length` samples.
class ToneReader final : public tiAudioSampleReader {
public:
    ToneReader(double frequency, double amplitude, uint32_t rateCode = ZEL_RATE_16000,
               size_t length = SIZE_MAX)
        : frequency_(frequency), amplitude_(amplitude), rateCode_(rateCode), left_(length) {}

    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override {
        rateCode = rateCode_;
        const size_t count = std::min(left_, out.size());
        left_ -= count;
        for (size_t i = 0; i < count; ++i) out[i] = Next();
        return static_cast<uint32_t>(count);
    }
    void OnOutputDeleted() override { ++deleted; }

    int16_t Next() {
        const double phase =
            2 * std::numbers::pi * frequency_ * position_ * 10 / GetSampleRateX10(rateCode_);
        position_ += 1;
        return static_cast<int16_t>(
            std::lround(amplitude_ * (frequency_ > 0 ? std::sin(phase) : 1)));
    }

    int deleted = 0;

private:
    const double frequency_;
    const double amplitude_;
    const uint32_t rateCode_;
    size_t left_;
    double position_ = 0;
};
