/*
 * Moves one gain per bin towards the share of power that the echo doesn't explain. The three
 * updates work on the same gains, so changing between them makes no jump.
 */
#include "audio/solvane/residual_gains.h"

#include <algorithm>
#include <cmath>

using slv::Complex32;

namespace {

double PowerOf(Complex32 x) {
    // Makes full scale 1, the unit the far end's power is brought to as well.
    constexpr double kScale = 1.0 / 2147483648.0;
    const double re = x.re * kScale;
    const double im = x.im * kScale;
    return re * re + im * im;
}

}  // namespace

void tResidualGains::Follow(size_t bin, double target) {
    double& gain = gains_[bin];
    // Closes forty times faster than it opens, so that echo is caught at once and doesn't flicker
    // back.
    gain += (target - gain) * (target > gain ? 0.005 : 0.2);
}

void tResidualGains::Update(std::span<const Complex32> errors, std::span<const Complex32> echoes) {
    for (size_t k = 0; k < kBins; ++k) {
        // The small addend makes the target 1 in silence, instead of 0 / 0.
        const double error = PowerOf(errors[k]) + 1e-10;
        Follow(k, error / (PowerOf(echoes[k]) + error));
    }
}

void tResidualGains::UpdateBesideVoice(std::span<const float, kBins> shares) {
    for (size_t k = 0; k < kBins; ++k) {
        gains_[k] += (std::max<double>(shares[k], 0.1) - gains_[k]) * 0.3;
    }
}

double tResidualGains::FollowFarEnd(int64_t farPower, bool farActive, bool eager) {
    // The power is doubled and of 16-bit values.
    const double power = static_cast<double>(farPower) / 2 / (32768.0 * 32768.0);
    // Held while the far end is active, or its speech would become the floor.
    if (!farActive) farFloor_ += (power - farFloor_) * (power > farFloor_ ? 0.003 : 0.01);
    const double ratio = std::min(power / (farFloor_ + 5e-7) - 1, 30.0);
    farRatio_ += (ratio - farRatio_) * (eager ? 0.02 : 0.003);
    // A ratio of 2 gives a share of 0.06, which counts as 0 unless eager; 4 gives 0.5 and 8 gives
    // 0.94.
    const double weight = std::pow(std::max(farRatio_, 0.0) / 4, 4);
    const double share = weight / (1 + weight);
    return share < 0.1 && !eager ? 0 : share;
}

void tResidualGains::UpdateStrong(std::span<const Complex32> errors,
                                  std::span<const Complex32> echoes, int64_t farPower,
                                  bool farActive, bool eager) {
    const double weight = 4096 * FollowFarEnd(farPower, farActive, eager);
    for (size_t k = 0; k < kBins; ++k) {
        const double error = PowerOf(errors[k]) + 1e-20;
        const double kept = error / (weight * PowerOf(echoes[k]) + error);
        // When eager, a bin with a quarter or more unexplained aims at full gain.
        Follow(k, std::min(eager ? 4 * kept : kept, 1.0));
    }
}
