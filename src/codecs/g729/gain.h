#pragma once

#include "codecs/g729/basic_op.h"

// The code gain is sent as a correction to what the last four subframes lead to expect.
namespace g729 {

// Energies of the last four corrections (Q10), the newest first.
using tGainMemory = std::array<int16_t, 4>;
constexpr int16_t kLowestGainEnergy = -14336;  // -14 dB
constexpr tGainMemory kInitialGainMemory = {kLowestGainEnergy, kLowestGainEnergy, kLowestGainEnergy,
                                            kLowestGainEnergy};

struct tPredictedGain {
    int16_t gcode0;  // in Q[exp_gcode0]
    int exp_gcode0;
};
tPredictedGain Gain_predict(const tGainMemory& memory, const tSubframe& code);

// `L_gbk12` is the sum of both quantisers' corrections (Q13).
void Gain_update(tGainMemory& memory, int32_t L_gbk12);
void Gain_update_erasure(tGainMemory& memory);

struct tGains {
    int16_t pitch = 0;  // Q14
    int16_t code = 0;   // Q1
};
// The gains behind entries `i1` of gbk1 and `i2` of gbk2; updates the memory.
tGains ComposeGains(int i1, int i2, tPredictedGain predicted, tGainMemory& memory);

}  // namespace g729
