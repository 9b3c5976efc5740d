#pragma once

#include "vcodec/h264/context.h"

// Moves a slice group's coder to a macroblock.
void h264e_mb_locate(const h264e_context& ctx, h264e_mb_context& mb, int index);

// Takes the macroblock's source.
void h264e_mb_load(const h264e_context& ctx, const h264e_frame& frame, h264e_mb_context& mb);

// What Intra 16x16 would cost, guessed from the source alone; 65535 without neighbours. A guess
// that reaches `enough` may stop there.
uint32_t h264e_intra_est(const h264e_mb_context& mb, uint32_t enough = 65535);
