/*
 * Follows the loudness of several signals sample by sample and derives slowly moving floors from
 * it. Peaks and envelopes jump to a louder sample at once and decay by a fixed factor; the
 * energies are smoothed from them and are magnitudes, not squares. Every 32 blocks the lowest
 * envelopes of that span pull the floors towards them, and the search for minima starts again.
 */
#include "audio/solvane/echo_levels.h"

#include <algorithm>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr int kBlocksPerFloor = 32;
constexpr int32_t kLeastMinimum = 20 << 16;
constexpr int kLeastFloor = 40;
constexpr int32_t kStartEnergy = 350 << 16;

// Rounding down lets a peak reach 0 in silence: with a decay of 65402, 10000 becomes 9979 and 1
// becomes 0.
void Hold(int& peak, int64_t decay, int level) {
    peak = std::max(static_cast<int>(peak * decay >> 16), level);
}

void HoldEnvelope(int32_t& envelope, int level) {
    envelope = std::max(slv::MulQ31(envelope, slv::Q31(0.998)), level << 16);
}

void Smooth(int32_t& energy, int level, double factor) {
    energy -= slv::MulQ31(energy - (level << 16), slv::Q31(factor));
}

void HoldMinimum(int32_t& minimum, int32_t value) {
    minimum = std::max(kLeastMinimum, std::min(minimum, value));
}

void Approach(int32_t& floor, int32_t target, int divisor) {
    floor += (target - floor) / divisor;
}

}  // namespace

int tEchoLevels::GetResidual() const {
    return slv::Round16(residualEnvelope_);
}
int tEchoLevels::GetRoundedResidualEnergy() const {
    return slv::Round16(residualEnergy_);
}
int tEchoLevels::GetNearFloor() const {
    return std::max(nearFloor_ >> 16, kLeastFloor);
}
int tEchoLevels::GetDoubleTalkFloor() const {
    return std::max(doubleTalkFloor_ >> 16, kLeastFloor);
}

void tEchoLevels::OnSample(const tSample& sample, bool doubleTalk) {
    Hold(far_, 2 * 32701, sample.farEnd);
    Hold(farPeak_, 2 * 32758, sample.farEnd);
    Hold(near_, 65402, sample.nearEnd);
    HoldEnvelope(farEnvelope_, sample.farEnd);
    HoldEnvelope(residualEnvelope_, sample.residual);
    HoldEnvelope(secondEnvelope_, sample.second);
    HoldMinimum(farMinimum_, farEnvelope_);
    HoldMinimum(residualMinimum_, residualEnvelope_);
    HoldMinimum(secondMinimum_, secondEnvelope_);
    // Double talk freezes the energies, while the peaks, envelopes and minima above go on.
    if (doubleTalk) return;
    Smooth(farEnergy_, far_, 0.005);
    Smooth(nearEnergy_, near_, 0.005);
    Smooth(residualEnergy_, GetResidual(), 0.019);
}

void tEchoLevels::EndBlock(const tBlockState& state) {
    if (++blocks_ < kBlocksPerFloor) return;
    blocks_ = 0;
    FollowFloors(state);
    farMinimum_ = residualMinimum_ = secondMinimum_ = kHighest;
}

void tEchoLevels::FollowFloors(const tBlockState& state) {
    // Beside a loud far end only the way down is safe.
    const bool nearRises = residualMinimum_ > nearFloor_;
    // From 250 towards 500 the floor gains about 8 when settled, but only 2 when not.
    if (!state.farLoud || !nearRises)
        Approach(nearFloor_, residualMinimum_, state.settled ? 32 : 128);
    const bool secondRises = secondMinimum_ > doubleTalkFloor_;
    if (!state.farLoud || !secondRises) {
        // Falls by a sixteenth of the gap, but rises by a 32nd when settled and otherwise by a
        // 512th.
        Approach(doubleTalkFloor_, secondMinimum_, !secondRises ? 16 : state.settled ? 32 : 512);
    }
    Approach(farFloor_, farMinimum_, 128);
    if (state.farSpeech) {
        Approach(farSpeechFloor_, state.farActive ? farMinimum_ : farEnvelope_,
                 state.farActive ? 512 : 128);
    }
}

// Near and residual start from the same level, so neither looks weaker than the other at first.
// The floors and their minima stay.
void tEchoLevels::RestartEnergies() {
    nearEnergy_ = residualEnergy_ = kStartEnergy;
    near_ = 0;
    residualEnvelope_ = 0;
    farEnergy_ = 0;
}

void tEchoLevels::Clear() {
    nearEnergy_ = residualEnergy_ = farEnergy_ = 0;
    far_ = near_ = 0;
    residualEnvelope_ = 0;
}
