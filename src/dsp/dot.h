#pragma once

#include <cstddef>
#include <cstring>

// The sum of a[i] x b[i], for a count that is a multiple of 8. No alignment needed.
inline float Dot(const float* a, const float* b, size_t count) {
    typedef float tFloat4 __attribute__((vector_size(16)));
    const auto load = [](const float* p) {
        tFloat4 value;
        std::memcpy(&value, p, sizeof value);
        return value;
    };
    tFloat4 first{}, second{};
    for (size_t i = 0; i < count; i += 8) {
        first += load(a + i) * load(b + i);
        second += load(a + i + 4) * load(b + i + 4);
    }
    first += second;
    return (first[0] + first[1]) + (first[2] + first[3]);
}
