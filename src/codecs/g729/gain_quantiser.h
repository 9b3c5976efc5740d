#pragma once

#include "codecs/g729/gain.h"
#include "codecs/g729/pitch.h"

namespace g729 {

// The error of a pair of gains gp, gc is c[0] gp^2 + c[1] gp + c[2] gc^2 + c[3] gc + c[4] gp gc,
// but for a constant.
using tGainError = std::array<tScaled, 5>;

// `pitch` comes from G_pitch; y1 and y2 are the filtered adaptive and code vectors.
tGainError Corr_xy2(const tPitchGain& pitch, const tSubframe& xn, const tSubframe& y1,
                    const tSubframe& y2);

struct tQuantisedGains {
    int16_t index;  // as sent: 7 bits
    tGains gains;
};
// With `tame` the pitch gain stays below 1.
tQuantisedGains Qua_gain(const tSubframe& code, const tGainError& error, bool tame,
                         tGainMemory& memory);

}  // namespace g729
