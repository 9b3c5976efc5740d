#pragma once

#include <cstdint>

// Integers as they stand in packets.

inline uint16_t ReadBig16(const uint8_t* p) {
    return static_cast<uint16_t>(p[0] << 8 | p[1]);
}
inline uint32_t ReadBig32(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}
inline void WriteBig16(uint8_t* p, uint32_t value) {
    p[0] = static_cast<uint8_t>(value >> 8);
    p[1] = static_cast<uint8_t>(value);
}
inline void WriteBig32(uint8_t* p, uint32_t value) {
    WriteBig16(p, value >> 16);
    WriteBig16(p + 2, value);
}
