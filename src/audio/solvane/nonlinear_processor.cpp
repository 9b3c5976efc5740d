/*
 * Multiplies each sample by a gain that glides from call to call, in a direction chosen by the
 * kind of state. Pass leaves the gain where it is, so the next kind goes on from there.
 */
#include "audio/solvane/nonlinear_processor.h"

#include <algorithm>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr int kNoiseLimit = 100;

bool IsOnlyEcho(const tEchoLevels& levels) {
    return levels.GetResidual() < levels.GetNear() / 4 ||
           levels.GetResidual() <= levels.GetRoundedResidualEnergy();
}

}  // namespace

// Moves in proportion to the gain: a shift of 7 doubles it in about 89 samples. The sum is made in
// 64 bits because it can exceed Q31 before the cap.
void tNonlinearProcessor::Raise(int shift) {
    gain_ = std::min(slv::Sat32(int64_t{gain_} + (gain_ >> shift)), kFull);
}

// A gain already below the floor is lifted to it at once.
void tNonlinearProcessor::Lower(int shift, int32_t floor) {
    gain_ = std::max(gain_ - (gain_ >> shift), floor);
}

int16_t tNonlinearProcessor::Apply(int16_t sample, int fill) const {
    const int scaled = sample * (gain_ >> 16) >> 15;
    return slv::Sat16(scaled + std::clamp(fill, -kNoiseLimit, kNoiseLimit));
}

bool tNonlinearProcessor::MustSwitchOff(const tState& state, const tEchoLevels& levels) const {
    // Without a converged filter the levels of the residual aren't consulted.
    if (!state.converged) return state.farLoud && !state.doubleTalk;
    if (!state.doubleTalk && IsOnlyEcho(levels)) return true;
    return state.farLoud && residualPeak_ <= levels.GetFarPeak() / 32;
}

int16_t tNonlinearProcessor::Process(int16_t sample, int16_t noise, const tState& state,
                                     const tEchoLevels& levels) {
    // Followed for every kind, so that it is current when Switch begins.
    residualPeak_ =
        std::max(static_cast<int>(residualPeak_ * 65516LL >> 16), slv::Magnitude(sample));
    const int room = state.comfortNoise ? 32767 : 0;
    const auto fill = [&](int shift) {
        // Grows as the gain falls: noise 300 at gain 3276 gives 300 * 29491 >> 17 = 67.
        return room ? static_cast<int>(int64_t{noise} * (room - (gain_ >> 16)) >> shift) : 0;
    };
    switch (state.kind) {
        case Kind::Pass:
            return sample;
        case Kind::Release:
            Raise(7);  // in 20 ms, lest the first word be lost
            return Apply(sample, 0);
        case Kind::Attenuate:
            if (IsOnlyEcho(levels)) {
                Lower(9, int32_t{state.floor} << 16);
            } else {
                Raise(9);
            }
            return Apply(sample, fill(17));
        case Kind::Switch:
            if (MustSwitchOff(state, levels)) {
                Lower(state.converged ? 8 : 7, kSwitchFloor);
                return Apply(sample, fill(17));
            }
            Raise(state.converged ? 8 : 5);
            return Apply(sample, 0);
    }
    return sample;
}
