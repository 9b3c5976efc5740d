#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "vcodec/h264/coder/deblock.h"
#include "vcodec/h264/coder/macroblock.h"
#include "vcodec/h264/coder/mb_context.h"
#include "vcodec/h264/coder/mbfunc_table.h"
#include "vcodec/h264/coder/picture.h"
#include "vcodec/h264/coder/ratecontrol.h"
#include "vcodec/h264/params.h"
#include "vcodec/h264/search/picture_shift.h"
#include "vcodec/h264/syntax/nal.h"
#include "vcodec/h264/syntax/parameter_sets.h"
#include "vcodec/h264/syntax/slice_header.h"
#include "vcodec/parallel_loop.h"

// The most that a macroblock can take, with every coefficient escaped.
constexpr size_t kMaxMacroblockBytes = 1536;
constexpr size_t kSliceHeaderBytes = 64;

struct h264e_ref_slot {
    h264e_picture picture;
    bool valid = false;
    int qp = 0;
};

// One open encoder. All its memory is taken when it is created. One thread uses it; coding a
// picture of several slice groups spreads them over the threads of `loop`.
struct h264e_context {
    h264e_params params;
    int mb_width = 0, mb_height = 0, mb_count = 0;
    const h264e_mbfunc_table* mbfunc = nullptr;
    std::unique_ptr<tParallelLoop> loop;  // only with several slice groups
    int threads = 0;                      // for it; 0 = as many as there are processors

    h264e_sps sps;
    h264e_pps pps;
    std::vector<uint16_t> slice_group_map;

    // The picture being coded.
    h264e_slice slice;
    h264e_picture recon;
    const h264e_picture* ref_pic = nullptr;
    h264e_picture_shift shift;  // from there
    // With so many in a slice group, what has hardly changed waits for the next picture.
    uint32_t refinement_bits = UINT32_MAX;
    std::vector<h264e_nal> nals;
    bool motion_detected = false;

    // Slot 0 holds the short-term reference, slot s the long-term one with index s - 1.
    std::vector<h264e_ref_slot> ref_slots;
    int ref_request = -1;       // the slot this picture predicts from, -1 = none
    int ref_request_last = -1;  // the slot the last picture went to
    // frame_num of the short-term references that a decoder holds, the oldest first.
    std::vector<uint32_t> short_term;

    int pictures_since_idr = 0;
    int pictures_since_stored = 0;
    uint32_t frame_num = 0;
    uint32_t idr_pic_id = 0;
    bool needs_idr = true;  // the first picture, and after changed parameter sets

    h264e_ratecontrol rc;
    std::vector<h264e_mb_context> mbctx;  // one for each possible slice group

    // One for each macroblock.
    h264e_mv_field mv_field;
    std::vector<h264e_mb_analysis> mb_analysis;
    std::vector<uint8_t> mb_qp;
    std::vector<h264e_mb_mode> mb_kind;
    std::vector<std::array<uint8_t, 16>> mb_coef_counts;  // levels of each 4x4 luma block
    std::vector<h264e_edge_strengths> mb_bs;
    std::vector<int32_t> mb_qp_offsets;

    std::vector<uint8_t> padded;  // the input, when it isn't made of whole macroblocks
    std::vector<uint8_t> output;  // the writers' regions

    bool IsTwoPass() const { return params.rc_mode != h264e_rc_mode::Picture; }
};

// For each slice group; several run at once.
template <class Function>
void ForEachSliceGroup(h264e_context& ctx, Function&& function) {
    const auto run = [&](int group) { function(ctx.mbctx[size_t(group)]); };
    if (ctx.pps.num_slice_groups > 1 && ctx.loop) {
        ctx.loop->Run(ctx.pps.num_slice_groups, run);
    } else {
        for (int group = 0; group < ctx.pps.num_slice_groups; ++group) run(group);
    }
}

// Null when the parameters are invalid or no level fits them.
std::unique_ptr<h264e_context> h264e_create(const h264e_params& params, uint64_t cpu_features,
                                            int threads = 0);
// False, and nothing changes, when they are invalid. The picture size stays.
bool h264e_reconfigure(const h264e_params& params, h264e_context& ctx);

// Adds what a writer holds from `start` on to the picture's NAL units. It must end on a byte.
void h264e_append_nal(h264e_context& ctx, h264e_bitstream& bs, uint32_t start, uint8_t ref_idc,
                      h264e_nal_type type);
