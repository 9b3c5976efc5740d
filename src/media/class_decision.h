#pragma once

#include <cstdint>

#include "media/speech_trackers.h"

// Turns the features of each 20 ms frame into a speech class: follows a talkspurt from its first
// frame to the end of its hangover.
class tClassDecision {
public:
    tClassDecision(tLevelTracker& levels, const tPeriodicityTracker& periodicity)
        : levels_(levels), periodicity_(periodicity) {}

    void SetLimits(int32_t toVoicedMs, int32_t hangoverMs) {
        toVoicedMs_ = toVoicedMs;
        hangoverMs_ = hangoverMs;
    }
    void Reset();

    // The findings on the frame's first and second half, and its level in dB. 0 to 4.
    int32_t Classify(bool firstHalf, bool secondHalf, float level);

private:
    enum class State : int32_t {
        Silence = 0,
        Quiet = 1,  // below the usual level, at it, and above it
        Normal = 2,
        Loud = 3,
        Voiced = 4,  // sustained speech with a pitch
        BecomingVoiced = 7,
        Hangover = 8,
        VoicedHangover = 9,
    };

    State Step(bool speech, float loudness);
    State Start(float loudness);
    State StepQuiet(bool speech, float loudness);
    State StepSpeech(bool speech, float loudness, bool periodic);
    State StepHangover(bool speech);
    State StepVoicedHangover();
    State BeginHangover(bool periodic);
    int32_t Output() const;

    tLevelTracker& levels_;
    const tPeriodicityTracker& periodicity_;
    int32_t toVoicedMs_ = 400;
    int32_t hangoverMs_ = 200;

    State state_ = State::Silence;
    State saved_ = State::Silence;  // before the hangover
    int32_t stateMs_ = 0;
    int32_t talkspurtMs_ = 0;
    int32_t inHangoverMs_ = 0;
    int32_t gapMs_ = 0;
    int32_t creditMs_ = 0;  // speech heard, less silence since
};
