/*
 * Keeps an upper estimate of the error in each zone of past excitation: test_err checks the zones
 * that a lag would draw on, and update_exc_err puts the newest subframe in front.
 */
#include "codecs/g729/taming.h"

#include "codecs/g729/tables.h"

namespace g729 {

bool tTaming::test_err(tLag lag) const {
    const int longest = lag.lag + (lag.fraction > 0);
    const int from = tab_zone[std::max(longest - kSubframe - 10, 0)], to = tab_zone[longest + 8];
    return *std::max_element(&excErr_[from], &excErr_[to] + 1) > 983040000;
}

void tTaming::update_exc_err(int16_t gainPitch, int lag) {
    const auto grow = [&](int32_t error) {
        // Error times gain, plus 1: an error of 1 (0x4000) with a gain of 1 (16384) becomes 2
        // (0x8000).
        return L_add(L_shl(Mpy_32_16(L_Extract(error), gainPitch), 1), 0x4000);
    };
    int32_t worst = -1;
    if (lag < kSubframe) {
        // The pitch repeats within the subframe.
        const int32_t once = grow(excErr_[0]);
        worst = std::max(once, grow(once));
    } else {
        for (int zone = tab_zone[lag - kSubframe]; zone <= tab_zone[lag - 1]; ++zone)
            worst = std::max(worst, grow(excErr_[zone]));
    }
    std::copy_backward(excErr_.begin(), excErr_.end() - 1, excErr_.end());
    excErr_[0] = worst;
}

}  // namespace g729
