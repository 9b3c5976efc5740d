/*
 * Estimates mode and cost for a picture's macroblocks. Each slice group walks its own macroblocks
 * in index order and sums cost and skips in its own context; the sums are merged into ctx.rc only
 * after the walk.
 */
#include "vcodec/h264/search/motion_estimation.h"

#include "vcodec/h264/coder/mb_load.h"
#include "vcodec/h264/search/inter_decision.h"

namespace {

void Analyse(h264e_context& ctx, const h264e_frame& frame, h264e_mb_context& mb) {
    h264e_mb_load(ctx, frame, mb);
    h264e_mb_analysis& analysis = ctx.mb_analysis[size_t(mb.index)];
    const h264e_decision decision =
        ctx.slice.is_idr ? h264e_decision{h264e_intra_est(mb), h264e_mb_mode::Intra16x16Dc}
                         : h264e_mb_inter_decision(ctx, mb);
    analysis.cost = decision.cost;
    analysis.mode = decision.mode;
    if (analysis.mode == h264e_mb_mode::Skip) ++mb.rc.skip_count;
    if (ctx.params.mb_qp_offset_cb) {
        analysis.qp_offset = ctx.mb_qp_offsets[size_t(mb.index)];
        // An offset of 3 triples the cost, zero or less leaves it alone. The sum below takes the
        // scaled value.
        if (analysis.qp_offset > 0) analysis.cost *= uint32_t(analysis.qp_offset);
    }
    mb.rc.cost_sum += analysis.cost;
    // Later neighbours read this field for their prediction, so the intra marker must replace
    // whatever vector stood there.
    if (!IsInter(analysis.mode)) ctx.mv_field.Fill(mb.x, mb.y, 16, 16, kIntraMv);
}

}  // namespace

void h264e_motion_estimation(h264e_context& ctx, const h264e_frame& frame) {
    ctx.rc.cost_sum = 0;
    ForEachSliceGroup(ctx, [&](h264e_mb_context& mb) {
        h264e_rc_mb_reset(ctx.rc, mb.rc);
        for (int index = 0; index < ctx.mb_count; ++index) {
            if (ctx.slice_group_map[size_t(index)] != mb.group) continue;
            h264e_mb_locate(ctx, mb, index);
            Analyse(ctx, frame, mb);
        }
    });
    for (int group = 0; group < ctx.pps.num_slice_groups; ++group) {
        h264e_rc_merge(ctx.rc, ctx.mbctx[size_t(group)].rc);
    }
}
