/*
 * Prepares a slice group's coder for one macroblock and estimates its intra cost. Locating comes
 * first, since loading uses the place it sets and the estimate its missing flags. Loading copies
 * the source into compact buffers and keeps a pointer into the input picture. The estimate reads
 * neighbours through that pointer, so the input must still be there, but no neighbour has to be
 * reconstructed yet.
 */
#include "vcodec/h264/coder/mb_load.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/coder/sse2.h"

namespace {

void h264e_load_src_chroma8x8(const h264e_frame& frame, bool grey, int plane,
                              h264e_mb_context& mb) {
    uint8_t* out = mb.src_chroma[plane];
    // The input's chroma planes aren't read in this case.
    if (grey) {
        std::memset(out, 128, 64);
        return;
    }
    const uint8_t* in = frame.At(1 + plane, mb.x / 2, mb.y / 2);
    for (int y = 0; y < 8; ++y) std::memcpy(out + 8 * y, in + y * frame.strides[1 + plane], 8);
}

}  // namespace

void h264e_mb_locate(const h264e_context& ctx, h264e_mb_context& mb, int index) {
    const int column = index % ctx.mb_width, row = index / ctx.mb_width;
    mb.index = index;
    mb.x = 16 * column;
    mb.y = 16 * row;
    const auto lacks = [&](int other) { return ctx.slice_group_map[size_t(other)] != mb.group; };
    const int above = index - ctx.mb_width;
    mb.missing = 0;
    // The grid tests must come before the map lookups: in column 0, index - 1 is the end of the
    // row above, and for index 0 it lies outside the map.
    if (column == 0 || lacks(index - 1)) mb.missing |= kMissingLeft;
    if (row == 0 || lacks(above)) mb.missing |= kMissingTop;
    if (row == 0 || column + 1 == ctx.mb_width || lacks(above + 1)) mb.missing |= kMissingTopRight;
    if (row == 0 || column == 0 || lacks(above - 1)) mb.missing |= kMissingTopLeft;
}

void h264e_mb_load(const h264e_context& ctx, const h264e_frame& frame, h264e_mb_context& mb) {
    for (int plane = 0; plane < 2; ++plane) {
        h264e_load_src_chroma8x8(frame, ctx.params.grey_chroma, plane, mb);
    }
    mb.source = frame.At(0, mb.x, mb.y);
    mb.source_pitch = frame.strides[0];
    h264e_copy_block16x16(mb.src_luma, 16, mb.source, mb.source_pitch);
}

uint32_t h264e_intra_est(const h264e_mb_context& mb, uint32_t enough) {
    // On every second sample, as on a chessboard.
    const __m128i even = _mm_set1_epi16(0xFF), odd = _mm_slli_epi16(even, 8);
    const auto estimate = [&](auto neighbours) {
        uint32_t sum = 0;
        // Checked after every four rows, so a sum cut short is still at least `enough`.
        for (int y = 0; y < 16 && sum < enough; y += 4) {
            __m128i sad = _mm_setzero_si128();
            for (int i = y; i < y + 4; ++i) {
                const __m128i mask = i % 2 ? odd : even;
                sad = _mm_add_epi32(sad,
                                    _mm_sad_epu8(_mm_and_si128(Load16(mb.src_luma + 16 * i), mask),
                                                 _mm_and_si128(neighbours(i), mask)));
            }
            // Doubled for the samples left out. It reaches at most 128 * 255 * 2 = 65280, below
            // the 65535 that means no neighbours.
            sum += 2 * WholeSum(sad);
        }
        return sum;
    };
    uint32_t horizontal = 65535, vertical = 65535;
    if (!(mb.missing & kMissingLeft)) {
        horizontal = estimate(
            [&](int y) { return _mm_set1_epi8(char(mb.source[y * mb.source_pitch - 1])); });
    }
    if (!(mb.missing & kMissingTop)) {
        const __m128i above = Load16(mb.source - mb.source_pitch);
        vertical = estimate([&](int) { return above; });
    }
    return std::min(horizontal, vertical);
}
