#pragma once

#include <array>
#include <cstdint>

// Sums of absolute differences. The current block has a pitch of 16.

// Of the 16x16 block; also of its quarters: top left, top right, bottom left, bottom right.
uint32_t h264e_sad16x16_plain(uint16_t* quarters, const uint8_t* current, const uint8_t* window,
                              int pitch);
uint32_t h264e_sad16x16_sse2(uint16_t* quarters, const uint8_t* current, const uint8_t* window,
                             int pitch);

// Of a block against the window moved by one sample: left, up, right and down.
using h264e_cross_sad = std::array<uint32_t, 4>;
h264e_cross_sad h264e_cross_sad16x16_plain(const uint8_t* current, const uint8_t* window,
                                           int pitch);
h264e_cross_sad h264e_cross_sad16x16_sse2(const uint8_t* current, const uint8_t* window, int pitch);
h264e_cross_sad h264e_cross_sad8x8_plain(const uint8_t* current, const uint8_t* window, int pitch);
h264e_cross_sad h264e_cross_sad8x8_sse2(const uint8_t* current, const uint8_t* window, int pitch);
