#pragma once

#include <cstdint>

#include "vcodec/h264/coder/mb_context.h"

// The cheapest intra mode, if it costs less than `best`, which otherwise comes back. `recon` is the
// macroblock's place in the reconstruction, of which only the neighbours are read. Leaves the modes
// of 4x4 blocks and chroma in the macroblock context, and an Intra 16x16 prediction.
h264e_decision h264e_intra_mode_decision(h264e_mb_context& mb, const uint8_t* recon, int pitch,
                                         uint32_t lambda, h264e_decision best, bool try_intra4x4,
                                         bool chroma_dc_on_4x4);
