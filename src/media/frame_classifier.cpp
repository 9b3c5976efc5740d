/*
 * Cuts a stream of samples into frames of 160 and gives each a speech class. Process gathers
 * samples behind the previous frame; ClassifyFrame filters the new ones and measures windows that
 * reach across both frames. Level, spectrum and pitch gain update the trackers first, and then
 * decision_ picks the class. Filter and history carry over between calls, so an object serves one
 * stream until Reset.
 */
#include "media/frame_classifier.h"

#include <algorithm>
#include <cmath>

#include "dsp/dot.h"

namespace {

constexpr float kSpeechScore = 0.1f;
constexpr int32_t kWarmupFrames = 10;

float LevelDb(std::span<const float> samples) {
    // A constant amplitude of 100 has a mean power of 10000, which is 40 dB. An empty span would
    // divide by zero; the callers pass 160 samples.
    const float power = Dot(samples.data(), samples.data(), samples.size()) / float(samples.size());
    return power >= 1.00001f ? 10 * std::log10(power) : tLevelTracker::kNoLevel;
}

}  // namespace

tFrameClassifier::tFrameClassifier(int32_t toVoicedMs, int32_t hangoverMs) {
    decision_.SetLimits(toVoicedMs, hangoverMs);
}

void tFrameClassifier::Reset() {
    levels_ = {};
    periodicity_ = {};
    decision_.Reset();
    pitch_.Reset();
    spectrum_.Reset();
    x1_ = x2_ = y1_ = y2_ = 0;
    seed_ = 0;
    history_ = {};
    filled_ = 0;
    class_ = 0;
    framesWithSound_ = 0;
}

int32_t tFrameClassifier::Process(std::span<const int16_t> samples) {
    while (!samples.empty()) {
        const size_t count = std::min(samples.size(), kFrame - filled_);
        std::copy_n(samples.begin(), count, history_.begin() + kFrame + filled_);
        samples = samples.subspan(count);
        filled_ += count;
        // Of 200 samples, 160 complete a frame and 40 wait; until a frame is full, the previous
        // class is returned.
        if (filled_ < kFrame) break;
        ClassifyFrame();
        std::copy(history_.begin() + kFrame, history_.end(), history_.begin());
        filled_ = 0;
    }
    return class_;
}

void tFrameClassifier::ClassifyFrame() {
    // Only the new half: the old one was filtered when it was new.
    HighPass(std::span(history_).subspan(kFrame));
    // Starts at 120, so it holds the last 40 samples of the old frame and the first 120 of the
    // new.
    const float level = LevelDb(Window(kFrame * 3 / 4));
    const float currentLevel = LevelDb(Window(kFrame));
    // The first noise after silence looks like speech to the detector, even the filter's own.
    const auto isSpeech = [](float score, float loudness) {
        return score > kSpeechScore && loudness > tLevelTracker::kNoLevel;
    };
    const bool firstHalf = isSpeech(spectrum_.Score(Window(kFrame / 2)), level);
    const bool secondHalf = isSpeech(spectrum_.Score(Window(kFrame)), currentLevel);
    const bool speech = firstHalf || secondHalf;
    const float pitchGain = pitch_.Analyze(Window(kFrame));

    if (framesWithSound_ < kWarmupFrames) {
        // Silent frames don't use up the warmup, which ends after ten frames with sound.
        if (level > tLevelTracker::kNoLevel) ++framesWithSound_;
        periodicity_.PushWarmup(pitchGain);
        levels_.PushWarmup(level, speech);
    } else {
        periodicity_.Push(pitchGain);
        levels_.Push(level, speech);
    }
    class_ = decision_.Classify(firstHalf, secondHalf, currentLevel);
}

// Second-order Butterworth, 200 Hz. A trace of noise keeps the filter out of denormal numbers.
void tFrameClassifier::HighPass(std::span<float> samples) {
    for (float& sample : samples) {
        const double x = sample;
        // Unsigned overflow wraps, as the generator needs. From seed 0 the first step gives
        // 2531011, whose bits from 16 up are 38, and so a dither of about -0.0005.
        seed_ = seed_ * 214013 + 2531011;
        const double dither = ((seed_ >> 16 & 0x7FFF) / 32767.0 - 0.5) * 0.001;
        const double y = 0.8948586061225732 * (x + x2_) - 1.7897172122451463 * x1_ +
                         1.778631777824585 * y1_ - 0.8008026466657077 * y2_ + dither;
        x2_ = x1_;
        x1_ = x;
        y2_ = y1_;
        y1_ = y;
        sample = float(y);
    }
}
