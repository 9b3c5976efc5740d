#pragma once

#include <cstdint>

// The client's option bits of an encoder. Bits 0 to 2 belong to the codec, which has the first two
// the other way round; bit 3 marks the packets with speech and belongs to the encoder.
constexpr uint32_t kCodecOptions = 0x7;
constexpr uint32_t kActivityOption = 0x8;

constexpr uint32_t SwapCodecOptions(uint32_t options) {
    return (options & 0x4) | ((options & 0x1) << 1) | ((options & 0x2) >> 1);
}
