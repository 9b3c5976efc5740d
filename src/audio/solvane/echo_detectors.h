#pragma once

#include <cstdint>

#include "audio/solvane/echo_levels.h"

// Stays on for a number of blocks after its condition held last.
class tHeldFlag {
public:
    void Update(bool condition, int blocks) {
        if (condition) {
            left_ = blocks;
        } else if (left_ > 0) {
            --left_;
        }
    }
    operator bool() const { return left_ > 0; }

private:
    int left_ = 0;
};

// Judges from energies who talks, and whether the echo filter can be trusted.
class tEchoDetectors {
public:
    // Summed powers of one block's spectra.
    struct tSums {
        int64_t farEnd = 0;
        int64_t nearEnd = 0;
        int64_t echo = 0;  // the main filter's estimate
        int64_t mainError = 0;
        int64_t secondError = 0;
        int64_t lowNearEnd = 0;  // in the first bins only
        int64_t lowEcho = 0;
    };
    struct tTuning {
        bool inputLowered = false;  // by the gain control
        bool lowBandTest = false;
        bool nearVoice = false;       // found beside the echo
        bool clearNearVoice = false;  // and beyond doubt
    };

    // Once converged, before the filters adapt.
    void DetectDoubleTalk(const tSums& sums, const tEchoLevels& levels, const tTuning& tuning);
    void Smooth(const tSums& sums, int shift);
    void DetectEnds(const tEchoLevels& levels, bool farSpeech);
    // Forgets everything but the floors after a divergence. `clearEcho`: there surely is one.
    void CheckConvergence(tEchoLevels& levels, bool clearEcho);

    void SoftReset();

    bool IsConverged() const { return converged_; }
    bool IsDoubleTalk() const { return doubleTalk_; }
    bool IsSettled() const { return converged_ && !doubleTalk_; }
    // Whoever talks, a filter that fits takes away as much as it estimates. After a change of room
    // it doesn't.
    bool IsFilterRight() const { return now_.removed >= 0.7f * now_.estimated; }
    // What the main filter fails to take away of late, as a share of its estimate. Above 1 it adds
    // echo.
    float GetMisfit() const;
    // In place of the main filter, which explains too little of what the microphone hears.
    bool MayAdaptSecond() const { return secondAllowed_; }

    bool IsFarLoud() const { return farLoud_; }
    bool IsFarActive() const { return farActive_; }
    bool IsNearSpeech() const { return nearSpeech_; }

private:
    // Powers, smoothed.
    struct tFit {
        float removed = 0;  // by the main filter, from the microphone's
        float estimated = 0;

        void Follow(const tSums& sums, float rate);
    };

    bool IsNearHeard(const tSums& sums, const tEchoLevels& levels, const tTuning& tuning) const;
    void HoldDoubleTalk(bool clearVoice);
    void ReleaseDoubleTalk();

    bool firstStage_ = false;  // the echo has become weaker
    bool converged_ = false;
    bool doubleTalk_ = false;
    bool secondAllowed_ = false;
    int doubleTalkHold_ = 0;

    tHeldFlag farLoud_;
    tHeldFlag farActive_;
    tHeldFlag nearSpeech_;

    int64_t smoothNear_ = 0;
    int64_t smoothEcho_ = 0;
    tFit now_;
    tFit ofLate_;
};
