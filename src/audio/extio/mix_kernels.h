#pragma once

#include <cmath>
#include <span>

// Gains and sums of float samples in [-1, 1]. `out` has in.size() samples and may be `in` itself.

// The one test of a gain against 0 or 1.
inline bool IsNearlyEqual(float a, float b) {
    return std::fabs(a - b) < 1.0f / 65536;
}

void ScaleKernel(float gain, std::span<const float> in, std::span<float> out);

// From g0 towards g1, which the sample after the last would have: the next block goes on there.
void GainRampKernel(float g0, float g1, std::span<const float> in, std::span<float> out);

void AddKernel(std::span<const float> in, std::span<float> sum);

// Small sums pass almost unchanged, large ones approach the limit without reaching it.
void SoftLimitKernel(std::span<float> sum);

// The same, sample by sample.
void ScalePlain(float gain, std::span<const float> in, std::span<float> out);
void GainRampPlain(float g0, float g1, std::span<const float> in, std::span<float> out);
void AddPlain(std::span<const float> in, std::span<float> sum);
void SoftLimitPlain(std::span<float> sum);
