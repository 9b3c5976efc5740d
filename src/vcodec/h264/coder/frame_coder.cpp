/*
 * Codes a picture's macroblocks into slices, one slice group at a time, and gathers what
 * deblocking needs. For each macroblock, tGroupCoder settles mode and QP, codes the residual over
 * the prediction, writes the syntax and records mode, QP and coefficient counts in the context. A
 * pass other than Coding stores the chosen modes in the analysis, and the Coding pass starts from
 * them. The previous macroblock's QP links the steps, since the stream carries only differences.
 * h264e_encode_frame then closes the open slices and derives edge strengths.
 */
#include "vcodec/h264/coder/frame_coder.h"

#include <algorithm>

#include "vcodec/h264/coder/chroma_prediction.h"
#include "vcodec/h264/coder/intra_decision.h"
#include "vcodec/h264/coder/mb_load.h"
#include "vcodec/h264/coder/residual.h"
#include "vcodec/h264/search/inter_decision.h"
#include "vcodec/h264/search/mv_prediction.h"
#include "vcodec/h264/syntax/cavlc.h"

namespace {

// Stands in the slice group map for macroblocks of closed slices, and must differ from each real
// group number.
constexpr uint16_t kFinishedSlice = 0xFFFF;

void h264e_slice_finish(h264e_context& ctx, h264e_mb_context& mb) {
    // A group without macroblocks never opened a slice and must not append a NAL unit.
    if (!mb.slice_open) return;
    h264e_write_slice_trailing_bits(mb.bs, mb.skip_run, ctx.slice.is_idr);
    h264e_append_nal(ctx, mb.bs, mb.slice_start, ctx.slice.nal_ref_idc,
                     ctx.slice.is_idr ? h264e_nal_type::IdrSlice : h264e_nal_type::Slice);
    mb.slice_open = false;
}

// Codes the macroblocks of one slice group.
class tGroupCoder {
public:
    tGroupCoder(h264e_context& ctx, const h264e_frame& frame, h264e_pass pass, h264e_mb_context& mb)
        : ctx_(ctx), frame_(frame), pass_(pass), mb_(mb), is_idr_(ctx.slice.is_idr) {}

    void Run();

private:
    int FirstMacroblock() const;
    void OpenSlice(int first);
    bool CodeSlice(int first);
    uint32_t CodeMacroblock();

    h264e_mb_mode Decide(h264e_mb_mode stored);
    h264e_mb_mode FinalDecision(h264e_mb_mode stored);
    void SetQp(int qp);
    void KeepQp();
    void ChangeQp(const h264e_mb_analysis& analysis);
    void CodeResidual(h264e_mb_mode mode);
    void CodeLuma(h264e_mb_mode mode);
    void PredictChroma(h264e_mb_mode mode);
    void SetCodedBlockPatterns();
    bool IsSkipVector(h264e_mb_mode mode) const;

    const h264e_plane& Recon(int plane) const { return ctx_.recon.Plane(plane); }
    uint8_t* ReconAt(int plane) const {
        return plane == 0 ? Recon(0).At(mb_.x, mb_.y) : Recon(plane).At(mb_.x / 2, mb_.y / 2);
    }

    h264e_context& ctx_;
    const h264e_frame& frame_;
    const h264e_pass pass_;
    h264e_mb_context& mb_;
    const bool is_idr_;
    // The QP that the next delta counts from: the slice header's at first, then that of the
    // macroblock before.
    int previous_qp_ = 0;
};

void tGroupCoder::Run() {
    h264e_rc_mb_reset(ctx_.rc, mb_.rc);
    mb_.slice_open = false;
    SetQp(ctx_.rc.qp);
    // The group's last slice stays open; h264e_encode_frame finishes it, so those slices are
    // appended in group order.
    for (int first = FirstMacroblock(); first >= 0; first = FirstMacroblock()) {
        OpenSlice(first);
        if (CodeSlice(first)) return;
    }
}

int tGroupCoder::FirstMacroblock() const {
    const auto& map = ctx_.slice_group_map;
    const auto found = std::find(map.begin(), map.end(), uint16_t(mb_.group));
    return found == map.end() ? -1 : int(found - map.begin());
}

void tGroupCoder::OpenSlice(int first) {
    // The header carries this same QP, so the first delta starts from what the decoder has.
    previous_qp_ = mb_.qp;
    mb_.slice_open = true;
    mb_.slice_start = mb_.bs.BytePosition();
    mb_.skip_run = 0;
    h264e_write_slice_header(mb_.bs, ctx_.slice, uint32_t(first), mb_.qp);
    // Coefficient contexts must not reach across slices, so all neighbours start out missing.
    mb_.cavlc.left = h264e_cavlc_edge::Missing();
    std::fill(mb_.cavlc.top.begin(), mb_.cavlc.top.end(), h264e_cavlc_edge::Missing());
}

// True when it reached the end of the picture, false when the slice is full.
bool tGroupCoder::CodeSlice(int first) {
    // Slices are split only with a single group, because closing one overwrites the map from its
    // start, whichever group the entries belong to.
    const bool has_limit = ctx_.params.max_slice_bytes > 0 && ctx_.pps.num_slice_groups == 1;
    const uint32_t limit = has_limit ? 8u * uint32_t(ctx_.params.max_slice_bytes) : UINT32_MAX;
    uint32_t bits = 0;
    for (int index = first; index < ctx_.mb_count; ++index) {
        if (ctx_.slice_group_map[size_t(index)] != mb_.group) {
            // A macroblock of another group must not serve as left or upper context for this
            // one's.
            mb_.cavlc.left = h264e_cavlc_edge::Missing();
            mb_.cavlc.top[size_t(index % ctx_.mb_width)] = h264e_cavlc_edge::Missing();
            continue;
        }
        h264e_mb_locate(ctx_, mb_, index);
        bits += CodeMacroblock();
        // The macroblock that crosses the limit stays in this slice. After the last one no split
        // is made, as nothing would be left for a new slice.
        if (bits > limit && index + 1 < ctx_.mb_count) {
            // The next slice finds its neighbours in this one missing.
            std::fill_n(ctx_.slice_group_map.begin(), index + 1, kFinishedSlice);
            h264e_slice_finish(ctx_, mb_);
            return false;
        }
    }
    return true;
}

// Returns the bits that it took.
uint32_t tGroupCoder::CodeMacroblock() {
    // The order matters: the mode decides whether there is a residual, the residual whether the QP
    // can change or the mode become Skip, and only then can the syntax be written.
    h264e_mb_analysis& analysis = ctx_.mb_analysis[size_t(mb_.index)];
    const bool coding_pass = pass_ == h264e_pass::Coding;
    h264e_mb_mode mode = analysis.mode;
    // The search has already put a skipped macroblock into the reconstruction.
    if (is_idr_ || !coding_pass || mode != h264e_mb_mode::Skip) mode = Decide(mode);
    if (mode == h264e_mb_mode::Skip) {
        KeepQp();
    } else {
        if (coding_pass) ChangeQp(analysis);
        CodeResidual(mode);
        // Intra 16x16 is left out because its syntax has a QP delta even without coefficients.
        if (mb_.cbp_luma == 0 && mb_.cbp_chroma == 0 && !IsIntra16x16(mode)) {
            // Nothing carries a change of QP.
            KeepQp();
            mb_.rc.running_qp = previous_qp_;
            // With no residual and the vector a decoder would infer, Skip says the same in fewer
            // bits.
            if (IsSkipVector(mode)) {
                mode = h264e_mb_mode::Skip;
                h264e_rc_mb_skipped(ctx_.rc, mb_.rc, analysis.cost);
            }
        }
    }

    const auto index = size_t(mb_.index);
    uint8_t* counts = ctx_.params.deblocking ? ctx_.mb_coef_counts[index].data() : nullptr;
    const uint32_t bits = h264e_cavlc_write_mb(mb_, mode, is_idr_, counts);
    if (coding_pass) {
        previous_qp_ = mb_.qp;
        if (mode != h264e_mb_mode::Skip) h264e_rc_mb_coded(ctx_.rc, mb_.rc, bits, analysis.cost);
    } else {
        // The Coding pass picks this up as its stored mode.
        analysis.mode = mode;
    }
    // Recorded after KeepQp may have restored the QP, so deblocking sees the one a decoder has.
    ctx_.mb_qp[index] = uint8_t(mb_.qp);
    ctx_.mb_kind[index] = mode;
    // Later macroblocks predict from the field, so vectors left by the search must not remain
    // here.
    if (!IsInter(mode)) ctx_.mv_field.Fill(mb_.x, mb_.y, 16, 16, kIntraMv);
    return bits;
}

// Leaves the quantizer records alone; in the Coding pass ChangeQp sets them before the next
// residual.
void tGroupCoder::KeepQp() {
    mb_.qp = previous_qp_;
    mb_.qp_delta = 0;
}

void tGroupCoder::ChangeQp(const h264e_mb_analysis& analysis) {
    SetQp(h264e_rc_mb_qp(ctx_.rc, mb_.rc, ctx_.params.mb_qp_offset_cb ? analysis.qp_offset : 0));
    const int delta = mb_.qp - previous_qp_;
    // Decoders add the delta modulo 52, so it is wrapped into -26 to 25. From QP 10 to 40 the
    // delta of 30 becomes -22, and 10 - 22 + 52 is 40 again.
    mb_.qp_delta = delta < -26 ? delta + 52 : delta > 25 ? delta - 52 : delta;
}

void tGroupCoder::CodeResidual(h264e_mb_mode mode) {
    CodeLuma(mode);
    PredictChroma(mode);
    uint8_t* const chroma[2] = {ReconAt(1), ReconAt(2)};
    h264e_encode_chroma(mb_, chroma, Recon(1).pitch, IsInter(mode), ctx_.mbfunc->residual_dct4x4);
    SetCodedBlockPatterns();
}

h264e_mb_mode tGroupCoder::Decide(h264e_mb_mode stored) {
    h264e_mb_load(ctx_, frame_, mb_);
    if (is_idr_) {
        return h264e_intra_mode_decision(mb_, ReconAt(0), Recon(0).pitch, kLambda[mb_.qp],
                                         {INT32_MAX, stored}, ctx_.params.intra4x4_enabled, false)
            .mode;
    }
    if (pass_ == h264e_pass::Coding) return FinalDecision(stored);
    return h264e_mb_inter_decision(ctx_, mb_).mode;
}

// The search has left the vectors in the field and the luma prediction in the reconstruction.
h264e_mb_mode tGroupCoder::FinalDecision(h264e_mb_mode stored) {
    if (!IsInter(stored)) {
        return h264e_intra_mode_decision(mb_, ReconAt(0), Recon(0).pitch, kLambda[ctx_.rc.qp],
                                         {INT32_MAX, stored}, ctx_.params.intra4x4_enabled, true)
            .mode;
    }
    const h264e_partitions parts(stored);
    for (int p = 0; p < parts.count; ++p) {
        const int x = mb_.x + parts.x[p], y = mb_.y + parts.y[p];
        // The differences are formed anew from the field and the neighbours available now, since a
        // slice may have ended in between. IsSkipVector relies on the first.
        mb_.mvd[p] = *ctx_.mv_field.At(x, y) -
                     h264e_predict_mv(ctx_.mv_field, x, y, parts.width, parts.height, mb_.missing);
    }
    return stored;
}

// `qp` indexes the tables directly. The delta is cleared here, so ChangeQp has to set it
// afterwards.
void tGroupCoder::SetQp(int qp) {
    const h264e_quant_records& records = h264e_init_quant_tables();
    mb_.qp = qp;
    mb_.qp_delta = 0;
    mb_.qp_rec_luma = &records[size_t(qp)];
    mb_.qp_rec_chroma = &records[kChromaQp[qp]];
}

void tGroupCoder::CodeLuma(h264e_mb_mode mode) {
    uint8_t* recon = ReconAt(0);
    const int pitch = Recon(0).pitch;
    const h264e_residual_dct dct = ctx_.mbfunc->residual_dct4x4;
    if (mode == h264e_mb_mode::Intra4x4) {
        h264e_encode_intra4x4(mb_, recon, pitch, dct);
    } else if (IsIntra16x16(mode)) {
        // The intra decision keeps its candidate in a buffer of pitch 16; the residual is coded
        // over the reconstruction.
        h264e_copy_block16x16(recon, pitch, mb_.pred_luma[mb_.best_pred], 16);
        h264e_encode_luma16x16(mb_, recon, pitch, dct);
    } else {
        h264e_quant_luma4x4(mb_, recon, pitch, dct);
    }
}

void tGroupCoder::PredictChroma(h264e_mb_mode mode) {
    const int pitch = Recon(1).pitch;
    // Quarter luma samples equal eighth chroma samples in number: luma x 16 gives 64, which is
    // chroma x 8.
    const h264e_mv place{4 * mb_.x, 4 * mb_.y};
    for (int plane = 1; plane <= 2; ++plane) {
        uint8_t* out = ReconAt(plane);
        if (!IsInter(mode)) {
            h264e_chroma_intra_table[mb_.chroma_pred_mode](out, pitch, mb_.missing);
        } else if (mode == h264e_mb_mode::P16x16) {
            h264e_chroma_bilinear8x8(ctx_.ref_pic->Plane(plane),
                                     place + *ctx_.mv_field.At(mb_.x, mb_.y), out, pitch);
        } else {
            // Four vectors cover the remaining partition shapes, as the field repeats a larger
            // partition's vector. Block 3 has x and y 8, so it starts 4 chroma rows down and 4
            // samples in.
            for (int block = 0; block < 4; ++block) {
                const int x = 8 * (block % 2), y = 8 * (block / 2);
                const h264e_mv mv = *ctx_.mv_field.At(mb_.x + x, mb_.y + y);
                h264e_chroma_bilinear4x4(ctx_.ref_pic->Plane(plane),
                                         place + h264e_mv{4 * x, 4 * y} + mv,
                                         out + (y * pitch + x) / 2, pitch);
            }
        }
    }
}

void tGroupCoder::SetCodedBlockPatterns() {
    const uint8_t* nz = mb_.luma_nz;
    mb_.cbp_luma = 0;
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
        // The quadrant's first 4x4 block in raster order: quadrant 3 gives 10, and so blocks 10,
        // 11, 14 and 15.
        const int b = (quadrant & 2) * 4 + (quadrant & 1) * 2;
        if (nz[b] | nz[b + 1] | nz[b + 4] | nz[b + 5]) mb_.cbp_luma |= uint8_t(1 << quadrant);
    }
    uint8_t ac = 0;
    for (const auto& plane : mb_.chroma_ac_nz) {
        for (const uint8_t end : plane) ac |= end;
    }
    // 2 means AC levels, with or without DC, and 1 means DC alone.
    mb_.cbp_chroma = ac != 0 ? 2 : mb_.chroma_dc_coded[0] || mb_.chroma_dc_coded[1] ? 1 : 0;
}

// Whether the macroblock has the vector that a skipped one would have.
bool tGroupCoder::IsSkipVector(h264e_mb_mode mode) const {
    if (mode != h264e_mb_mode::P16x16) return false;
    const h264e_mv mv = *ctx_.mv_field.At(mb_.x, mb_.y);
    // The vector less its difference is the prediction, which saves computing it again. mvd[0]
    // must therefore belong to the current vector.
    return mv == h264e_pskip_mv(ctx_.mv_field, mb_.x, mb_.y, mb_.missing, mv - mb_.mvd[0]);
}

bool HasMotion(const h264e_context& ctx) {
    for (int y = 0; y < ctx.mb_height; ++y) {
        for (int x = 0; x < ctx.mb_width; ++x) {
            // Looks at one vector per macroblock, that of its upper left 8x8 block, and stops at
            // the first that differs from zero.
            if (h264e_mv_differs(4, *ctx.mv_field.At(16 * x, 16 * y), {})) return true;
        }
    }
    return false;
}

}  // namespace

void h264e_encode_frame(h264e_context& ctx, const h264e_frame& frame, h264e_pass pass) {
    // Counts from an earlier pass or picture would otherwise raise edge strengths.
    std::fill(ctx.mb_coef_counts.begin(), ctx.mb_coef_counts.end(), std::array<uint8_t, 16>{});
    ForEachSliceGroup(ctx, [&](h264e_mb_context& mb) { tGroupCoder(ctx, frame, pass, mb).Run(); });

    for (int group = 0; group < ctx.pps.num_slice_groups; ++group) {
        h264e_mb_context& mb = ctx.mbctx[size_t(group)];
        h264e_slice_finish(ctx, mb);
        h264e_rc_merge(ctx.rc, mb.rc);
    }
    if (ctx.pps.num_slice_groups == 1) {
        // Splitting slices has overwritten entries, and the next call must find the whole picture
        // in group 0 again.
        std::fill(ctx.slice_group_map.begin(), ctx.slice_group_map.end(), uint16_t(0));
    }
    // Waits for all groups, because a macroblock's neighbours may belong to another one.
    if (ctx.params.deblocking) h264e_deblock_strengths(ctx);
    ctx.motion_detected = HasMotion(ctx);
}
