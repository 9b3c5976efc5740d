#include "dsp/sample_convert.h"

#include <cstring>

namespace {

constexpr float kFullScale = 32767.0f;
constexpr size_t kGroup = 8;

constexpr size_t kHalf = kGroup / 2;  // what a vector register holds

typedef float tFloats __attribute__((vector_size(kHalf * sizeof(float))));
typedef int32_t tInts __attribute__((vector_size(kHalf * sizeof(int32_t))));

int16_t ToInt16(float x) {
    if (!(x < 1.0f)) return 32767;
    if (x <= -1.0f) return -32767;
    return static_cast<int16_t>(x * kFullScale);
}

// Rounds to the nearest, where the plain form above truncates.
void ConvertGroup(const float* in, int16_t* out) {
    // Adding this leaves no bits behind the point, and so rounds.
    constexpr float kRounder = 12582912.0f;
    for (size_t half = 0; half < kGroup; half += kHalf) {
        tFloats x;
        std::memcpy(&x, in + half, sizeof x);
        x = x < 1.0f ? x * kFullScale : tFloats{} + kFullScale;
        x = x > -kFullScale ? x : tFloats{} - kFullScale;
        const tInts samples = __builtin_convertvector((x + kRounder) - kRounder, tInts);
        for (size_t i = 0; i < kHalf; ++i) out[half + i] = static_cast<int16_t>(samples[i]);
    }
}

}  // namespace

void SampleConvertInt16ToFloat(std::span<const int16_t> in, std::span<float> out) {
    for (size_t i = 0; i < in.size(); ++i) out[i] = static_cast<float>(in[i]) * (1.0f / kFullScale);
}

void SampleConvertFloatToInt16(std::span<const float> in, std::span<int16_t> out) {
    const size_t groups = in.size() / kGroup * kGroup;
    size_t i = 0;
    for (; i < groups; i += kGroup) ConvertGroup(&in[i], &out[i]);
    for (; i < in.size(); ++i) out[i] = ToInt16(in[i]);
}
