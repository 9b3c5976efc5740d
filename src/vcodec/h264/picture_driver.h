#pragma once

#include <cstdint>

#include "vcodec/h264/context.h"

// Codes one picture; its NAL units are then in ctx.nals, until the next call.
//
// reference_index: the slot to predict from, or -1 for a key picture.
// store_index: -1 = nothing will predict from this picture, 0 = keep it as the short-term
// reference, s > 0 = keep it in long-term slot s. A key picture can only go to slots 0 and 1.
//
// False when no stored picture can serve as the reference, when there is no such slot, or when the
// picture doesn't fit the output buffer; the next one is then a key picture.
bool h264e_encode_picture(h264e_context& ctx, const h264e_frame& frame, int reference_index,
                          int store_index, int64_t timestamp_us);
