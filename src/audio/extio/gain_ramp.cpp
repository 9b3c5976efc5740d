/*
 * Fades changes of gain or mute over one block: the setters note where the sound stands, and
 * Process ramps from there to the target, then settles in a state that scales, fills with zeros or
 * does nothing.
 */
#include "audio/extio/gain_ramp.h"

#include <algorithm>
#include <utility>

#include "audio/extio/mix_kernels.h"

void tGainRamp::SetMute(bool mute) {
    if (mute == mute_) return;
    mute_ = mute;
    if (state_ == State::Ramp) return;
    if (mute) {
        if (state_ == State::Silent) return;
        rampStart_ = gain_;
    } else {
        if (IsNearlyEqual(gain_, 0)) return;
        rampStart_ = 0;
    }
    state_ = State::Ramp;
}

void tGainRamp::SetGain(float gain) {
    if (gain == gain_) return;
    // Changes before the next block merge: from 1 to 0.5 and then 0.2 gives one ramp from 1 to
    // 0.2. While muted, only the number is stored.
    if (!mute_ && state_ != State::Ramp) {
        state_ = State::Ramp;
        rampStart_ = gain_;
    }
    gain_ = gain;
}

void tGainRamp::Process(std::span<float> samples) {
    switch (state_) {
        case State::Unity:
            return;
        case State::Silent:
            std::ranges::fill(samples, 0.0f);
            return;
        case State::Gain:
            ScaleKernel(gain_, samples, samples);
            return;
        case State::Ramp:
            break;
    }
    const float target = mute_ ? 0 : gain_;
    if (!std::exchange(fadesIn_, true)) rampStart_ = target;
    GainRampKernel(rampStart_, target, samples, samples);
    rampStart_ = target;
    if (IsNearlyEqual(target, 0)) {
        state_ = State::Silent;
    } else {
        state_ = IsNearlyEqual(target, 1) ? State::Unity : State::Gain;
    }
}
