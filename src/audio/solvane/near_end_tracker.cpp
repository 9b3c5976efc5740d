/*
 * Detects near speech by comparing a decaying peak with four times a floor, which is learned from
 * the lowest value of a second peak in each window of at least 1024 samples.
 */
#include "audio/solvane/near_end_tracker.h"

#include <algorithm>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr int kWindow = 1024;
constexpr int kLeastFloor = 20;

}  // namespace

void tNearEndTracker::Init(uint32_t rate) {
    *this = {};
    hangoverSamples_ = static_cast<int>(rate * 128 / 1000);
}

void tNearEndTracker::Process(std::span<const int16_t> samples) {
    for (const int16_t sample : samples) {
        const int level = slv::Magnitude(sample);
        fast_ = std::max(static_cast<int>(fast_ * 65402LL >> 16), level);
        // Decays about three times as fast as fast_, so the minimum can reach into short pauses.
        slow_ = std::max(static_cast<int>(slow_ * 65140LL >> 16), level);
        minimum_ = std::max(kLeastFloor, std::min(minimum_, slow_));
    }
    window_ += static_cast<int>(samples.size());
    if (window_ >= kWindow) FollowNoise();

    if (fast_ > 4 * (speechFloor_ >> 16)) {
        speech_ = true;
        // Each loud block renews the hangover, 2048 samples at 16 kHz.
        hangover_ = hangoverSamples_;
    } else if (speech_) {
        hangover_ -= static_cast<int>(samples.size());
        speech_ = hangover_ > 0;
    }
}

void tNearEndTracker::FollowNoise() {
    const int32_t minimum = minimum_ << 16;
    // From 20 towards 84 the floor gains 2, but only 0.5 during speech.
    speechFloor_ += (minimum - speechFloor_) / (speech_ ? 128 : 32);
    if (!speech_) noise_ += (minimum - noise_) / 64;
    minimum_ = 32767;
    window_ = 0;
}
