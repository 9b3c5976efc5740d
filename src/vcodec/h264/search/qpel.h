#pragma once

#include <cstdint>

// Luma prediction at a quarter-sample position, exactly as a decoder forms it. Where the fraction
// isn't zero it reads two samples before the block and three behind it. Width and height are 8
// or 16.
using h264_qpel_function = void (*)(uint8_t* out, int out_pitch, const uint8_t* source, int pitch,
                                    int width, int height);

// By 4 x vertical + horizontal fraction; the first one copies.
extern const h264_qpel_function h264_qpel_table[16];
