#pragma once

#include <array>

#include "audio/solvane/fixed_point.h"

// Wiener gains in every frequency bin. One noise estimate follows fast and takes everything steady
// for noise, the other learns slowly and only in pauses.
class tNoiseSuppressor {
public:
    static constexpr size_t kBins = 65;

    struct tOutput {
        slv::Complex32 fast;
        slv::Complex32 slow;
    };

    // `floor`: the lowest gain, Q15; `learn`: whether the slow estimate may follow.
    tOutput Process(size_t bin, slv::Complex32 value, int16_t floor, bool learn);

    // The highest signal to noise ratio of late.
    float GetPeak(size_t bin) const { return records_[bin].peak; }
    float FindPeak() const;
    int64_t SumSlowRatios() const;  // Q12

private:
    struct tRecord {
        int32_t fastPower = 0;
        int32_t slowPower = 0;
        int32_t fastRatio = 0;  // signal to noise, Q12
        int32_t slowRatio = 0;
        float peak = 0;
    };

    std::array<tRecord, kBins> records_{};
};
