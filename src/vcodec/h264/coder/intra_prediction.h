#pragma once

#include <cstdint>

#include "vcodec/h264/coder/macroblock.h"

// Predictions from the samples around a block. Only modes whose neighbours exist may be asked for.

// The 13 samples around a 4x4 block, from the lowest on the left over the corner to the last one
// above on the right, and their means over two and over three (1 2 1) of them.
class h264e_edges4x4 {
public:
    // `block` lies in a plane whose samples around it are valid where they are said to exist.
    h264e_edges4x4(const uint8_t* block, int pitch, bool has_left, bool has_top, bool has_corner,
                   bool has_top_right);

    const uint8_t* Samples() const { return samples_ + 1; }
    const uint8_t* Halves() const { return halves_ + 1; }  // entry i: of samples i and i + 1
    const uint8_t* Thirds() const { return thirds_ + 1; }  // entry i: around sample i

    uint8_t Dc() const;

private:
    bool has_left_, has_top_;
    alignas(16) uint8_t samples_[32];
    alignas(16) uint8_t halves_[16], thirds_[16];
};

// Writes the 16 samples of a prediction, row by row. By the number of the Intra 4x4 mode.
using h264e_intra4x4_function = void (*)(uint8_t* out, const h264e_edges4x4& edges);
extern const h264e_intra4x4_function h264e_intra4x4_pred_table[9];

// Fills `out` with the 16x16 prediction for the macroblock at `recon`.
void h264e_pred16x16_v(uint8_t* out, const uint8_t* recon, int pitch);
void h264e_pred16x16_h(uint8_t* out, const uint8_t* recon, int pitch);
void h264e_pred16x16_dc(uint8_t* out, const uint8_t* recon, int pitch, uint8_t missing);
void h264e_pred16x16_plane(uint8_t* out, const uint8_t* recon, int pitch);
