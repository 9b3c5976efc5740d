#include "vcodec/h264/syntax/slice_header.h"

#include "vcodec/h264/syntax/parameter_sets.h"

namespace {

void WriteReferencePictureMarking(h264e_bitstream& bs, const h264e_slice& slice) {
    const auto& store = slice.long_term_store;
    if (slice.is_idr) {
        bs.Put(1, 0);  // no_output_of_prior_pics_flag
        bs.Put(1, store.has_value());
        return;
    }
    bs.Put(1, store.has_value());  // adaptive_ref_pic_marking_mode_flag
    if (!store) return;

    const auto operation = [&](uint32_t code, uint32_t argument) {
        h264e_put_ue(bs, code);
        h264e_put_ue(bs, argument);
    };
    // The index and a short-term slot are freed before operation 6 claims the index, and operation
    // 4 precedes it too, since it sets how many indexes exist. A dropped_distance of 1 goes out as
    // 0.
    if (store->replaces) operation(2, store->frame_idx);
    if (store->dropped_distance) operation(1, *store->dropped_distance - 1);
    operation(4, store->max_frame_idx_plus1);
    operation(6, store->frame_idx);
    h264e_put_ue(bs, 0);
}

}  // namespace

void h264e_write_slice_header(h264e_bitstream& bs, const h264e_slice& slice,
                              uint32_t first_mb_in_slice, int32_t qp) {
    h264e_put_ue(bs, first_mb_in_slice);
    h264e_put_ue(bs, slice.is_idr ? 2 : 0);  // I or P
    h264e_put_ue(bs, 0);                     // pic_parameter_set_id
    bs.Put(kLog2MaxFrameNum, slice.frame_num);
    if (slice.is_idr) h264e_put_ue(bs, slice.idr_pic_id);
    bs.Put(kLog2MaxPicOrderCntLsb, slice.pic_order_cnt_lsb);
    if (!slice.is_idr) {
        bs.Put(1, 0);  // num_ref_idx_active_override_flag
        const auto& reference = slice.reference_long_term_pic_num;
        bs.Put(1, reference.has_value());
        if (reference) {
            // Moves the long-term picture to the front of the reference list; the 3 ends the
            // changes.
            h264e_put_ue(bs, 2);
            h264e_put_ue(bs, *reference);
            h264e_put_ue(bs, 3);
        }
    }
    if (slice.nal_ref_idc != 0) WriteReferencePictureMarking(bs, slice);
    h264e_put_se(bs, qp - 26);
    h264e_put_ue(bs, slice.deblocking ? 0 : 1);
    if (slice.deblocking) {
        h264e_put_se(bs, 0);  // slice_alpha_c0_offset_div2
        h264e_put_se(bs, 0);  // slice_beta_offset_div2
    }
}

void h264e_write_slice_trailing_bits(h264e_bitstream& bs, uint32_t skip_run, bool is_idr) {
    if (skip_run != 0 && !is_idr) h264e_put_ue(bs, skip_run);
    h264e_put_trailing_bits(bs);
}
