/*
 * Predicts a subframe's code gain from the energies of the last four corrections, and composes
 * both gains from a pair of table entries. Gain_predict must read the memory before ComposeGains
 * does its work, since that pushes the new correction through Gain_update.
 */
#include "codecs/g729/gain.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

void Push(tGainMemory& memory, int16_t energy) {
    std::copy_backward(memory.begin(), memory.end() - 1, memory.end());
    memory[0] = energy;
}

}  // namespace

tPredictedGain Gain_predict(const tGainMemory& memory, const tSubframe& code) {
    int32_t energy = 0;
    for (const int16_t c : code) energy = L_mac(energy, c, c);

    // Mean energy less that of the code vector, in dB (Q24); 24660 is 10 log10(2) in Q13.
    const auto [exponent, fraction] = Log2(energy);
    int32_t acc = L_mac(Mpy_32_16({exponent, fraction}, -24660), 32588, 32);
    acc = L_shl(acc, 10);
    for (int i = 0; i < 4; ++i) acc = L_mac(acc, pred[i], memory[i]);

    // The upper part holds whole powers of two, the lower the fraction: a gain of 2^3.5 gives
    // 23170 in Q11, or 11.3.
    const tDouble power = L_Extract(L_mult(extract_h(acc), 5439) >> 8);  // log2(10) / 20 in Q15
    return {extract_l(Pow2(14, power.lo)), 14 - power.hi};
}

void Gain_update(tGainMemory& memory, int32_t L_gbk12) {
    const auto [exponent, fraction] = Log2(L_gbk12);
    // A correction of 2 is 16384, whose logarithm 14 less 13 for the format leaves 1; 6165 (6.02
    // dB) is stored.
    const int32_t power = L_Comp({sub(exponent, 13), fraction});
    Push(memory, mult(extract_h(L_shl(power, 13)), 24660));  // 20 log10(2) in Q12
}

void Gain_update_erasure(tGainMemory& memory) {
    const int sum = memory[0] + memory[1] + memory[2] + memory[3];
    // Four energies of 0 give -4096, 4 dB below their mean.
    Push(memory, static_cast<int16_t>(std::max<int>((sum >> 2) - 4096, kLowestGainEnergy)));
}

tGains ComposeGains(int i1, int i2, tPredictedGain predicted, tGainMemory& memory) {
    const int32_t L_gbk12 = gbk1[i1][1] + gbk2[i2][1];
    const int32_t code = L_mult(extract_l(L_gbk12 >> 1), predicted.gcode0);
    Gain_update(memory, L_gbk12);
    return {add(gbk1[i1][0], gbk2[i2][0]), extract_h(L_shl(code, 4 - predicted.exp_gcode0))};
}

}  // namespace g729
