#pragma once

#include <cstdint>

struct h264e_context;

// How strongly each edge of a macroblock is filtered, 0 to 4: for every fourth column and row, in
// segments of 4 samples.
struct h264e_edge_strengths {
    uint8_t vertical[4][4];
    uint8_t horizontal[4][4];
};

// For the whole picture, from modes, vectors and levels.
void h264e_deblock_strengths(h264e_context& ctx);

void h264e_deblock_luma_plain(h264e_context& ctx);
void h264e_deblock_chroma_plain(h264e_context& ctx);
void h264e_deblock_luma_sse2(h264e_context& ctx);
void h264e_deblock_chroma_sse2(h264e_context& ctx);
