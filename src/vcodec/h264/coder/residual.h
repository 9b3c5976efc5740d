#pragma once

#include "vcodec/h264/coder/mb_context.h"
#include "vcodec/h264/coder/picture.h"

// Each of these codes what separates a macroblock's source from the prediction that stands in the
// reconstruction: levels and scan ends go to the macroblock context, and the reconstruction becomes
// what a decoder makes of them.

using h264e_residual_dct = void (*)(int16_t* coef, const uint8_t* source, const uint8_t* prediction,
                                    int source_pitch, int prediction_pitch, int rows, int columns);

// Inter luma.
void h264e_quant_luma4x4(h264e_mb_context& mb, uint8_t* recon, int pitch, h264e_residual_dct dct);
void h264e_encode_luma16x16(h264e_mb_context& mb, uint8_t* recon, int pitch,
                            h264e_residual_dct dct);
// Also predicts, block by block.
void h264e_encode_intra4x4(h264e_mb_context& mb, uint8_t* recon, int pitch, h264e_residual_dct dct);

void h264e_encode_chroma(h264e_mb_context& mb, uint8_t* const recon[2], int pitch, bool is_inter,
                         h264e_residual_dct dct);
