/*
 * Scales samples down while the device's gain is at its lower end, and scales them back up
 * afterwards by the inverse.
 */
#include "audio/solvane/input_gain.h"

#include <algorithm>
#include <cmath>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr double kHighest = 1.0;
constexpr double kLowest = 0.2;
constexpr double kStep = 0.02;
constexpr uint16_t kUpperDeviceGain = 65535;
constexpr uint16_t kLowerDeviceGain = 100;

void Scale(std::span<int16_t> samples, double gain) {
    if (gain == 1) return;
    for (int16_t& sample : samples) sample = slv::Clip16(sample * gain);
}

}  // namespace

int tInputGain::Update(uint16_t deviceGain, int decision) {
    if (deviceGain >= kUpperDeviceGain) {
        gain_ = std::max(1.0, std::min(std::fabs(gain_ + kStep * decision), kHighest));
        inverse_ = 1;
    } else if (deviceGain <= kLowerDeviceGain) {
        // From 1, a decision of -5 gives 0.9 and an inverse of about 1.11.
        gain_ = std::min(1.0, std::max(gain_ + kStep * decision, kLowest));
        inverse_ = 1 / gain_;
    }
    // The exact comparison works because the limits above give 1 itself; only then is the decision
    // passed on.
    return gain_ == 1 ? decision : 0;
}

void tInputGain::Apply(std::span<int16_t> samples) const {
    Scale(samples, gain_);
}
void tInputGain::Undo(std::span<int16_t> samples) const {
    Scale(samples, inverse_);
}
