/*
 * Amplifies a block, measures the result and corrects the gain about every 50 ms, so it is a loop
 * that sees its own effect. Clipping is dealt with first; speech levels count only when there was
 * none. Init must come first, as it sets the period.
 */
#include "audio/solvane/output_gain.h"

#include <algorithm>
#include <cmath>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr double kHighest = 2.5;
constexpr int kUpperTarget = 16000;
constexpr int kLowerLevel = 10000;
constexpr int kMidLevel = (kUpperTarget + kLowerLevel) / 2;
constexpr int kClipLevel = 27000;
constexpr int kNoiseWindow = 1024;
constexpr int kLeastNoise = 20;

double Fraction(int part, int whole) {
    return static_cast<double>(part) / whole;
}

}  // namespace

void tOutputGain::Init(uint32_t rate) {
    *this = {};
    period_ = static_cast<int>(rate * 50 / 1000);
    hangoverSamples_ = static_cast<int>(rate * 5 / 1000);
    speech_.Init(rate, 0.3f, 20);
    voicing_.Init(rate, 500, 1);
}

void tOutputGain::Track(int16_t sample) {
    const int level = slv::Magnitude(sample);
    // Despite its name, slow_ halves in about 114 samples and fast_ in about 339, so the noise is
    // taken from the one that drops sooner into pauses.
    fast_ = std::max(static_cast<int>(fast_ * 65402LL >> 16), level);
    slow_ = std::max(static_cast<int>(slow_ * 65140LL >> 16), level);
    minimum_ = std::max(kLeastNoise, std::min(minimum_, slow_));
    if (++window_ == kNoiseWindow) {
        noise_ += ((minimum_ << 16) - noise_) / 32;
        minimum_ = 32767;
        window_ = 0;
    }

    if (fast_ > 6 * (noise_ >> 16)) {
        active_ = true;
        hangover_ = hangoverSamples_;
    } else if (active_) {
        // With a hangover of 80, the next 79 quiet samples still count as active.
        active_ = --hangover_ > 0;
    }
    if (active_) {
        ++counts_.active;
        counts_.clipped += fast_ > kClipLevel;
    }
}

bool tOutputGain::Process(std::span<int16_t> samples) {
    for (int16_t& sample : samples) sample = slv::Clip16(sample * gain_);

    const bool sounds = speech_.Process(samples);
    const bool voiced = voicing_.Process(samples);
    for (const int16_t sample : samples) {
        // Needed for silence too, since the noise is found there.
        Track(sample);
        if (!sounds || !voiced) continue;
        ++counts_.speech;
        counts_.aboveUpper += fast_ > kUpperTarget;
        counts_.aboveMid += fast_ > kMidLevel;
        counts_.aboveLower += fast_ > kLowerLevel;
    }
    counts_.samples += static_cast<int>(samples.size());
    if (counts_.samples < period_) return false;

    const int step = Decide();
    counts_ = {};
    if (step == 0) return false;
    gain_ = std::min(std::fabs(gain_ + step / 32767.0), kHighest);
    return true;
}

int tOutputGain::Decide() {
    // A clipped sample was also counted as active, so the division has no zero below it.
    if (counts_.clipped > 0) {
        const double clipped = Fraction(counts_.clipped, counts_.active);
        return clipped > 0.5 ? -150 : clipped > 0.3 ? -100 : -50;
    }
    return counts_.speech > 0 ? StepForSpeech() : 0;
}

int tOutputGain::StepForSpeech() {
    const double upper = Fraction(counts_.aboveUpper, counts_.speech);
    const double mid = Fraction(counts_.aboveMid, counts_.speech);
    const double lower = Fraction(counts_.aboveLower, counts_.speech);
    // Rest is entered with mid between 0.2 and 0.8, but kept under wider limits, lest the gain
    // hunt. With upper 0.08, mid 0.9 and lower 1, a resting gain stays while a moving one gets
    // -90.
    stable_ = (stable_ && upper <= 0.1 && 1 - lower <= 0.4) || std::fabs(mid - 0.5) < 0.3;
    if (stable_) return 0;
    if (lower < 0.05) return 30;
    if (upper > 0.05) return -90;
    if (mid < 0.1) return 20;
    // Not being stable, mid is here either up to 0.2, which gives 0, or at least 0.8, which gives
    // -10.
    return mid > 0.3 ? -10 : 0;
}
