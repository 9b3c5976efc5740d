#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "media/class_decision.h"
#include "media/pitch_gain_analyzer.h"
#include "media/spectral_detector.h"
#include "media/speech_trackers.h"

// Says what 8 kHz sound holds: 0 no speech, 1 quiet speech, 2 speech at the speaker's usual level,
// 3 loud speech, 4 sustained voiced speech. Its owner's lock guards it; it never allocates.
class tFrameClassifier {
public:
    // After `toVoicedMs` a talkspurt counts as voiced, or starts anew; `hangoverMs` is how long the
    // class outlives the speech.
    explicit tFrameClassifier(int32_t toVoicedMs = 400, int32_t hangoverMs = 200);

    // Any number of samples: the class of the last whole frame of 20 ms.
    int32_t Process(std::span<const int16_t> samples);
    void Reset();

private:
    static constexpr size_t kFrame = 160;

    void ClassifyFrame();
    void HighPass(std::span<float> samples);
    std::span<const float, kFrame> Window(size_t start) const {
        return std::span(history_).subspan(start).first<kFrame>();
    }

    tLevelTracker levels_;
    tPeriodicityTracker periodicity_;
    tClassDecision decision_{levels_, periodicity_};
    tPitchGainAnalyzer pitch_;
    tSpectralDetector spectrum_;

    double x1_ = 0, x2_ = 0, y1_ = 0, y2_ = 0;
    uint32_t seed_ = 0;
    std::array<float, 2 * kFrame> history_{};  // the last frame and the current one
    size_t filled_ = 0;
    int32_t class_ = 0;
    int32_t framesWithSound_ = 0;
};
