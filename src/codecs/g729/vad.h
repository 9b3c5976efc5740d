#pragma once

#include "codecs/g729/lpc.h"

namespace g729 {

// Tells speech from background noise by its energy, its low band, its spectrum and its zero
// crossings, each against a running mean of the background.
class tVad {
public:
    struct tFrame {
        int16_t rc1;      // second reflection coefficient
        const tLsp& lsf;  // from Lsp_lsf
        const tAutocorrelation& autocorrelation;
        const int16_t* window;  // of 240 samples
        int count;              // frames since the start
        bool pastVad;           // decisions on the last two frames
        bool ppastVad;
    };
    bool Detect(const tFrame& frame);

private:
    // All levels are logarithms to base 10, in Q11.
    struct tFeatures {
        int16_t energy;
        int16_t lowEnergy;
        int16_t distortion;
        int16_t zeroCrossings;
    };
    tFeatures Measure(const tFrame& frame) const;
    void TrackMinimum(int16_t energy, int count);
    bool Start(const tFrame& frame, const tFeatures& now);
    void FinishStart();
    bool Smooth(bool active, const tFrame& frame, const tFeatures& now);
    void UpdateBackground(const tFrame& frame, const tFeatures& now);

    tLsp meanLsf_{};
    std::array<int16_t, 16> minBuffer_{};  // lowest energies of blocks of 8 frames
    int16_t prevMin_ = 0;
    int16_t nextMin_ = 0;
    int16_t min_ = 32767;
    int16_t meanE_ = 0;
    int16_t meanSE_ = 0;
    int16_t meanSLE_ = 0;
    int16_t meanSZC_ = 0;
    int16_t prevEnergy_ = 0;
    int countSil_ = 0;
    int countUpdate_ = 0;
    int countExt_ = 0;
    int lessCount_ = 0;
    bool flag_ = true;    // speech may be drawn out
    bool vFlag_ = false;  // it was, in this frame
};

}  // namespace g729
