#pragma once

#include <span>

#include "audio/solvane/fixed_point.h"

// Hears in the echo that the microphone's clock and the loudspeaker's drift apart: the filter's
// estimate is then always a little late or early, and its phase off by more in every higher bin.
class tClockDrift {
public:
    // One block's spectra, in 16.16.
    void Process(std::span<const slv::Complex32> errors, std::span<const slv::Complex32> echoes);

    // By how much the echo's phase turns from block to block, in radians for each bin's number.
    double GetTurn() const { return turn_; }

private:
    double usualPower_ = 0;
    double turn_ = 0;
};
