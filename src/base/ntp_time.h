#pragma once

#include <cstdint>

// Microseconds since 1970 as an NTP time stamp: seconds since 1900 in the upper half, the
// fraction in the lower.
constexpr uint64_t MicrosecondsToNtp(uint64_t micros) {
    const uint64_t seconds = micros / 1'000'000 + 2'208'988'800u;
    return (seconds << 32) | (((micros % 1'000'000) << 32) / 1'000'000);
}
