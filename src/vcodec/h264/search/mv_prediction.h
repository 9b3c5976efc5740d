#pragma once

#include <bit>
#include <cstdint>
#include <cstdlib>

#include "vcodec/h264/coder/macroblock.h"

// Positions are in luma samples, `missing` is a set of h264e_missing.

// What a decoder predicts for the vector of a partition.
h264e_mv h264e_predict_mv(const h264e_mv_field& field, int x, int y, int width, int height,
                          uint8_t missing);
// The vector of a skipped macroblock, from what is predicted for the whole of it.
h264e_mv h264e_pskip_mv(const h264e_mv_field& field, int x, int y, uint8_t missing,
                        h264e_mv predicted);

// The vector of the block at an offset from a macroblock, or (0, 0).
h264e_mv h264e_neighbour_mv(const h264e_mv_field& field, int x, int y, uint8_t missing, int dx,
                            int dy);

// Length of a signed Exp-Golomb code.
inline int h264e_se_bits(int32_t value) {
    return 2 * std::bit_width(uint32_t(std::abs(value))) + 1;
}
inline int h264e_mv_bits(h264e_mv difference) {
    return h264e_se_bits(difference.x) + h264e_se_bits(difference.y);
}

inline bool h264e_mv_differs(int limit, h264e_mv a, h264e_mv b) {
    return std::abs(a.x - b.x) > limit || std::abs(a.y - b.y) > limit;
}

// Pulls a vector back to within `limit` of the centre; sets `moved` if it had to.
inline h264e_mv h264e_clamp_mv(int limit, bool& moved, h264e_mv mv, h264e_mv centre) {
    const h264e_mv clamped{std::clamp(mv.x, centre.x - limit, centre.x + limit),
                           std::clamp(mv.y, centre.y - limit, centre.y + limit)};
    if (clamped != mv) moved = true;
    return clamped;
}
