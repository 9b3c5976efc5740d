#pragma once

#include <array>
#include <cstdint>
#include <span>

// Shifts the spectrum down by rate / 3200 Hz, which keeps a loop through two rooms from howling.
class tPostFilter {
public:
    void Process(std::span<int16_t> samples);

private:
    static constexpr size_t kTaps = 63;

    std::array<int16_t, 2 * kTaps> history_{};  // twice, so that the last ones are contiguous
    size_t next_ = 0;
    int phase_ = 0;  // within a quarter of the oscillator's period
    int step_ = 1;
    int sineSign_ = -1;
    int cosineSign_ = 1;
};
