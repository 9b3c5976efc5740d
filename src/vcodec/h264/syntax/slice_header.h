#pragma once

#include <cstdint>
#include <optional>

#include "vcodec/h264/syntax/bitstream.h"

// What the headers of one picture's slices have in common.
struct h264e_slice {
    bool is_idr = true;
    uint8_t nal_ref_idc = 3;
    uint32_t frame_num = 0;
    uint32_t idr_pic_id = 0;
    uint32_t pic_order_cnt_lsb = 0;
    bool deblocking = false;

    // The picture predicts from this long-term picture instead of the last short-term one.
    std::optional<uint32_t> reference_long_term_pic_num;

    // The picture becomes a long-term reference under this index.
    struct tLongTermStore {
        uint32_t frame_idx;
        uint32_t max_frame_idx_plus1;
        bool replaces;  // another picture has the index now
        // A short-term picture that makes room for it: how many reference pictures it lies back.
        std::optional<uint32_t> dropped_distance;
    };
    std::optional<tLongTermStore> long_term_store;
};

void h264e_write_slice_header(h264e_bitstream& bs, const h264e_slice& slice,
                              uint32_t first_mb_in_slice, int32_t qp);

// Ends a slice's data; `skip_run` macroblocks at its end were skipped.
void h264e_write_slice_trailing_bits(h264e_bitstream& bs, uint32_t skip_run, bool is_idr);
