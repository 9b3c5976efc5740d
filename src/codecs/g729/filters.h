#pragma once

#include "codecs/g729/basic_op.h"

namespace g729 {

// A(z / gamma), gamma in Q15.
tLpc Weight_Az(const tLpc& a, int16_t gamma);

// y = A(z) x for one subframe. The 10 samples before x are its history.
void Residu(const tLpc& a, const int16_t* x, int16_t* y);

// The last outputs of a synthesis filter, the oldest first.
using tFilterMemory = std::array<int16_t, kOrder>;

// y = x / A(z); x and y may be the same. Returns whether a sum left 32 bits.
bool Syn_filt(const tLpc& a, const int16_t* x, int16_t* y, int n, const tFilterMemory& memory);
// The same, and y's end becomes the memory.
void Syn_filt_update(const tLpc& a, const int16_t* x, int16_t* y, tFilterMemory& memory);

// The past excitation, delayed by lag + fraction / 3, written to the subframe at `exc`.
struct tLag {
    int16_t lag;
    int16_t fraction;  // -1, 0, 1: longer than `lag` by that many thirds
};
void Pred_lt_3(int16_t* exc, tLag lag);

// Excitation of a subframe: exc becomes pitch gain (Q14) x exc + code gain (Q1) x code (Q13).
void TotalExcitation(int16_t gainPitch, int16_t gainCode, const tSubframe& code, int16_t* exc);

// Repeats the pulses of a code vector at the pitch, where that is shorter than a subframe.
void SharpenPitch(int16_t sharp, int lag, tSubframe& code);

// A second-order high-pass filter with feedback in double precision. `gainShift` of 1 doubles the
// output; `scale` takes the sums to Q16.
struct tHighPass {
    std::array<int16_t, 2> x{};
    std::array<tDouble, 2> y{};

    void Run(int16_t* signal, const int16_t (&b)[3], const int16_t (&a)[3], int scale,
             int gainShift);
};

}  // namespace g729
