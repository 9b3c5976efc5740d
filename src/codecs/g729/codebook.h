#pragma once

#include "codecs/g729/basic_op.h"

namespace g729 {

// Four pulses of a subframe.
struct tPulseCode {
    int16_t positions;   // as sent: 13 bits
    int16_t signs;       // 4 bits
    tSubframe code;      // Q13
    tSubframe filtered;  // Q12
};

// The pulses that come nearest to `target` behind the filter with the response `h` (Q12).
tPulseCode ACELP_Code_A(const tSubframe& target, tSubframe h, int lag, int16_t sharp);

}  // namespace g729
