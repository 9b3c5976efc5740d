#pragma once

#include <cstdint>

#include "vcodec/h264/coder/mb_context.h"
#include "vcodec/h264/coder/picture.h"

// Inter prediction of a chroma block of 8x8 or 4x4 samples. The position is absolute, in eighth
// chroma samples, which are a luma position's quarter samples. Outside the plane its edge repeats.
void h264e_chroma_bilinear8x8(const h264e_plane& plane, h264e_mv position, uint8_t* out, int pitch);
void h264e_chroma_bilinear4x4(const h264e_plane& plane, h264e_mv position, uint8_t* out, int pitch);

// Predicts an 8x8 block into `out`; returns the sum of its differences from the source.
uint32_t h264e_chroma_pred_cost(const h264e_plane& plane, const uint8_t* source, h264e_mv position,
                                uint8_t* out, int pitch);

// Intra prediction of an 8x8 block from the samples around it in the reconstruction.
using h264e_chroma_intra_function = void (*)(uint8_t* out, int pitch, uint8_t missing);
// By the number of the Intra 16x16 mode.
extern const h264e_chroma_intra_function h264e_chroma_intra_table[4];
