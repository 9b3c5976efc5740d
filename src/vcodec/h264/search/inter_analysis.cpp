/*
 * Holds the helpers that the macroblock analysis shares: they turn vectors into absolute positions
 * and back, load reference windows and measure differences there.
 */
#include "vcodec/h264/search/inter_analysis.h"

namespace {

// The vertical range of vectors that the level allows, less what a refinement may add.
int VectorLimit(int level_idc) {
    const int range = level_idc < 12 ? 255 : level_idc < 21 ? 511 : level_idc < 31 ? 1023 : 2047;
    // At level_idc 30 this gives 1023 - 4 = 1019.
    return range - 4;
}

}  // namespace

// The order of the members matters: Predict already runs in this list and needs ctx, mb and place.
h264e_inter_analysis::h264e_inter_analysis(h264e_context& context, h264e_mb_context& macroblock)
    : ctx(context),
      mb(macroblock),
      place{4 * mb.x, 4 * mb.y},
      predicted(Predict(0, 0, 16, 16)),
      lambda(kLambda[ctx.rc.qp]),
      vector_limit(VectorLimit(ctx.sps.level_idc)) {}

h264e_mv h264e_inter_analysis::Predict(int x, int y, int width, int height) const {
    return place + h264e_predict_mv(ctx.mv_field, mb.x + x, mb.y + y, width, height, mb.missing);
}

void h264e_inter_analysis::Fill(int x, int y, int width, int height, h264e_mv position) {
    // The field holds vectors, not positions, hence the subtraction.
    ctx.mv_field.Fill(mb.x + x, mb.y + y, width, height, position - place);
}

h264e_refwin& h264e_inter_analysis::Load(int p, h264e_mv position, int x, int y) {
    h264e_refwin& window = mb.refwin[p];
    window.plane = &ctx.ref_pic->Luma();
    h264e_refwin_load(window, position.x + 4 * x, position.y + 4 * y);
    return window;
}

int h264e_inter_analysis::Sad16x16(uint16_t* quarters, h264e_mv position) {
    const h264e_refwin& window = Load(0, position);
    return int(ctx.mbfunc->sad16x16(quarters, mb.src_luma, window.origin, window.plane->pitch));
}

int h264e_inter_analysis::DcStep() const {
    // Doubles with every 6 steps of QP: QP 28 takes entry 4, shifted by 4.
    return kDcScale[ctx.rc.qp % 6] << (ctx.rc.qp / 6);
}
