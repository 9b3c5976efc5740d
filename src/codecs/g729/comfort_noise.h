#pragma once

#include <span>

#include "codecs/g729/taming.h"

// Noise that fills the pauses of speech, the same at both ends.
namespace g729 {

// The level that a SID frame sends for an energy.
struct tSidLevel {
    int16_t energy;  // dB
    int16_t index;
};
// The energy ener x 2^shift of a speech frame, as the decoder keeps it.
tSidLevel Qua_Sidgain(int16_t ener, int shift);
// The average of one or two of the encoder's energies, each ener / 2^shift, the newest first.
tSidLevel Qua_Sidgain(std::span<const int16_t> ener, std::span<const int16_t> shift);

// One eighth of the way from the current gain to the one sent.
int16_t SmoothNoiseGain(int16_t current, int16_t sent);

// Excitation of one frame, written to exc[0..79]; its past stands before. The encoder passes its
// taming, which follows.
void Calc_exc_rand(int16_t gain, int16_t* exc, int16_t& seed, tTaming* taming);

}  // namespace g729
