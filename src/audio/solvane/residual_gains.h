#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/solvane/fixed_point.h"

// How much each frequency bin keeps, by the part of its sound that the echo filter didn't explain.
class tResidualGains {
public:
    static constexpr size_t kBins = 65;

    tResidualGains() { gains_.fill(1); }
    void Reset() { gains_.fill(1); }

    std::span<const double> Get() const { return gains_; }

    // `errors` and `echoes` in 16.16.
    void Update(std::span<const slv::Complex32> errors, std::span<const slv::Complex32> echoes);

    // While both may talk. `shares`: of each bin, what is voice.
    void UpdateBesideVoice(std::span<const float, kBins> shares);

    // For the strongly suppressing modes: the more, the louder the far end is over its own floor.
    void UpdateStrong(std::span<const slv::Complex32> errors,
                      std::span<const slv::Complex32> echoes, int64_t farPower, bool farActive,
                      bool eager);

private:
    void Follow(size_t bin, double target);
    double FollowFarEnd(int64_t farPower, bool farActive, bool eager);

    std::array<double, kBins> gains_;
    double farFloor_ = 0;
    double farRatio_ = 0;
};
