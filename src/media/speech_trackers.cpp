/*
 * Follows the usual low and high of speech level and pitch gain, so that later values can be
 * judged against the range of the signal itself. The level and periodicity trackers each store
 * every frame in a history and feed a tMinMaxTracker: warm-up frames widen its range, later ones
 * adjust it by a speech flag or by the midpoint. The histories serve the talkspurt mean and the
 * periodicity test.
 */
#include "media/speech_trackers.h"

#include <algorithm>
#include <limits>

void tMinMaxTracker::Update(float x) {
    if (first_) {
        // A first value of 0.8 gives the range 0.4 to 0.8, so there is a span to normalize with at
        // once.
        low_ = 0.5f * x;
        high_ = x;
        first_ = false;
        return;
    }
    if (x < low_) Approach(low_, x, fast_);
    if (x > high_) Approach(high_, x, fast_);
}

void tMinMaxTracker::UpdateFlagged(float x, bool isHigh) {
    if (isHigh) Approach(high_, x, slow_);
    Approach(low_, x, isHigh ? slow_ / 100 : slow_);
}

void tMinMaxTracker::UpdateSplit(float x) {
    // Without a flag, the midpoint decides: in a range of 0.2 to 0.8, 0.6 counts as high and 0.5
    // as low. Values inside the range get a tenth of the rate of those beyond it.
    if (x > (low_ + high_) / 2) {
        Approach(high_, x, x > high_ ? slow_ : slow_ / 10);
        Approach(low_, x, slow_ / 100);
    } else {
        Approach(low_, x, x < low_ ? slow_ : slow_ / 10);
    }
}

float tMinMaxTracker::Normalize(float x) const {
    const float range = std::max(high_ - low_, std::numeric_limits<float>::epsilon());
    return std::clamp((x - low_) / range, 0.0f, 1.0f);
}

void tLevelTracker::PushWarmup(float level, bool speech) {
    // Frames without a level are stored too, so that an index into the history still counts
    // frames.
    frames_.Push({level, speech});
    if (level > kNoLevel) perFrame_.Update(level);
}

void tLevelTracker::Push(float level, bool speech) {
    frames_.Push({level, speech});
    if (level > kNoLevel) perFrame_.UpdateFlagged(level, speech);
}

void tLevelTracker::EndOfTalkspurt(size_t frames) {
    float sum = 0;
    int count = 0;
    for (size_t age = 0; age < std::min(frames, frames_.kSize); ++age) {
        const tFrame frame = frames_[age];
        if (!frame.speech || frame.level <= kNoLevel) continue;
        sum += frame.level;
        ++count;
    }
    if (count == 0) return;
    const float mean = sum / static_cast<float>(count);
    if (speechRatio_ > 0.1f)
        perTalkspurt_.UpdateFlagged(mean, true);
    else
        perTalkspurt_.Update(mean);
}

void tLevelTracker::UpdateRatio(bool speech) {
    // From 0, it takes 106 speech frames in a row to pass 0.1, the point from which talkspurt
    // means count in SpeechLevel.
    speechRatio_ = 0.999f * speechRatio_ + (speech ? 0.001f : 0.0f);
}

float tLevelTracker::SpeechLevel() const {
    const float level = perFrame_.High();
    return speechRatio_ > 0.1f ? std::max(level, perTalkspurt_.High()) : level;
}

void tPeriodicityTracker::PushWarmup(float pitchGain) {
    gains_.Push(pitchGain);
    range_.Update(pitchGain);
}

void tPeriodicityTracker::Push(float pitchGain) {
    gains_.Push(pitchGain);
    range_.UpdateSplit(pitchGain);
}

// Two neighbouring frames with a high gain, after smoothing.
bool tPeriodicityTracker::IsPeriodic(size_t frames) const {
    frames = std::min(frames, gains_.kSize);
    if (frames < 3) return false;
    const float newest = (gains_[0] + 2 * gains_[1] + gains_[2]) / 4;
    // The newest value averages three gains instead of five, and has to pass a higher threshold.
    bool previous = range_.Normalize(newest) > 0.6f;
    for (size_t age = 2; age < frames; ++age) {
        const float smooth = (gains_[age - 2] + 2 * gains_[age - 1] + 3 * gains_[age] +
                              2 * gains_[age + 1] + gains_[age + 2]) /
                             9;
        const bool high = range_.Normalize(smooth) > 0.5f;
        if (high && previous) return true;
        previous = high;
    }
    return false;
}
