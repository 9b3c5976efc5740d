#pragma once

#include <cstdint>
#include <vector>

#include "vcodec/h264/coder/macroblock.h"
#include "vcodec/h264/coder/quantiser.h"
#include "vcodec/h264/coder/ratecontrol.h"
#include "vcodec/h264/search/refwin.h"
#include "vcodec/h264/syntax/bitstream.h"

// What the codes of a macroblock depend on beside it or above it.
struct h264e_cavlc_edge {
    // For each 4x4 block its number of levels + 1; 0 = no such neighbour.
    uint8_t luma[4];
    uint8_t chroma[2][2];
    int8_t intra4x4_modes[4];  // -1 = no such neighbour

    static constexpr h264e_cavlc_edge Missing() { return {{}, {}, {-1, -1, -1, -1}}; }
    // A macroblock without levels and without Intra 4x4 modes.
    static constexpr h264e_cavlc_edge Plain() {
        return {{1, 1, 1, 1}, {{1, 1}, {1, 1}}, {2, 2, 2, 2}};
    }
};

struct h264e_cavlc_neighbours {
    h264e_cavlc_edge left;
    std::vector<h264e_cavlc_edge> top;  // one for each macroblock column
};

// The coder of one slice group. One thread works on it at a time.
struct alignas(64) h264e_mb_context {
    // The slice.
    int group = 0;
    h264e_bitstream bs;
    h264e_cavlc_neighbours cavlc;
    h264e_rc_share rc;
    uint32_t skip_run = 0;
    uint32_t slice_start = 0;  // its first byte in the writer
    bool slice_open = false;

    // The macroblock: its place in luma samples and in raster order, and what it lacks.
    int x = 0, y = 0, index = 0;
    uint8_t missing = 0;  // h264e_missing
    int qp = 0, qp_delta = 0;
    const h264e_quant_record* qp_rec_luma = nullptr;
    const h264e_quant_record* qp_rec_chroma = nullptr;

    alignas(16) uint8_t src_luma[16 * 16];
    alignas(16) uint8_t src_chroma[2][8 * 8];
    const uint8_t* source = nullptr;  // the macroblock in the input picture
    int source_pitch = 0;

    // The decision.
    h264e_mv mvd[4];               // of each partition
    uint8_t chroma_pred_mode = 0;  // numbered as the Intra 16x16 modes
    uint8_t intra4x4_modes[16];
    alignas(16) uint8_t pred_luma[2][16 * 16];  // Intra 16x16: the best so far, and the next one
    int best_pred = 0;

    // The residual. Levels are kept negated, in zig-zag order; behind a block's scan end, and
    // where that is 0, they are left from earlier macroblocks.
    alignas(16) int16_t coef[16 * 16];
    alignas(16) int16_t dequantised[16 * 16];
    alignas(16) int16_t luma_dc_levels[16];
    alignas(16) int16_t luma_levels[16][16];
    int16_t chroma_dc_levels[2][4];
    alignas(16) int16_t chroma_ac_levels[2][4][16];
    uint8_t luma_dc_end = 0;
    uint8_t luma_nz[16];  // scan ends
    uint8_t chroma_ac_nz[2][4];
    bool chroma_dc_coded[2];
    uint8_t cbp_luma = 0;    // a bit for each 8x8 block
    uint8_t cbp_chroma = 0;  // 1 = DC only, 2 = all

    h264e_refwin refwin[4];  // one for each partition
};
