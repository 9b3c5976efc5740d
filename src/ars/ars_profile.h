#pragma once

#include <cstdint>
#include <span>

#include "ars/ars_interface.h"

// Turns the controller's moves (a step up, nine tenths, the mode for 48000 bit/s) into modes of one
// stream's encoder, within the range that the client allows. Moves answer whether the mode changed.
class tiArsProfile {
public:
    virtual ~tiArsProfile() = default;

    virtual bool IsVideo() const = 0;
    virtual void SetRateRange(uint32_t minimum, uint32_t maximum) = 0;

    virtual uint32_t BitrateOf(const tArsMode& mode) const = 0;
    virtual void Normalise(tArsMode& mode) const = 0;  // into the allowed range
    virtual void SetRate(uint32_t rate, tArsMode& mode) const = 0;
    // A step lower than SetRate.
    virtual void SetBelowRate(uint32_t rate, tArsMode& mode) const = 0;
    virtual bool RateUp(tArsMode& mode) const = 0;
    virtual void BackTo(const tArsMode& saved, tArsMode& mode) const = 0;  // after a failed RateUp
    virtual bool Step(int32_t steps, tArsMode& mode) const = 0;
    virtual bool Scale(uint32_t numerator, uint32_t denominator, tArsMode& mode) const = 0;

    // Below the lowest mode, for a line that hasn't even room for that: pictures come more slowly.
    // False: the rate isn't that low.
    virtual bool SetRateBelowAll(uint32_t, tArsMode&) const { return false; }

    virtual void Describe(const tArsMode& mode, std::span<char> text) const = 0;
};
