#pragma once

#include "vcodec/h264/context.h"

// The first of two passes over a picture: finds out mode, vectors and cost of every macroblock, so
// that the rate control can share out the picture's bits before any of it is coded. The engine
// chooses the single pass at every speed.
void h264e_motion_estimation(h264e_context& ctx, const h264e_frame& frame);
