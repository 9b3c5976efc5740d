/*
 * Builds an encoder's context and adapts it to new parameters. Both ways go through TakeParams,
 * which derives the parameter sets, and then Allocate, which sizes what depends on them. Buffers
 * that depend only on the picture size are made once, at creation, which is why that size can't
 * change later.
 */
#include "vcodec/h264/context.h"

#include <algorithm>

namespace {

// Everything whose size depends on the parameters that may change.
void Allocate(h264e_context& ctx) {
    const h264e_params& p = ctx.params;
    // Slots that remain keep their pictures; only those without one get memory.
    ctx.ref_slots.resize(size_t(p.reference_frames));
    for (h264e_ref_slot& slot : ctx.ref_slots) {
        if (!slot.picture.Luma().data) slot.picture = h264e_picture(ctx.mb_width, ctx.mb_height);
    }
    if (p.slice_groups > 1 && !ctx.loop) ctx.loop = std::make_unique<tParallelLoop>(ctx.threads);

    const auto macroblocks = size_t(ctx.mb_count);
    // With a byte limit each macroblock may end up in a slice of its own, otherwise there is at
    // most one slice for each group.
    const size_t slices = p.max_slice_bytes > 0 ? macroblocks : kMaxSliceGroups;
    ctx.nals.reserve(slices + 4);
    // Parameter sets hold a bit for each macroblock at most; filler data makes up for a second.
    const size_t filler = p.underflow_fill ? size_t(std::max(p.bitrate_kbps, 0)) * 125 + 64 : 0;
    // The filler counts bytes, 125 for each kilobit: 2000 kbit/s add 250000 and 64 spare. Resizing
    // can move the buffer, so pointers into it from an earlier picture don't survive this.
    ctx.output.resize(macroblocks * kMaxMacroblockBytes + slices * kSliceHeaderBytes +
                      macroblocks / 8 + 1024 + filler);
}

bool HaveSameSlices(const h264e_pps& a, const h264e_pps& b) {
    // With a single group the map type and run lengths are ignored, so a change in them alone
    // forces no key picture.
    return a.num_slice_groups == b.num_slice_groups &&
           (a.num_slice_groups == 1 ||
            (a.slice_group_map_type == b.slice_group_map_type && a.run_length == b.run_length));
}

void TakeParams(h264e_context& ctx, const h264e_params& params) {
    ctx.params = params;
    ctx.params.idr_interval = std::max(params.idr_interval, 0);
    ctx.params.max_slice_bytes = std::max(params.max_slice_bytes, 0);
    // A byte limit overrides the requested rate control, and so also turns IsTwoPass off.
    if (ctx.params.max_slice_bytes > 0) ctx.params.rc_mode = h264e_rc_mode::Picture;
    ctx.sps = h264e_init_sps(ctx.params);
    ctx.pps = h264e_init_pps(ctx.params, ctx.sps, ctx.slice_group_map);
    // Hardware decodes Baseline only when it is the constrained one.
    ctx.sps.constraint_set1_flag = params.slice_groups == 1 || ctx.pps.are_slices;
}

}  // namespace

std::unique_ptr<h264e_context> h264e_create(const h264e_params& params, uint64_t cpu_features,
                                            int threads) {
    // This sequence set is only a trial, to learn whether a level fits before anything is
    // allocated.
    if (!params.IsValid() || h264e_init_sps(params).level_idc < 0) return nullptr;

    auto ctx = std::make_unique<h264e_context>();
    ctx->threads = threads;
    // Rounded up to whole macroblocks: a height of 1080 gives 68 rows, or 1088 lines.
    ctx->mb_width = (params.width + 15) / 16;
    ctx->mb_height = (params.height + 15) / 16;
    ctx->mb_count = ctx->mb_width * ctx->mb_height;
    ctx->mbfunc = &h264e_select_mbfunc_table(cpu_features);

    const auto count = size_t(ctx->mb_count);
    // The map needs its size before TakeParams hands it to h264e_init_pps.
    ctx->slice_group_map.resize(count);
    TakeParams(*ctx, params);

    ctx->recon = h264e_picture(ctx->mb_width, ctx->mb_height);
    ctx->mv_field = h264e_mv_field(ctx->mb_width, ctx->mb_height);
    ctx->mb_analysis.resize(count);
    ctx->mb_qp.resize(count);
    ctx->mb_kind.resize(count);
    ctx->mb_coef_counts.resize(count);
    ctx->mb_bs.resize(count);
    ctx->mb_qp_offsets.resize(count);
    ctx->short_term.reserve(kMaxReferenceFrames + 1);
    // A macroblock has 256 luma and twice 64 chroma bytes, 384 together.
    if (params.width % 16 != 0 || params.height % 16 != 0) ctx->padded.resize(384 * count);

    // All possible groups get their context now, so a later change in their number needs nothing
    // here.
    ctx->mbctx = std::vector<h264e_mb_context>(kMaxSliceGroups);
    for (int group = 0; group < kMaxSliceGroups; ++group) {
        ctx->mbctx[size_t(group)].group = group;
        ctx->mbctx[size_t(group)].cavlc.top.resize(size_t(ctx->mb_width));
    }
    Allocate(*ctx);
    h264e_ratecontrol_init(ctx->params, ctx->rc, ctx->mb_count);
    return ctx;
}

bool h264e_reconfigure(const h264e_params& params, h264e_context& ctx) {
    h264e_params wanted = params;
    wanted.width = ctx.params.width;
    wanted.height = ctx.params.height;
    if (!wanted.IsValid()) return false;

    // Kept for the comparison below, since TakeParams overwrites both sets.
    const h264e_pps old_pps = ctx.pps;
    const uint32_t old_references = ctx.sps.num_ref_frames;
    TakeParams(ctx, wanted);
    // A decoder learns of these only with a key picture.
    if (!HaveSameSlices(old_pps, ctx.pps) || ctx.sps.num_ref_frames != old_references) {
        ctx.needs_idr = true;
    }
    Allocate(ctx);
    h264e_ratecontrol_update(ctx.params, ctx.rc, ctx.mb_count);
    return true;
}

void h264e_append_nal(h264e_context& ctx, h264e_bitstream& bs, uint32_t start, uint8_t ref_idc,
                      h264e_nal_type type) {
    // Flushed first, so that the byte position below counts everything written.
    bs.Flush();
    ctx.nals.push_back({ref_idc, type, {bs.Data() + start, bs.BytePosition() - start}});
}
