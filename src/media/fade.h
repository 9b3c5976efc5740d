#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

// A part of a linear fade over `length` samples, from `position` on. They return the samples
// handled, which end with the fade.
inline size_t FadeOut(uint32_t position, uint32_t length, std::span<int16_t> samples) {
    const size_t count = std::min<size_t>(length - position, samples.size());
    for (size_t i = 0; i < count; ++i) {
        const int64_t share = int64_t{samples[i]} * int64_t(position + i) / int64_t{length};
        samples[i] = static_cast<int16_t>(samples[i] - share);
    }
    return count;
}

inline size_t FadeIn(uint32_t position, uint32_t length, std::span<int16_t> samples) {
    const size_t count = std::min<size_t>(length - position, samples.size());
    for (size_t i = 0; i < count; ++i)
        samples[i] =
            static_cast<int16_t>(int64_t{samples[i]} * int64_t(position + i) / int64_t{length});
    return count;
}
