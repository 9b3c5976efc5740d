/*
 * Advises how to turn the microphone's analog gain, judging by the levels of both ends. For each
 * sample Process tracks envelopes, noise and peaks and counts how often the near end exceeds
 * certain levels. After each block it updates the slow states, and after 200 ms Decide turns the
 * counts into a step, which is returned; calls in between return 0. Steps held back because of
 * echo or silence are kept for TakeSuppressed.
 */
#include "audio/solvane/analog_gain.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr int kUpperTarget = 18000;
constexpr int kLowLevel = 10000;
constexpr int kClipLevel = 27000;
constexpr int kClipHold = 16000;
constexpr int kNoiseWindow = 1024;
constexpr int kLeastNoise = 20;
constexpr int kLeastFarLevel = 1000;
constexpr int kSpeechSeen = 32000;  // samples
constexpr int kPeriodMs = 200;
constexpr int kStepInSilence = 50;
constexpr int kSilenceLevel = 100;

// The peak has 16 fraction bits. It loses about 7 millionths per sample, so it halves in some
// 99000 samples unless a louder one lifts it.
void HoldPeak(int32_t& peak, int level) {
    peak = std::max(slv::MulQ31(peak, 2147468614), level << 16);
}

// `whole` must not be 0. Decide sees to that: it asks for speech fractions only with counted
// samples, and a clipped sample is always an active one too.
double Fraction(int part, int whole) {
    return static_cast<double>(part) / whole;
}

}  // namespace

void tAnalogGain::tEnd::Track(int level) {
    // Both envelopes jump up at once and differ in their fall: `fast` loses about 0.2% per sample,
    // `slow` about 0.6%. The minimum of `slow` serves as the noise estimate.
    fast = std::max(static_cast<int>(fast * 65402LL >> 16), level);
    slow = std::max(static_cast<int>(slow * 32570LL >> 15), level);
    minimum = std::max(kLeastNoise, std::min(minimum, slow));
}

void tAnalogGain::tEnd::FollowNoise() {
    // Moves 1/32 of the way to the window's minimum: from 100 with a minimum of 420 to 110. The
    // minimum then starts from the top, so that noise that has grown can be followed.
    noise += ((minimum << 16) - noise) / 32;
    minimum = 32767;
}

void tAnalogGain::tEnd::SetActive(bool loud) {
    if (loud) {
        active = true;
        hangover = hangoverSamples;
    } else if (active) {
        // With 80 hangover samples, the 80th quiet one in a row ends the activity.
        active = --hangover > 0;
    }
}

void tAnalogGain::Init(const tParams& params) {
    *this = {};
    // Must follow the reset above, which clears the parameters as well.
    params_ = params;
    target_ = kUpperTarget;
    mid_ = (kUpperTarget + kLowLevel) / 2;
    // At 16 kHz the near end stays active for 80 samples (5 ms), the far end for 4000 (250 ms).
    near_.hangoverSamples = static_cast<int>(params.rate * 5 / 1000);
    far_.hangoverSamples = static_cast<int>(params.rate / 4);
    speech_.Init(params.rate, 0.3f, 20);
    voicing_.Init(params.rate, 500, 1);
}

int tAnalogGain::Process(std::span<const int16_t> farEnd, std::span<const int16_t> nearEnd,
                         double inputGain, bool speech) {
    const bool sounds = speech_.Process(nearEnd);
    // voicing_ stands first so that it hears every such block, even when `sounds` is false.
    if (!params_.useCancellerSpeech) speech = voicing_.Process(nearEnd) && sounds;

    for (size_t i = 0; i < nearEnd.size(); ++i) {
        TrackSample(slv::Magnitude(farEnd[i]), slv::Magnitude(nearEnd[i]), inputGain);
        if (params_.mode == SlvMode::HalfDuplexFd) {
            Count(speech);
        } else {
            // When echo dominates, the echo is measured, otherwise speech while the far end is
            // silent, so the two don't mix in the counts.
            Count(EchoDominates() ? sounds && far_.active : speech && !far_.active);
        }
    }
    const int samples = static_cast<int>(nearEnd.size());
    if (speech) {
        speechSamples_ += samples;
        totalSpeech_ += samples;
    }
    UpdateStates(samples, speech);

    sinceTarget_ += samples;
    if (sinceTarget_ >= static_cast<int>(3 * params_.rate)) UpdateTarget(inputGain);
    counts_.samples += samples;
    // At 16 kHz with blocks of 160 samples, every 20th call decides.
    if (counts_.samples < static_cast<int>(params_.rate * kPeriodMs / 1000)) return 0;
    const int step = Decide();
    counts_ = {};
    return step;
}

void tAnalogGain::TrackSample(int farLevel, int nearLevel, double inputGain) {
    far_.Track(farLevel);
    near_.Track(nearLevel);
    if (++window_ == kNoiseWindow) {
        far_.FollowNoise();
        near_.FollowNoise();
        window_ = 0;
    }

    const bool wasActive = far_.active;
    near_.SetActive(near_.fast > 6 * (near_.noise >> 16));
    // Less of the far end comes back through a lowered gain.
    far_.SetActive(far_.fast > (inputGain < 1 ? 7 : 6) * (far_.noise >> 16) &&
                   far_.fast >= kLeastFarLevel);
    if (far_.active) {
        // A new stretch of far-end sound starts its own comparison of loudest levels.
        if (!wasActive) loudestFar_ = loudestNear_ = 0;
        loudestFar_ = std::max(loudestFar_, static_cast<int>(far_.fast * inputGain));
        loudestNear_ = std::max(loudestNear_, near_.fast);
    }
    FollowPeaks(farLevel, nearLevel);
}

void tAnalogGain::FollowPeaks(int farLevel, int nearLevel) {
    recentPeak_ = std::max(recentPeak_, nearLevel);
    if (far_.active) HoldPeak(farPeak_, farLevel);
    // For 16000 samples after a clipped one, every level goes to runningPeak_. Otherwise far-end
    // activity feeds echoPeak_ and near-end activity runningPeak_, the latter not once speech has
    // stopped.
    if (nearLevel >= kClipLevel) clipHold_ = kClipHold;
    if (clipHold_ > 0) {
        --clipHold_;
        HoldPeak(runningPeak_, nearLevel);
    } else if (far_.active) {
        if (farState_) HoldPeak(echoPeak_, nearLevel);
    } else if (near_.active && !speechStopped_) {
        HoldPeak(runningPeak_, nearLevel);
    }
}

void tAnalogGain::Count(bool counts) {
    if (near_.active) {
        ++counts_.active;
        counts_.clipped += near_.fast > kClipLevel;
    }
    if (!counts) return;
    ++counts_.counted;
    counts_.aboveTarget += near_.fast > target_;
    counts_.aboveMid += near_.fast > mid_;
    counts_.aboveLow += near_.fast > kLowLevel;
}

void tAnalogGain::UpdateTarget(double inputGain) {
    sinceTarget_ = 0;
    // Lets an old peak fade: 9000 counts as 3000 in the next three seconds unless something louder
    // comes.
    recentPeak_ /= 3;
    if (params_.mode == SlvMode::HalfDuplexFd) return;
    const bool follows =
        params_.mode == SlvMode::HalfDuplexTd || params_.mode == SlvMode::SpeakerMute;
    // A far peak of 12000 gives 15000, or 12000 in the two modes that follow it directly, within
    // the limits. The halving below comes after the clamp and may go under the lower one.
    target_ = std::clamp(static_cast<int>((farPeak_ >> 16) * (follows ? 1.0 : 1.25)),
                         params_.lowerTarget, kUpperTarget);
    if (inputGain < 1 && loudestNear_ > loudestFar_) target_ /= 2;
    mid_ = (target_ + kLowLevel) / 2;
}

void tAnalogGain::UpdateStates(int samples, bool speech) {
    // `samples` must be from 1 to 32000, or a division by zero follows. For 160 the rise is spread
    // over 200 blocks and the fall over 500.
    const double rise = 32000 / samples;  // blocks
    const double fall = 80000 / samples;
    speechPresence_ += speech ? (1 - speechPresence_) / rise : -speechPresence_ / fall;
    farSilence_ += far_.active ? -farSilence_ / rise : (1 - farSilence_) / fall;

    // Between 0.3 and 0.4 the previous state stays, so presence near one limit doesn't make it
    // flicker. farState_ does the same between 0.7 and 0.75.
    if (speechPresence_ > 0.4) {
        hasSpoken_ = true;
        speechStopped_ = false;
        speechLevel_ = runningPeak_;
    } else if (speechPresence_ < 0.3 && hasSpoken_) {
        speechStopped_ = true;
    }
    if (farSilence_ < 0.7) farState_ = true;
    if (farSilence_ > 0.75) farState_ = false;
    if (farSilence_ < 0.6) echoLevel_ = echoPeak_;
}

bool tAnalogGain::EchoDominates() const {
    const int echo = echoLevel_ >> 16;
    // A loud echo is weighted up and a weak one down: 5000 counts as 6000, 4000 as 3200.
    return static_cast<int>(echo * (echo >= 5000 ? 1.2 : 0.8)) > speechLevel_ >> 16;
}

int tAnalogGain::Decide() {
    clipping_ = {};
    int step = counts_.counted > 0 ? StepForSpeech() : 0;
    if (counts_.clipped > 0) {
        clipping_ = {true, Fraction(counts_.clipped, counts_.active)};
        speechSamples_ = 0;
        // Clipping overrides the speech step: 40 clipped of 100 active samples give -50.
        step = clipping_.fraction > 0.5 ? -75 : clipping_.fraction > 0.3 ? -50 : -25;
    } else if (speechSamples_ < kSpeechSeen && recentPeak_ < kSilenceLevel) {
        // Returned directly, so neither Suppress nor the settled check below can hold it back.
        return kStepInSilence;
    }
    step = Suppress(step);
    const bool settled = params_.mode == SlvMode::HalfDuplexFd && totalSpeech_ >= 10 * params_.rate;
    return settled ? 0 : step;
}

int tAnalogGain::StepForSpeech() {
    const double target = Fraction(counts_.aboveTarget, counts_.counted);
    const double mid = Fraction(counts_.aboveMid, counts_.counted);
    const double low = Fraction(counts_.aboveLow, counts_.counted);
    // Stability begins when between 20% and 80% of the samples exceed mid_. It then lasts while at
    // most 40% exceed the target and at least 90% the low level, which keeps the gain from
    // hunting.
    stable_ = (stable_ && target <= 0.4 && 1 - low <= 0.1) || std::fabs(mid - 0.5) < 0.3;
    if (stable_) return 0;
    if (low < 0.05) return 3;
    if (target > 0.05) return -3;
    if (mid < 0.1) return 2;
    return mid > 0.3 ? -1 : 0;
}

int tAnalogGain::Suppress(int step) {
    const bool halfDuplex = params_.mode == SlvMode::HalfDuplexFd;
    const bool echo = EchoDominates();
    if (!halfDuplex && step > 0 && echo &&
        (loudestFar_ < loudestNear_ || !far_.active || far_.fast < 3000)) {
        // Records the step held back and sets it to 0, so the second test can't record it again.
        // Only a raise is stopped here; the second test stops both directions, but not while
        // clipping.
        suppressed_.byEcho = std::exchange(step, 0);
    }
    if ((halfDuplex || !echo) && speechStopped_ && !clipping_.seen && step != 0) {
        suppressed_.bySilence = std::exchange(step, 0);
    }
    return step;
}

tAnalogGain::tSuppressed tAnalogGain::TakeSuppressed() {
    // Reading clears the record, so each suppressed step is reported once.
    return std::exchange(suppressed_, {});
}
