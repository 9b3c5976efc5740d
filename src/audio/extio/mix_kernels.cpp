/*
 * Does the sample arithmetic of the mixer: scaling, ramping, adding and soft limiting of float
 * samples. The plain forms go sample by sample; with SSE2 the kernels do four at a time and leave
 * the last zero to three to the plain code, else they just call it. Lengths come from the input,
 * so the output must be at least as long.
 */
#include "audio/extio/mix_kernels.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace {

constexpr float kLimit = 32000.0f / 32767;
constexpr float kLimitSquared = kLimit * kLimit;

// Divides by the count, not by one less: 0 to 1 over 4 samples gives 0, 0.25, 0.5, 0.75, and the
// next block begins with 1.
float StepOf(float g0, float g1, size_t count) {
    return (g1 - g0) / static_cast<float>(count);
}

// Both forms of the ramp go through here, so that their rounding agrees.
void RampFrom(size_t first, float g0, float step, std::span<const float> in, std::span<float> out) {
    for (size_t i = first; i < in.size(); ++i) {
        out[i] = in[i] * (g0 + static_cast<float>(i) * step);
    }
}

}  // namespace

void ScalePlain(float gain, std::span<const float> in, std::span<float> out) {
    for (size_t i = 0; i < in.size(); ++i) out[i] = in[i] * gain;
}

void GainRampPlain(float g0, float g1, std::span<const float> in, std::span<float> out) {
    RampFrom(0, g0, StepOf(g0, g1, in.size()), in, out);
}

void AddPlain(std::span<const float> in, std::span<float> sum) {
    for (size_t i = 0; i < in.size(); ++i) sum[i] += in[i];
}

// Bends the sum so that it stays within kLimit, and hardly touches quiet sounds: 0.1 becomes about
// 0.099, 1 about 0.70 and 2 about 0.88.
void SoftLimitPlain(std::span<float> sum) {
    for (float& x : sum) x = x * kLimit / std::sqrt(kLimitSquared + x * x);
}

#if defined(__SSE2__)

void ScaleKernel(float gain, std::span<const float> in, std::span<float> out) {
    // Of 441 samples, 440 go through the loop and 1 through the plain form. The loads are
    // unaligned, as a span may start anywhere.
    const size_t whole = in.size() & ~size_t{3};
    const __m128 factor = _mm_set1_ps(gain);
    for (size_t i = 0; i < whole; i += 4) {
        _mm_storeu_ps(&out[i], _mm_mul_ps(_mm_loadu_ps(&in[i]), factor));
    }
    ScalePlain(gain, in.subspan(whole), out.subspan(whole));
}

void GainRampKernel(float g0, float g1, std::span<const float> in, std::span<float> out) {
    const size_t whole = in.size() & ~size_t{3};
    const float step = StepOf(g0, g1, in.size());
    const __m128 start = _mm_set1_ps(g0);
    const __m128 steps = _mm_set1_ps(step);
    const __m128 four = _mm_set1_ps(4);
    __m128 index = _mm_setr_ps(0, 1, 2, 3);
    for (size_t i = 0; i < whole; i += 4, index = _mm_add_ps(index, four)) {
        const __m128 gain = _mm_add_ps(start, _mm_mul_ps(index, steps));
        _mm_storeu_ps(&out[i], _mm_mul_ps(_mm_loadu_ps(&in[i]), gain));
    }
    // Takes the whole spans and the step of the full length, so that the index goes on from
    // `whole`; a ramp over the rest alone would begin again at g0.
    RampFrom(whole, g0, step, in, out);
}

void AddKernel(std::span<const float> in, std::span<float> sum) {
    const size_t whole = in.size() & ~size_t{3};
    for (size_t i = 0; i < whole; i += 4) {
        _mm_storeu_ps(&sum[i], _mm_add_ps(_mm_loadu_ps(&sum[i]), _mm_loadu_ps(&in[i])));
    }
    AddPlain(in.subspan(whole), sum.subspan(whole));
}

void SoftLimitKernel(std::span<float> sum) {
    const size_t whole = sum.size() & ~size_t{3};
    const __m128 limit = _mm_set1_ps(kLimit);
    const __m128 squared = _mm_set1_ps(kLimitSquared);
    for (size_t i = 0; i < whole; i += 4) {
        const __m128 x = _mm_loadu_ps(&sum[i]);
        const __m128 root = _mm_sqrt_ps(_mm_add_ps(squared, _mm_mul_ps(x, x)));
        _mm_storeu_ps(&sum[i], _mm_div_ps(_mm_mul_ps(x, limit), root));
    }
    SoftLimitPlain(sum.subspan(whole));
}

#else

void ScaleKernel(float gain, std::span<const float> in, std::span<float> out) {
    ScalePlain(gain, in, out);
}
void GainRampKernel(float g0, float g1, std::span<const float> in, std::span<float> out) {
    GainRampPlain(g0, g1, in, out);
}
void AddKernel(std::span<const float> in, std::span<float> sum) {
    AddPlain(in, sum);
}
void SoftLimitKernel(std::span<float> sum) {
    SoftLimitPlain(sum);
}

#endif
