#pragma once

#include <array>

#include "audio/solvane/fixed_point.h"

// Wiener gains in every frequency bin. One noise estimate follows fast and takes everything steady
// for noise, the other learns slowly what stays on between words.
class tNoiseSuppressor {
public:
    static constexpr size_t kBins = 65;

    struct tOutput {
        slv::Complex32 fast;
        slv::Complex32 slow;
    };
    struct tState {
        float floor;      // the lowest gain
        bool learn;       // whether the slow estimate may follow the sound
        bool echoIsLeft;  // and no near voice is known that would cover it
        bool nearTalks;   // whose words must not lose their starts
        bool nearHeard;   // at this moment, and not just noise that swings
    };

    // `reverberation`: the power that a room's echo may have in it.
    tOutput Process(size_t bin, slv::Complex32 value, float reverberation, const tState& state);

    float GetNoise(size_t bin) const { return records_[bin].slowPower; }
    // The highest signal to noise ratio of late.
    float GetPeak(size_t bin) const { return records_[bin].peak; }
    float SumSlowRatios() const;

private:
    // Not in whole numbers: a quiet room's noise moves by less than one.
    struct tRecord {
        float fastPower = 0;
        float slowPower = 0;
        float fastRatio = 0;  // signal to noise
        float slowRatio = 0;
        float peak = 0;
        float minimum = kNoMinimum;  // of the fast power, less what is reverberation
        float lowest = kNoMinimum;   // the fast power itself
        float lastLowest = kNoMinimum;
        int blocks = -kSettling;  // that the minimum is of
    };

    static constexpr float kNoMinimum = 1e30f;
    static constexpr int kSettling = 50;  // blocks until the fast power is of use

    static void Learn(tRecord& record, float power);
    static void HoldMinimum(tRecord& record, float reverberation);

    std::array<tRecord, kBins> records_{};
};
