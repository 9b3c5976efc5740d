/*
 * Holds the inner loops of the codec on plain float arrays: filters, noise, gain levels and the
 * delayed excitation. State stays with the caller, as filter memories, a noise seed and a gain
 * counter, so calls have to follow the order of the subframes. zant_dot carries the energy, the
 * synthesis filter and the adaptive vector. zant_adaptive_vector builds one sample more than a
 * subframe because zant_smooth_vector looks one ahead.
 */
#include "codecs/zant/zant_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using tFloat4 = float __attribute__((vector_size(16)));

tFloat4 Load(const float* x) {
    tFloat4 value;
    std::memcpy(&value, x, sizeof value);
    return value;
}

constexpr float kLogStep = 0.30580646f;

// Interpolators for a delay of lag, lag - 1/3 and lag + 1/3, in units of 1/32768.
constexpr float kLagFilter[2][20] = {
    {34,   -120,  308,  -634,  1099, -1666, 2259, -2783, 3143, 29443,
     3143, -2783, 2259, -1666, 1099, -634,  308,  -120,  34,   0},
    {91,    -165,  296,  -451,  550, -464, 0, 1211, -4402, 25207,
     14701, -5850, 3130, -1652, 756, -245, 0, 78,   -79,   70},
};

}  // namespace

const float kZantPitchGains[16] = {
    0 / 32768.f,     6554 / 32768.f,  13112 / 32768.f, 16384 / 32768.f,
    19660 / 32768.f, 22938 / 32768.f, 24576 / 32768.f, 26214 / 32768.f,
    27852 / 32768.f, 29492 / 32768.f, 31130 / 32768.f, 32768 / 32768.f,
    34406 / 32768.f, 36044 / 32768.f, 37684 / 32768.f, 39322 / 32768.f,
};

// Eight products a round, then four, then single ones: n = 19 takes 16 + 3. The order of the
// additions decides the rounding, so regrouping them can change results slightly.
float zant_dot(const float* x, const float* y, int n) {
    tFloat4 a{}, b{};
    int i = 0;
    for (; i + 8 <= n; i += 8) {
        a += Load(x + i) * Load(y + i);
        b += Load(x + i + 4) * Load(y + i + 4);
    }
    if (i + 4 <= n) {
        a += Load(x + i) * Load(y + i);
        i += 4;
    }
    a += b;
    float sum = (a[0] + a[2]) + (a[1] + a[3]);
    for (; i < n; ++i) sum += x[i] * y[i];
    return sum;
}

float zant_energy(const float* x, int n) {
    return zant_dot(x, x, n);
}

void zant_synth_filter(const float* in, float* out, const tZantLpc& a, float* memory, int n,
                       bool update) {
    float past[kZantOrder + kZantSubframe];
    std::copy_n(memory, kZantOrder, past);
    // The newest output is the last to be known, so it enters last.
    float reversed[kZantOrder];
    std::reverse_copy(a.begin(), a.end(), reversed);
    for (int i = 0; i < n; ++i) {
        const float older = zant_dot(past + i, reversed, kZantOrder - 1);
        past[kZantOrder + i] = in[i] - older - a[0] * past[kZantOrder + i - 1];
    }
    // Taken from past, not from out, so that with n below 20 the younger part of the old memory is
    // kept. Without update a filter can be tried and its state stays.
    if (update) std::copy_n(past + n, kZantOrder, memory);
    std::copy_n(past + kZantOrder, n, out);
}

void zant_fir_filter(const float* x, float* out, const tZantLpc& a, int n) {
    std::copy_n(x, n, out);
    for (int k = 1; k <= kZantOrder; ++k)
        for (int i = 0; i < n; ++i) out[i] += a[k - 1] * x[i - k];
}

void zant_tilt(float* x, float k, float& memory) {
    const float last = x[kZantSubframe - 1];
    // Backwards, so that x[i - 1] is still unfiltered; last was saved for the same reason.
    for (int i = kZantSubframe - 1; i > 0; --i) x[i] -= k * x[i - 1];
    x[0] -= k * memory;
    memory = last;
}

void zant_first_order(float* x, float k, float& memory) {
    float last = memory;
    for (int i = 0; i < kZantSubframe; ++i) last = x[i] += k * last;
    // Ends a fading tail in a true zero before it reaches denormal numbers.
    memory = std::fabs(last) < 1e-10f ? 0.f : last;
}

void zant_convolve(const float* x, const float* h, float* out) {
    std::fill_n(out, kZantSubframe, 0.f);
    for (int k = 0; k < kZantSubframe; ++k)
        for (int i = k; i < kZantSubframe; ++i) out[i] += x[k] * h[i - k];
}

uint32_t zant_lcg(uint32_t& seed) {
    seed = seed * 214013u + 2531011u;
    return (seed >> 16) & 0x7FFF;
}

void zant_noise80(uint32_t& seed, float* out) {
    for (int i = 0; i < kZantSubframe; ++i) out[i] = static_cast<float>(zant_lcg(seed)) - 16384.f;
}

void zant_float_to_pcm(const float* in, std::span<int16_t> out) {
    for (size_t i = 0; i < out.size(); ++i)
        out[i] = static_cast<int16_t>(std::lrintf(std::clamp(in[i], -32768.f, 32767.f)));
}

uint32_t zant_log_index(float value) {
    // The offset is 0.7 plus half a step, so this rounds to the nearest level in the log domain.
    // For 10: (2.3026 - 0.8529) / 0.3058 = 4.74, index 5, which zant_log_level turns into 9.29.
    // The 1e-10 keeps zero out of the logarithm; it ends at index 0.
    const float position = (std::log(value + 1e-10f) - 0.85290325f) / kLogStep;
    return static_cast<uint32_t>(std::clamp(std::floor(position) + 1.f, 0.f, 31.f));
}

float zant_log_level(uint32_t index) {
    return std::exp(0.7f + kLogStep * static_cast<float>(index));
}

void zant_limit_pitch_gain(uint32_t& index, float& gain, int& counter) {
    if (index <= kZantLimitedGain) {
        counter = 0;
    } else if (counter < kZantGainLimitCount) {
        ++counter;
    } else {
        // The counter stays at its limit, so the cut goes on until an index of 10 or less comes in
        // by itself.
        index = kZantLimitedGain;
        gain = kZantPitchGains[index];
    }
}

void zant_adaptive_vector(float* exc, int lag, int fraction) {
    float filter[20];
    const float* source = kLagFilter[fraction ? 1 : 0];
    for (int k = 0; k < 20; ++k) filter[k] = source[fraction > 0 ? 19 - k : k] / 32768.f;
    // Puts the largest tap on exc[n - lag]: it is tap 9, or tap 10 when the table is reversed for
    // lag + 1/3. A lag above 10 keeps the filter on samples already built.
    const float* past = exc - lag - (fraction > 0 ? 10 : 9);
    // In place and in order: short lags repeat what was just built.
    for (int n = 0; n <= kZantSubframe; ++n) exc[n] = zant_dot(past + n, filter, 20);
}

void zant_smooth_vector(const float* exc, float* out) {
    // The weights add up to 1, so a constant passes unchanged. exc[-1] is read too.
    for (int n = 0; n < kZantSubframe; ++n)
        out[n] = 0.18f * (exc[n - 1] + exc[n + 1]) + 0.64f * exc[n];
}
