#pragma once

#include <cstdint>

#include "vcodec/h264/coder/mb_context.h"

// Appends a macroblock to its slice and returns the bits it took; a skipped one only counts.
// `counts`, if given, receives the number of levels of each 4x4 luma block.
uint32_t h264e_cavlc_write_mb(h264e_mb_context& mb, h264e_mb_mode mode, bool is_idr,
                              uint8_t* counts);

// Appends one residual block: the levels before `end`, negated, of which there may be `capacity`.
// `left` and `top` are the neighbours' numbers of levels + 1. Returns its own. 16 levels must be
// readable.
uint8_t h264e_cavlc_write_block(h264e_bitstream& bs, const int16_t* levels, int end, int capacity,
                                int left, int top);
