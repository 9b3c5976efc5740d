#pragma once

#include <cstdint>

#include "vcodec/h264/context.h"
#include "vcodec/h264/search/mv_prediction.h"

// What the analysis of one macroblock has come to. Positions are absolute, in quarter samples: the
// macroblock's place plus a vector. Those of partitions don't contain the partition's offset.
struct h264e_inter_analysis {
    h264e_inter_analysis(h264e_context& context, h264e_mb_context& macroblock);

    h264e_context& ctx;
    h264e_mb_context& mb;
    const h264e_mv place;      // of the macroblock, as a position
    const h264e_mv predicted;  // for the whole macroblock
    const int lambda;
    const int vector_limit;

    h264e_mb_mode mode = h264e_mb_mode::Skip;
    h264e_mv positions[4];
    uint16_t part_sad[4] = {};
    uint16_t cost = 0;

    int Rate(h264e_mv difference) const { return lambda * h264e_mv_bits(difference); }
    // The predicted position of a block of this macroblock.
    h264e_mv Predict(int x, int y, int width, int height) const;
    void Fill(int x, int y, int width, int height, h264e_mv position);

    // Window p at a position, for the partition at (x, y).
    h264e_refwin& Load(int p, h264e_mv position, int x = 0, int y = 0);
    // Of the whole macroblock with window 0 at a position.
    int Sad16x16(uint16_t* quarters, h264e_mv position);
    const uint8_t* Source(int x, int y) const { return mb.src_luma + 16 * y + x; }

    // A difference that the quantiser leaves nothing of, at the picture's QP.
    int DcStep() const;
};

constexpr h264e_mv RoundToSample(h264e_mv position) {
    return {(position.x + 2) & ~3, (position.y + 2) & ~3};
}

// Tries whether two or four partitions, searched from the 16x16 position, do much better than that.
// If so, the analysis has their mode and positions.
void h264e_mb_split_search(h264e_inter_analysis& a);
