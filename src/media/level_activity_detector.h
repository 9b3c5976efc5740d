#pragma once

#include <cstdint>
#include <span>

// Tells by the level alone whether somebody speaks: a peak envelope against a multiple of the noise
// floor that it tracks. Its owner's lock guards it.
class tLevelActivityDetector {
public:
    tLevelActivityDetector() { Init(16000.0, 4.0, 40.0); }

    void Init(double rate, double thresholdFactor, double hangoverMs);

    // The state after these samples.
    bool IsActive(std::span<const int16_t> samples);

private:
    double factor_ = 0;
    int32_t hangover_ = 0;  // samples, like the next two
    int32_t remaining_ = 0;
    uint32_t counted_ = 0;
    int32_t peak_ = 0;
    int32_t fast_ = 0;
    int32_t blockMinimum_ = 0;
    int32_t noiseFloor_ = 0;  // 16 bits behind the point
    bool active_ = false;
};
