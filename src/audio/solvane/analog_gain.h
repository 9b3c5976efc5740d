#pragma once

#include <cstdint>
#include <span>

#include "audio/solvane/slv_types.h"
#include "audio/solvane/speech_detector.h"
#include "audio/solvane/voicing_detector.h"

// Judges, in periods of 200 ms, whether the device's microphone gain should move. Speech is to
// reach the level of the far end, and its echo must not be taken for speech.
class tAnalogGain {
public:
    struct tParams {
        uint32_t rate = 16000;
        SlvMode mode = SlvMode::FullDuplex;
        int lowerTarget = 5000;
        bool useCancellerSpeech = true;  // else detectors of its own
    };
    struct tClipping {
        bool seen = false;
        double fraction = 0;  // of the samples with sound
    };

    void Init(const tParams& params);

    // Both ends in equal length; `speech`: what the echo canceller says. Returns the wanted
    // movement in steps, mostly 0.
    int Process(std::span<const int16_t> farEnd, std::span<const int16_t> nearEnd, double inputGain,
                bool speech);

    const tClipping& GetClipping() const { return clipping_; }  // of the last period

    int GetEchoLevel() const { return echoLevel_ >> 16; }
    int GetSpeechLevel() const { return speechLevel_ >> 16; }
    int GetRunningPeak() const { return runningPeak_ >> 16; }

    // Increases that were not carried out since the last call; 0: none.
    struct tSuppressed {
        int byEcho = 0;
        int bySilence = 0;
    };
    tSuppressed TakeSuppressed();

private:
    struct tEnd {
        int fast = 0;
        int slow = 0;
        int minimum = 32767;
        int32_t noise = 500 << 16;  // 16.16
        bool active = false;
        int hangoverSamples = 0;
        int hangover = 0;

        void Track(int level);
        void FollowNoise();
        void SetActive(bool loud);
    };
    struct tCounts {
        int samples = 0;
        int active = 0;
        int clipped = 0;
        int counted = 0;
        int aboveTarget = 0;
        int aboveMid = 0;
        int aboveLow = 0;
    };

    void TrackSample(int farLevel, int nearLevel, double inputGain);
    void FollowPeaks(int farLevel, int nearLevel);
    void Count(bool counts);
    void UpdateTarget(double inputGain);
    void UpdateStates(int samples, bool speech);
    bool EchoDominates() const;
    int Decide();
    int StepForSpeech();
    int Suppress(int step);

    tParams params_;
    tEnd far_;
    tEnd near_;
    int window_ = 0;

    int target_ = 0;
    int mid_ = 0;
    int sinceTarget_ = 0;
    int recentPeak_ = 0;
    int32_t farPeak_ = 0;  // these in 16.16, with a half-life of seconds
    int32_t echoPeak_ = 0;
    int32_t runningPeak_ = 0;
    int32_t echoLevel_ = 0;
    int32_t speechLevel_ = 0;
    int clipHold_ = 0;
    int loudestFar_ = 0;  // while the far end is active, as heard behind the input gain
    int loudestNear_ = 0;

    tCounts counts_;
    tClipping clipping_;
    tSuppressed suppressed_;
    bool stable_ = true;
    int speechSamples_ = 0;  // since the last clipping
    uint32_t totalSpeech_ = 0;
    double speechPresence_ = 0;  // probabilities
    double farSilence_ = 0;
    bool hasSpoken_ = false;
    bool speechStopped_ = false;
    bool farState_ = true;
    tSpeechDetector speech_;
    tVoicingDetector voicing_;
};
