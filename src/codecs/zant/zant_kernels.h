#pragma once

#include <cstdint>
#include <span>

#include "codecs/zant/zant_frame.h"

// The arithmetic that encoder and decoder share. Filters have order 20, and their memory holds the
// last 20 values, the oldest first.

float zant_dot(const float* x, const float* y, int n);

// sum of x[i]^2
float zant_energy(const float* x, int n);

// out = in / A(z); `in` and `out` may be the same. `n` is at most a subframe.
void zant_synth_filter(const float* in, float* out, const tZantLpc& a, float* memory, int n,
                       bool update);

// out = A(z) x, where the 20 samples before x are its history. `out` is apart from x.
void zant_fir_filter(const float* x, float* out, const tZantLpc& a, int n);

// x[i] -= k x[i - 1], with `memory` before the first sample.
void zant_tilt(float* x, float k, float& memory);

// x[i] += k x[i - 1] (the filtered one), with `memory` before the first sample.
void zant_first_order(float* x, float k, float& memory);

// out[i] = sum of h[k] x[i - k]
void zant_convolve(const float* x, const float* h, float* out);

uint32_t zant_lcg(uint32_t& seed);  // 0 to 32767
void zant_noise80(uint32_t& seed, float* out);

// Rounds half to even, and saturates.
void zant_float_to_pcm(const float* in, std::span<int16_t> out);

// 32 levels in steps of 2.66 dB, for the gain of pulses and the level of noise.
uint32_t zant_log_index(float value);
float zant_log_level(uint32_t index);

// Pitch gains: 16 levels from 0 to 1.2.
extern const float kZantPitchGains[16];

// Gains of 1 and more for long would blow up the excitation: after these many subframes they are
// held back.
constexpr int kZantGainLimitCount = 50;
constexpr uint32_t kZantLimitedGain = 10;  // index of the highest gain below 1
void zant_limit_pitch_gain(uint32_t& index, float& gain, int& counter);

// Writes the past excitation, delayed by lag + fraction / 3, to exc[0..80]; reads 296 samples back.
void zant_adaptive_vector(float* exc, int lag, int fraction);
// 81 samples in, 80 out.
void zant_smooth_vector(const float* exc, float* out);
