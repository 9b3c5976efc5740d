#pragma once

#include "vcodec/h264/context.h"

enum class h264e_pass {
    Single,  // search and code each macroblock in turn
    Coding,  // code what h264e_motion_estimation has found
};

// Codes a picture's slices into the writers and the NAL list, and its reconstruction, which still
// lacks the deblocking.
void h264e_encode_frame(h264e_context& ctx, const h264e_frame& frame, h264e_pass pass);
