/*
 * Works out how strongly each edge segment is to be filtered and leaves it in the context, where
 * h264e_deblock_plane reads it. Intra macroblocks give 4 on outer and 3 on inner edges; otherwise
 * coefficients on either side give 2 and differing vectors 1. Modes, vectors and coefficient
 * counts of the whole picture must be final first.
 */
#include <cstdlib>
#include <cstring>

#include "vcodec/h264/coder/deblock.h"
#include "vcodec/h264/context.h"

namespace {

// Vectors are in quarter samples, so 4 is one whole sample: a difference of (3, -3) gives 0, one
// of (4, 0) gives 1.
uint8_t Differ(const h264e_mv& a, const h264e_mv& b) {
    return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= 4 ? 1 : 0;
}

// The edge between a macroblock and its left or upper neighbour. `step` leads from the macroblock's
// vectors to the neighbour's, `along` to the next ones on the edge.
void OuterEdge(uint8_t* bs, const h264e_mv* mvs, ptrdiff_t step, ptrdiff_t along,
               const uint8_t* counts, int stride, const uint8_t* other_counts) {
    // The field has one vector for each 8x8 block, which spans two segments.
    bs[0] = bs[1] = Differ(mvs[0], mvs[-step]);
    bs[2] = bs[3] = Differ(mvs[along], mvs[along - step]);
    for (int s = 0; s < 4; ++s) {
        if (counts[s * stride] | other_counts[s * stride]) bs[s] = 2;
    }
}

void Strengths(const h264e_context& ctx, int index, h264e_edge_strengths& bs) {
    const int column = index % ctx.mb_width, row = index / ctx.mb_width;
    const h264e_mb_mode kind = ctx.mb_kind[size_t(index)];
    const uint8_t* counts = ctx.mb_coef_counts[size_t(index)].data();
    const h264e_mv* mvs = ctx.mv_field.At(16 * column, 16 * row);
    const ptrdiff_t pitch = ctx.mv_field.Pitch();
    const auto is_intra = [&](int other) { return !IsInter(ctx.mb_kind[size_t(other)]); };

    std::memset(&bs, 0, sizeof bs);
    if (column > 0) {
        if (!IsInter(kind) || is_intra(index - 1)) {
            std::memset(bs.vertical[0], 4, 4);
        } else {
            OuterEdge(bs.vertical[0], mvs, 1, pitch, counts, 4,
                      ctx.mb_coef_counts[size_t(index - 1)].data() + 3);
        }
    }
    if (row > 0) {
        if (!IsInter(kind) || is_intra(index - ctx.mb_width)) {
            std::memset(bs.horizontal[0], 4, 4);
        } else {
            OuterEdge(bs.horizontal[0], mvs, pitch, 1, counts, 1,
                      ctx.mb_coef_counts[size_t(index - ctx.mb_width)].data() + 12);
        }
    }
    // A skipped macroblock has one vector and no coefficients, so its inner edges stay 0.
    if (kind == h264e_mb_mode::Skip) return;
    if (!IsInter(kind)) {
        // The 12 bytes run through rows 1 to 3.
        std::memset(bs.vertical[1], 3, 12);
        std::memset(bs.horizontal[1], 3, 12);
        return;
    }

    // Only the middle edge lies between two vectors. The loop comes afterwards so that a 2
    // replaces a 1.
    bs.vertical[2][0] = bs.vertical[2][1] = Differ(mvs[0], mvs[1]);
    bs.vertical[2][2] = bs.vertical[2][3] = Differ(mvs[pitch], mvs[pitch + 1]);
    bs.horizontal[2][0] = bs.horizontal[2][1] = Differ(mvs[0], mvs[pitch]);
    bs.horizontal[2][2] = bs.horizontal[2][3] = Differ(mvs[1], mvs[pitch + 1]);
    for (int e = 1; e < 4; ++e) {
        for (int s = 0; s < 4; ++s) {
            if (counts[4 * s + e - 1] | counts[4 * s + e]) bs.vertical[e][s] = 2;
            if (counts[4 * (e - 1) + s] | counts[4 * e + s]) bs.horizontal[e][s] = 2;
        }
    }
}

}  // namespace

void h264e_deblock_strengths(h264e_context& ctx) {
    for (int index = 0; index < ctx.mb_count; ++index) {
        Strengths(ctx, index, ctx.mb_bs[size_t(index)]);
    }
}
