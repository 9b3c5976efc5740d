/*
 * Turns clipping, a moved microphone gain and lost sync into orders to reset modules. The causes
 * add up within one call.
 */
#include "audio/solvane/re_init.h"

#include <cstdlib>

namespace {

constexpr double kNotableClipping = 0.1;
constexpr double kHeavyClipping = 0.2;
constexpr int kMicGainTolerance = 60;

}  // namespace

tReInit::tOrder tReInit::Decide(const tInputs& in) {
    tOrder order;
    if (in.clipping && in.clipFraction > kNotableClipping) {
        Log("ReInit on clipping");
        // A fraction of 0.15 is logged but orders nothing.
        order.gainControl = in.clipFraction > kHeavyClipping;
    }
    if (in.micGainChanged) {
        if (std::abs(in.micGain - micGain_) > kMicGainTolerance) {
            order.gainControl = true;
            order.echoCanceller = in.converged;
            Log("ReInit by change mic gain");
        }
        // Kept after small changes too, so the tolerance applies to each step, not to their sum.
        micGain_ = in.micGain;
    }
    if (in.outOfSync) {
        order.echoCanceller = true;
        Log("ReInit by resync");
    }
    return order;
}
