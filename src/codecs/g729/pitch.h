#pragma once

#include "codecs/g729/filters.h"

// How the encoder finds the pitch of a frame, then of each subframe.
namespace g729 {

// The lag of a whole frame of weighted speech; the 143 samples before it are its past.
int Pitch_ol_fast(const int16_t* wsp);

// Lags that a subframe tries.
struct tLagRange {
    int min;
    int max;
};
tLagRange FirstLagRange(int openLoopLag);
// Around the lag of the first subframe.
tLagRange SecondLagRange(int lag);

// D[i] = sum of x[j] h[j - i], scaled to 13 bits.
tSubframe Cor_h_X(const tSubframe& h, const tSubframe& x);

// Leaves the delayed excitation of the best lag in exc[0..39].
tLag Pitch_fr3_fast(int16_t* exc, const tSubframe& target, const tSubframe& h, tLagRange range,
                    int subframe);

int16_t Enc_lag3(tLag lag, int shortest, int subframe);

// A number with a binary exponent: value x 2^-exponent.
struct tScaled {
    int16_t value = 0;
    int exponent = 0;
};

// Of the filtered adaptive vector with itself and with the target.
struct tPitchGain {
    int16_t gain;  // Q14
    tScaled y1y1;
    tScaled xny1;
};
tPitchGain G_pitch(const tSubframe& xn, const tSubframe& y1);

}  // namespace g729
