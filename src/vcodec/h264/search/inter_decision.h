#pragma once

#include <cstdint>

#include "vcodec/h264/context.h"

// Decides how a loaded macroblock of a P picture is predicted; a skipped one costs nothing. Its
// vectors are then in the vector field, their differences in the macroblock context, and the luma
// prediction in the reconstruction; of a skipped macroblock the chroma too. For an intra mode there
// is nothing but the mode.
h264e_decision h264e_mb_inter_decision(h264e_context& ctx, h264e_mb_context& mb);
