#pragma once

#include <array>

#include "codecs/zant/zant_frame.h"

// The spectral envelope as line spectral frequencies: conversion, repair and quantisation.

extern const tZantLsf kZantInitialLsf;

using tZantLpcSets = std::array<tZantLpc, kZantSubframes>;

tZantLpc zant_lsf_to_lpc(const tZantLsf& lsf);

// False when fewer than 20 roots were found.
bool zant_lpc_to_lsf(const tZantLpc& lpc, tZantLsf& lsf);

// Sorts the frequencies and spreads them to a minimum gap. False when that fails: the filter could
// be unstable, and the caller stays with the spectrum it had.
bool zant_lsf_stabilise(tZantLsf& lsf);

// Filters of the four subframes on the way from one spectrum to the next.
extern const float kZantInterpolation[4][kZantSubframes];
tZantLpcSets zant_lsf_interp_lpc(const tZantLsf& previous, const tZantLsf& current,
                                 uint32_t pattern);

// How much an error of each frequency is heard.
tZantLsf zant_lsf_weights(const tZantLpc& lpc, const tZantLsf& lsf);

tZantLsfIndex zant_lsf_quantise(const tZantLsf& lsf, const tZantLsf& weights);

// Any index gives a vector; it may need zant_lsf_stabilise.
tZantLsf zant_lsf_dequantise(uint64_t index);
