/*
 * Turns pairs of frequency and milliseconds from the reader into a sine wave, one pair after
 * another, until no full pair can be read.
 */
#include "audio/playback/tone_sequence.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

constexpr double kAmplitude = 8000;
constexpr uint32_t kShortestTone = 10;  // ms
constexpr uint32_t kShortestPause = 1;  // a loop of nothing else would never return

}  // namespace

size_t tToneSequence::Read(std::span<int16_t> out) {
    for (size_t i = 0; i < out.size(); ++i) {
        while (left_ == 0) {
            if (!NextTone()) return i;
        }
        --left_;
        phase_ += step_;
        out[i] = static_cast<int16_t>(kAmplitude * std::sin(phase_));
    }
    return out.size();
}

bool tToneSequence::NextTone() {
    std::array<int16_t, 2> pair;
    if (reader_->Read(pair) < pair.size()) return false;
    const auto frequency = static_cast<uint16_t>(pair[0]);
    // Read as unsigned, so -1 lasts 65535 ms. A tone of 4 ms is lengthened to 10. A frequency of 0
    // leaves the phase at 0, which gives silence.
    const uint32_t ms = std::max<uint32_t>(static_cast<uint16_t>(pair[1]),
                                           frequency != 0 ? kShortestTone : kShortestPause);
    left_ = ms * (kRate / 1000);
    phase_ = 0;
    step_ = 2 * std::numbers::pi * frequency / kRate;
    return true;
}
