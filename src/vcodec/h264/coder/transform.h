#pragma once

#include <cstdint>

// Blocks of 4x4 coefficients are kept column by column, which saves the transforms a transposition.
// The stream has them in zig-zag order: where each one is kept.
constexpr uint8_t kZigzag[16] = {0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15};

// Forward transform of source minus prediction, for `rows` x `columns` blocks in raster order.
void h264e_residual_dct4x4_plain(int16_t* coef, const uint8_t* source, const uint8_t* prediction,
                                 int source_pitch, int prediction_pitch, int rows, int columns);
void h264e_residual_dct4x4_sse2(int16_t* coef, const uint8_t* source, const uint8_t* prediction,
                                int source_pitch, int prediction_pitch, int rows, int columns);

// The DC values of 16 luma blocks, of two planes with 4 chroma blocks each.
void h264e_luma_dc_hadamard(int16_t* dc, const int16_t* coef);
void h264e_chroma_dc_hadamard(int16_t* dc, const int16_t* coef);

// Back to the first coefficient of each block, with the rounding of the last shift added.
void h264e_luma_dc_inverse(int16_t* coef, const int32_t* dc, int shift);
void h264e_chroma_dc_inverse(int16_t* coef, const int32_t* dc, int shift);

// Adds a block's residual to the prediction in `recon`. The rounding is already in coef[0].
void h264e_idct4x4_add(uint8_t* recon, int pitch, const int16_t* coef);
void h264e_idct4x4_dc_add(uint8_t* recon, int pitch, int dc);
