#pragma once

#include "codecs/g729/comfort_noise.h"
#include "codecs/g729/frame.h"
#include "codecs/g729/lpc.h"

namespace g729 {

// Codes the background noise of a pause: what it sounds like is sent when it starts and when it has
// changed, and nothing in between.
class tNoiseEncoder {
public:
    // On every frame, with the autocorrelation before its lag window.
    void Update_cng(const tAutocorrelation& autocorrelation, bool active);

    // What the encoder of speech lends, so that both go on where the other ends.
    struct tShared {
        tStableFilter& filter;
        tLsp& lspOldQ;
        tLsfMemory& freqPrev;
        int16_t& seed;
        tTaming& taming;
    };
    // One frame of a pause. Fills its 80 samples of excitation, and gives the filters; `params`
    // becomes a SID frame or an untransmitted one.
    tLpcPair Cod_cng(tShared shared, bool pastVad, int16_t* exc, tFrameParams& params);

private:
    // Autocorrelations of lags 0 to 10: value / 2^shift, r[0] at full scale.
    struct tSum {
        std::array<int16_t, kOrder + 1> r{};
        int16_t shift = 40;
    };
    static tSum Calc_sum_acf(std::span<const tSum> terms);
    static int16_t SolveFilter(const tSum& sum, tStableFilter& filter, int16_t energy);
    static tSum Calc_RCoeff(const tLpc& a);
    static bool Cmp_filt(const tSum& reference, const tSum& current, int16_t energy,
                         int16_t threshold);
    void PushSum();
    void DescribeNoise(tShared shared, const tSum& current, const tLpc& currentFilter,
                       tSidLevel level, tSidParams& sid);

    std::array<tSum, 2> acf_;     // of the last frames, the newest first
    std::array<tSum, 3> sumAcf_;  // of two frames each
    tSum reference_{{}, 0};       // of the filter that was sent
    tLsp lspSidQ_{};
    std::array<int16_t, 2> ener_{};
    std::array<int16_t, 2> shEner_ = {40, 40};
    int frCur_ = 0;
    int nbEner_ = 0;
    int countFr0_ = 0;  // frames since the last SID
    bool flagChang_ = false;
    int16_t prevEnergy_ = 0;
    int16_t sidGain_ = 0;
    int16_t curGain_ = 0;
};

}  // namespace g729
