#pragma once

#include "vcodec/h264/coder/mbfunc_table.h"

// Try the 8 half and 8 quarter samples around a full sample, on quick estimates of them. The result
// is the best one whose difference lies below the bound, in quarter samples, or the bound and no
// offset.
h264e_match h264e_subpel_refine16x16_plain(const uint8_t* current, const uint8_t* window, int pitch,
                                           uint16_t bound);
h264e_match h264e_subpel_refine16x16_sse2(const uint8_t* current, const uint8_t* window, int pitch,
                                          uint16_t bound);
h264e_match h264e_subpel_refine_part(int32_t width, int32_t height, const uint8_t* current,
                                     const uint8_t* window, int pitch, uint16_t bound);
