/*
 * Decides by majority: while the far end is active, blocks vote for leaving the present mode, and
 * more than four fifths of them must agree before it changes. Decide() gathers the votes through
 * Count() until a period is full; the call after that goes to Conclude(), which judges, clears the
 * counters and leaves its own inputs uncounted.
 */
#include "audio/solvane/auto_mode.h"

namespace {

constexpr double kMajority = 0.8;
// One more than 3000 << 16 = 196608000, so that >= means above 3000.
constexpr int32_t kLoudFarEnergy = 196608001;  // 3000 in 16.16

int64_t Part(double factor, int32_t energy) {
    return static_cast<int64_t>(factor * energy);
}

}  // namespace

// Modes outside the automatic's choice count as full duplex.
void tAutoMode::SetMode(SlvMode mode) {
    mode_ = mode <= SlvMode::SpeakerMute ? mode : SlvMode::FullDuplex;
}

SlvMode tAutoMode::Decide(const tInputs& inputs) {
    if (kSlvBlock * activeBlocks_ <= period_) {
        if (inputs.farActive) Count(inputs);
    } else {
        Conclude();
    }
    return mode_;
}

bool tAutoMode::AllowsFullDuplex(const tInputs& in) {
    const int64_t near = 2 * int64_t{in.nearEnergy};
    return (near > Part(0.2, in.farEnergy) && in.peakTap >= 4916) ||
           (near > Part(0.25, in.farEnergy) && in.peakTap >= 3277 && in.speech) || in.noise >= 501;
}

bool tAutoMode::DemandsHalfDuplex(const tInputs& in) {
    const int64_t near = 2 * int64_t{in.nearEnergy};
    return (near < Part(0.2, in.farEnergy) || (!in.speech && in.farEnergy >= kLoudFarEnergy)) &&
           in.peakTap < 3276 && in.noise < 500;
}

void tAutoMode::Count(const tInputs& inputs) {
    ++activeBlocks_;
    // Moves by 1/3750 of the distance per active block. Conclude() does not clear it, so it
    // carries over from one period to the next.
    nearTalk_ -= (nearTalk_ - (inputs.speech ? 1 : 0)) / 3750;
    if (mode_ == SlvMode::HalfDuplexFd) {
        forFull_ += AllowsFullDuplex(inputs);
    } else {
        forHalf_ += DemandsHalfDuplex(inputs);
    }
}

void tAutoMode::Conclude() {
    const double majority = kMajority * activeBlocks_;
    if (mode_ == SlvMode::HalfDuplexFd) {
        if (forFull_ > majority || nearTalk_ > kMajority) mode_ = SlvMode::FullDuplex;
    } else if (forHalf_ > majority) {
        mode_ = SlvMode::HalfDuplexFd;
    }
    activeBlocks_ = forHalf_ = forFull_ = 0;
}
