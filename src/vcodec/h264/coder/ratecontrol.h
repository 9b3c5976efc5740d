#pragma once

#include <cstdint>

#include "vcodec/h264/coder/macroblock.h"
#include "vcodec/h264/params.h"
#include "vcodec/h264/syntax/bitstream.h"

// Chooses the QP of every picture, and in the buffer mode of every macroblock, so that the stream
// follows the bit rate through a model of the receiver's buffer. Sizes are in bits.
struct h264e_ratecontrol {
    h264e_rc_mode mode = h264e_rc_mode::Picture;
    int32_t qp = 0;       // the current picture starts with it
    int32_t prev_qp = 0;  // the last picture was started with it
    int32_t pic_qp = 0;
    int32_t base_qp = 0;  // moved by the buffer from picture to picture
    int32_t min_qp = kMinQp, max_qp = kMaxQp;
    int32_t fps_num = 25, fps_den = 1;
    int32_t bitrate = 0;  // bit/s
    int32_t frame_bits = 1;
    int32_t pic_bits = 0;
    int32_t pic_target = 0;
    int32_t buffer_fullness = 0, buffer_size = 0;
    bool overflow_flag = false;
    bool is_refining = false;    // the next picture goes on with the same QP
    int64_t waiting = 0;         // in front of a line that is a fifth faster than the rate
    int32_t last_timestamp = 0;  // ms
    int32_t mb_count = 0;

    // Added up over the slice groups.
    int32_t mb_accounted = 0;
    int32_t qp_sum = 0;
    int32_t skip_count = 0;
    uint32_t cost_sum = 0;
};

// A slice group's own part of the record while groups are coded in parallel, so that the stream
// doesn't depend on how the threads run.
struct h264e_rc_share {
    int32_t qp = 0;
    int32_t running_qp = 0;
    int64_t mb_bits_dev = 0;  // bits spent above the macroblocks' expected share
    int32_t mb_accounted = 0;
    int32_t qp_sum = 0;
    int32_t skip_count = 0;
    uint32_t cost_sum = 0;
};

void h264e_ratecontrol_init(const h264e_params& params, h264e_ratecontrol& rc, int32_t mb_count);
// Follows changed parameters without a fresh start.
void h264e_ratecontrol_update(const h264e_params& params, h264e_ratecontrol& rc, int32_t mb_count);
// The QP that such pictures usually need, from the bits that each sample may take.
int32_t h264e_ratecontrol_initial_qp(const h264e_ratecontrol& rc, int64_t pixels);

void h264e_ratecontrol_start_frame(const h264e_params& params, h264e_ratecontrol& rc, bool is_idr);
// When the picture took more than may wait in front of the line: starts it again with a higher QP.
// Else, and when there is none, false.
bool h264e_ratecontrol_coarsen(h264e_ratecontrol& rc, int64_t bits, bool is_idr);
// What a picture may take that only shows the last one finer.
int32_t h264e_ratecontrol_refinement(const h264e_ratecontrol& rc);
void h264e_ratecontrol_add_bits(h264e_ratecontrol& rc, const h264e_bitstream& bs);
// After all writers were added. A timestamp of 0 is none.
void h264e_ratecontrol_end_frame(h264e_ratecontrol& rc, int32_t timestamp_ms, bool overflow_skip,
                                 bool underflow_fill);

// Around one pass over a picture's macroblocks.
void h264e_rc_mb_reset(const h264e_ratecontrol& rc, h264e_rc_share& share);
void h264e_rc_merge(h264e_ratecontrol& rc, const h264e_rc_share& share);

int32_t h264e_rc_mb_qp(const h264e_ratecontrol& rc, h264e_rc_share& share, int32_t qp_offset);
void h264e_rc_mb_coded(const h264e_ratecontrol& rc, h264e_rc_share& share, uint32_t bits,
                       uint32_t cost);
void h264e_rc_mb_skipped(const h264e_ratecontrol& rc, h264e_rc_share& share, uint32_t cost);
