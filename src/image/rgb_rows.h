#pragma once

#include <cstdint>

// Rows of packed RGB formats to and from bytes B, G, R. Short colours get zeros as their low bits;
// the fourth byte of RGB32 becomes 255.
struct tRgbRows {
    uint32_t pixelBytes;
    void (*unpack)(const uint8_t* in, uint8_t* bgr, uint32_t pixels);
    void (*pack)(const uint8_t* bgr, uint8_t* out, uint32_t pixels);
};

const tRgbRows* FindRgbRows(uint32_t format);  // null for other formats
