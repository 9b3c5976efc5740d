#pragma once

#include <cstdint>
#include <span>

// Between 16-bit samples and floats in [-1, 1]. Converts in.size() samples; `out` has at least that
// room and doesn't overlap.
void SampleConvertInt16ToFloat(std::span<const int16_t> in, std::span<float> out);
// Clips; never gives -32768.
void SampleConvertFloatToInt16(std::span<const float> in, std::span<int16_t> out);
