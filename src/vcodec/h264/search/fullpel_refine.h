#pragma once

#include "vcodec/h264/coder/mbfunc_table.h"

// Both walk the window from sample to sample, as long as one of the four neighbours is better, and
// return the steps made and the difference reached, or the bound if there was no step. The bound is
// the difference at the start. A neighbour pays for its distance from the predicted position, in
// quarter samples.
//
// A walk also ends when the window's ranges are used up: its edge_flag then says so.

// The whole macroblock; may load the window anew `reloads` times to get further.
h264e_match h264e_fullpel_refine_plain(h264e_refwin& window, const uint8_t* current, uint16_t bound,
                                       int32_t qp, h264e_mv predicted, int32_t reloads);
h264e_match h264e_fullpel_refine_sse2(h264e_refwin& window, const uint8_t* current, uint16_t bound,
                                      int32_t qp, h264e_mv predicted, int32_t reloads);

// One partition.
h264e_match h264e_fullpel_refine_mv_plain(int32_t width, int32_t height, h264e_refwin& window,
                                          const uint8_t* current, uint16_t bound,
                                          h264e_mv predicted);
h264e_match h264e_fullpel_refine_mv_sse2(int32_t width, int32_t height, h264e_refwin& window,
                                         const uint8_t* current, uint16_t bound,
                                         h264e_mv predicted);
