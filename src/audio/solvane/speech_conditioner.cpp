/*
 * Scales each sample by a slowly moving gain, then measures input and output to steer that gain.
 * FollowLevels updates the peaks, the noise floor and the activity for every sample; MoveGain uses
 * them at every third. Since the slow peak is taken from the output, the gain is corrected in a
 * loop. Init must come first, as it sets the decays.
 */
#include "audio/solvane/speech_conditioner.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kFullScale = 32767;
constexpr float kLimit = 30000;
constexpr float kNoiseCap = 1000;
constexpr float kHighestGain = 40;
constexpr float kFallDivisor = 0.5f;  // falls twice as fast as it rises

// The first half of the symmetric high-pass and its centre.
constexpr float kHighPass[] = {-0.00200049787369f, -0.00805134950573f, -0.02139666700572f,
                               -0.04295109013519f, -0.07015657652365f, -0.09732997985861f,
                               -0.11748987965819f, 0.87457759687652f};

// What brings a level, 1.0 being full scale, to full scale.
float GainFor(float level) {
    // The level is rounded to 255 steps, and 0.05 keeps silence from dividing by zero: 0.5 gives
    // 255 / 128.05, about 1.99, and 0 gives 5100.
    const int step = std::clamp(static_cast<int>(255 * level + 0.5f), 0, 255);
    return 255 / (static_cast<float>(step) + 0.05f);
}

}  // namespace

void tSpeechConditioner::Init(uint32_t rate) {
    *this = {};
    rate_ = static_cast<float>(rate);
    // The peaks halve in 20 ms and in 10 s; activity is held for 50 ms, 800 samples at 16 kHz.
    fastDecay_ = std::exp(std::log(0.5f) / (0.02f * rate_));
    slowDecay_ = std::exp(std::log(0.5f) / (10 * rate_));
    holdSamples_ = static_cast<int>(rate / 20);
}

float tSpeechConditioner::HighPass(float x) {
    history_[next_] = x;
    next_ = (next_ + 1) % kTaps;
    // next_ now points at the oldest sample, so at(0) is the oldest and at(14) the newest.
    // Symmetry lets two samples share each coefficient.
    const auto at = [this](size_t age) { return history_[(next_ + age) % kTaps]; };
    float sum = kHighPass[7] * at(7);
    for (size_t i = 0; i < 7; ++i) sum += kHighPass[i] * (at(i) + at(kTaps - 1 - i));
    return sum;
}

void tSpeechConditioner::FollowLevels(float input, float output) {
    filteredPeak_ = std::max(std::fabs(HighPass(output)), filteredPeak_ * fastDecay_);
    inputPeak_ = std::max(std::fabs(input), inputPeak_ * fastDecay_);
    slowPeak_ = std::max(std::fabs(output), slowPeak_ * slowDecay_);
    // The floor rises with a time constant of 10 s but falls within 10 ms, so speech hardly lifts
    // it and pauses bring it down.
    floor_ += (filteredPeak_ - floor_) / ((filteredPeak_ > floor_ ? 10.0f : 0.01f) * rate_);

    if (filteredPeak_ > 4 * floor_) {
        active_ = true;
        hold_ = holdSamples_;
    } else if (active_) {
        active_ = --hold_ > 0;
    }
    if (active_) return;
    // Near 1 when the input's peak is far below the floor: 0.02 against 0.05 gives 0.75 and
    // counts, while equal levels give about 0.5 and don't.
    const float weight = 1 / (inputPeak_ / (floor_ + 0.01f) + 1);
    if (weight >= 0.6f) background_ += (inputPeak_ - background_) * weight / (10 * rate_);
}

void tSpeechConditioner::MoveGain() {
    float target = kHighestGain;
    if (slowPeak_ != 0) {
        // A factor on the present gain, not a gain itself: a slow peak of 0.5 gives about 1.29, so
        // the gain grows.
        target = std::min(GainFor(slowPeak_) * kLimit * 0.70710677f / kFullScale, kHighestGain);
        // Holds amplified background near 1000: a level of 0.02 caps the gain at about 1.54.
        cap_ = GainFor(background_) * kNoiseCap / kFullScale;
    }
    const float change = (target - 1) * gain_;
    // The gain may fall at any time but rises only during activity, so pauses don't pull up the
    // noise.
    if (change <= 0) {
        gain_ += change / (kFallDivisor * rate_);
    } else if (active_) {
        gain_ += change / rate_;
    }
    gain_ = std::min({gain_, kHighestGain, cap_});
}

void tSpeechConditioner::Process(std::span<const int16_t> in, std::span<int16_t> out) {
    for (size_t i = 0; i < in.size(); ++i) {
        const float x = in[i];
        out[i] = static_cast<int16_t>(std::lrint(std::clamp(x * gain_, -kLimit, kLimit)));
        FollowLevels(x / kFullScale, static_cast<float>(out[i]) / kFullScale);
        if (countdown_-- > 0) continue;
        countdown_ = 2;
        MoveGain();
    }
}
