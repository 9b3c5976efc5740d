#pragma once

#include "codecs/g729/filters.h"

namespace g729 {

// Pitch gains near 1 would keep alive for long what a lost frame has put wrong in the decoder's
// excitation. The encoder follows the worst case, and holds such gains back where it grows.
class tTaming {
public:
    bool test_err(tLag lag) const;
    // After each subframe, with its quantised pitch gain.
    void update_exc_err(int16_t gainPitch, int lag);

private:
    std::array<int32_t, 4> excErr_ = {0x4000, 0x4000, 0x4000, 0x4000};  // by zone, in Q14
};

}  // namespace g729
