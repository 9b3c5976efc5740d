#pragma once

#include "codecs/g729/filters.h"
#include "codecs/g729/lsp.h"

namespace g729 {

// Lifts pitch and formants out of the coding noise.
class tPostFilter {
public:
    // `synth` is one frame, with the last 10 samples of the frame before it. `lags` are the pitch
    // delays of both subframes; only speech has a pitch.
    void Run(const int16_t* synth, const tLpcPair& a, const std::array<int16_t, 2>& lags,
             bool speech, int16_t* out);

private:
    void FilterPitch(int lag, int16_t* out) const;
    void CompensateTilt(const tLpc& numerator, const tLpc& denominator, int16_t* signal);
    void agc(const int16_t* in, int16_t* out);

    // The residue, plain and a quarter of it, with the past that the pitch can reach.
    std::array<int16_t, kMaxLag + kSubframe> res2_{};
    std::array<int16_t, kMaxLag + kSubframe> scalRes2_{};
    tFilterMemory synthMemory_{};
    int16_t memPre_ = 0;
    int16_t pastGain_ = 4096;  // Q12
};

}  // namespace g729
