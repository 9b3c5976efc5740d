#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// What became of speech on its way.
struct SpeechQuality {
    // Short-time objective intelligibility: 1 is perfect; under 0.8 listening is work.
    double intelligibility = 0;
    double holes = 0;    // the share of it that arrived as silence
    double delayMs = 0;  // the middle one: a delay may change on the way
    double longestMs = 0;
};

// Both at 16 kHz, on one axis of time: what is heard at once stands at the same place.
SpeechQuality MeasureSpeech(std::span<const int16_t> said, std::span<const int16_t> heard);
