#pragma once

#include <cstdint>
#include <span>

#include "audio/solvane/speech_detector.h"
#include "audio/solvane/voicing_detector.h"

// The digital gain behind the echo canceller: brings speech to an even level.
class tOutputGain {
public:
    void Init(uint32_t rate);
    // In place. True when the gain has moved.
    bool Process(std::span<int16_t> samples);
    double Get() const { return gain_; }

private:
    struct tCounts {
        int samples = 0;
        int active = 0;
        int clipped = 0;
        int speech = 0;
        int aboveUpper = 0;
        int aboveMid = 0;
        int aboveLower = 0;
    };

    void Track(int16_t sample);
    int Decide();  // the step, in 1/32767
    int StepForSpeech();

    double gain_ = 1;
    tCounts counts_;
    int period_ = 0;
    int fast_ = 0;
    int slow_ = 0;
    int minimum_ = 32767;
    int window_ = 0;
    int32_t noise_ = 250 << 16;  // 16.16
    bool active_ = false;
    int hangoverSamples_ = 0;
    int hangover_ = 0;
    bool stable_ = true;
    tSpeechDetector speech_;
    tVoicingDetector voicing_;
};
