/*
 * Binds the search, deblocking and residual kernels into two constant tables and picks one by the
 * processor's feature bits.
 */
#include "vcodec/h264/coder/mbfunc_table.h"

#include "vcodec/h264/coder/deblock.h"
#include "vcodec/h264/coder/transform.h"
#include "vcodec/h264/search/fullpel_refine.h"
#include "vcodec/h264/search/sad.h"
#include "vcodec/h264/search/subpel_refine.h"

namespace {

// Entries follow the order of the struct's fields. The two deblocking filters share a type, so
// swapping them would still compile.
constexpr h264e_mbfunc_table kPlain = {
    h264e_sad16x16_plain,          h264e_fullpel_refine_plain,  h264e_subpel_refine16x16_plain,
    h264e_fullpel_refine_mv_plain, h264e_subpel_refine_part,    h264e_deblock_luma_plain,
    h264e_deblock_chroma_plain,    h264e_residual_dct4x4_plain,
};

// Every 64-bit processor has SSE2, so the older extensions need no form of their own.
constexpr h264e_mbfunc_table kSse2 = {
    h264e_sad16x16_sse2,          h264e_fullpel_refine_sse2,  h264e_subpel_refine16x16_sse2,
    h264e_fullpel_refine_mv_sse2, h264e_subpel_refine_part,   h264e_deblock_luma_sse2,
    h264e_deblock_chroma_sse2,    h264e_residual_dct4x4_sse2,
};

}  // namespace

const h264e_mbfunc_table& h264e_select_mbfunc_table(uint64_t cpu_features) {
    // Either bit is enough: 2 or 8 selects SSE2, 4 alone doesn't.
    return cpu_features & (kCpuSse2 | kCpuMmxExt) ? kSse2 : kPlain;
}
