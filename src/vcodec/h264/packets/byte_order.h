#pragma once

#include <cstddef>
#include <cstdint>

// Between this machine's order and the network's.
constexpr uint16_t h264e_bswap16(uint16_t value) {
    return uint16_t(value << 8 | value >> 8);
}

// Copies 16-bit words with their bytes exchanged.
inline void h264e_copy_swap16(void* out, const void* in, size_t words) {
    auto* to = static_cast<uint8_t*>(out);
    const auto* from = static_cast<const uint8_t*>(in);
    for (; words > 0; --words, to += 2, from += 2) {
        to[0] = from[1];
        to[1] = from[0];
    }
}
