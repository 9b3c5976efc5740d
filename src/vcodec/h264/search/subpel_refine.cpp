/*
 * Refines a full-sample match to half or quarter samples by averaging neighbouring window samples
 * instead of running an interpolation filter. A measuring function fills 16 sums, four for each
 * direction, and Choose turns the smallest into an offset. The plain and SSE2 versions depend on
 * the same layout: directions in the order of kDirections and, within each, axis half, axis
 * quarter, diagonal half, diagonal quarter. The window must be readable one sample beyond the
 * block on all sides.
 */
#include "vcodec/h264/search/subpel_refine.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "vcodec/h264/coder/sse2.h"

namespace {

// Each direction has a neighbour on its axis and one a quarter turn further. Their mean stands for
// the half sample on the diagonal between them.
struct tDirection {
    int8_t dx, dy;  // to the neighbour on the axis

    int Axis(int pitch) const { return dy * pitch + dx; }
    // The axis turned by 90 degrees, (-dy, dx), as an offset in memory. For up, (0, -1), it is +1,
    // the sample to the right, so the diagonal is up and right.
    int Partner(int pitch) const { return dx * pitch - dy; }
    int DiagonalX() const { return dx - dy; }
    int DiagonalY() const { return dy + dx; }
};
// Up, right, down, left. MeasureSse2 has this order written out by hand, so both must change
// together.
constexpr tDirection kDirections[4] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};

// Half and quarter sample on the axis, then on the diagonal.
using tSads = std::array<uint32_t, 4>;

// `sads` holds those of each direction. Of equal ones the first wins.
h264e_match Choose(uint16_t bound, const std::array<tSads, 4>& sads) {
    uint32_t best = UINT32_MAX;  // a sum, and its number in the low bits
    // A sum is at most 256 * 255, so the shift by 4 can't overflow. Having the number in the low
    // bits makes the minimum prefer the earlier candidate on a tie.
    for (uint32_t i = 0; i < 16; ++i) best = std::min(best, sads[i / 4][i % 4] << 4 | i);
    // Only a sum strictly below the bound counts, which also means that it fits 16 bits.
    if (best >> 4 >= bound) return {bound, 0, 0};

    // Bits 2 and 3 are the direction, bit 1 the diagonal, bit 0 the quarter sample. Number 7 is
    // right, diagonal, quarter: an offset of (1, 1).
    const tDirection& d = kDirections[best >> 2 & 3];
    const int step = best & 1 ? 1 : 2;
    const bool is_diagonal = best & 2;
    return {uint16_t(best >> 4), int8_t(step * (is_diagonal ? d.DiagonalX() : d.dx)),
            int8_t(step * (is_diagonal ? d.DiagonalY() : d.dy))};
}

tSads MeasurePlain(const uint8_t* current, const uint8_t* window, int pitch, int width, int height,
                   const tDirection& d) {
    const int to_axis = d.Axis(pitch), to_partner = d.Partner(pitch);
    // Rounds up like _mm_avg_epu8, which keeps both versions equal. Centre 10 and axis 13 give a
    // half sample of 12 and a quarter sample of 11.
    const auto mean = [](int a, int b) { return (a + b + 1) >> 1; };
    tSads sads{};
    for (int y = 0; y < height; ++y, current += 16, window += pitch) {
        for (int x = 0; x < width; ++x) {
            const int centre = window[x], axis = window[x + to_axis];
            const int half = mean(centre, axis);
            const int diagonal = mean(axis, window[x + to_partner]);
            const int samples[4] = {half, mean(centre, half), diagonal, mean(centre, diagonal)};
            for (size_t i = 0; i < 4; ++i) sads[i] += uint32_t(std::abs(samples[i] - current[x]));
        }
    }
    return sads;
}

// All directions in one pass over the rows.
template <int Width>
std::array<tSads, 4> MeasureSse2(const uint8_t* current, const uint8_t* window, int pitch,
                                 int height) {
    const auto load = [](const uint8_t* p) { return Width == 16 ? Load16(p) : Load8(p); };
    __m128i sums[4][2] = {};  // of each direction; each register holds the halves of two sums
    __m128i above = load(window - pitch), centre = load(window);
    __m128i half_above = _mm_avg_epu8(centre, above);
    for (int y = 0; y < height; ++y, current += 16, window += pitch) {
        const __m128i wanted = load(current), below = load(window + pitch);
        const __m128i left = load(window - 1), right = load(window + 1);
        // Reads `centre` by reference, so all calls must come before the rows slide down.
        const auto add = [&](__m128i& sum, __m128i half) {
            const __m128i quarter = _mm_avg_epu8(centre, half);
            // Packing puts the two lane sums of the half sample in the low 64 bits and those of
            // the quarter sample in the high ones. A lane gains at most 8 * 255 per row, so the
            // signed 16-bit packing doesn't saturate.
            sum = _mm_add_epi32(
                sum, _mm_packs_epi32(_mm_sad_epu8(half, wanted), _mm_sad_epu8(quarter, wanted)));
        };
        const __m128i half_below = _mm_avg_epu8(centre, below);
        add(sums[0][0], half_above);
        add(sums[0][1], _mm_avg_epu8(above, right));
        add(sums[1][0], _mm_avg_epu8(centre, right));
        add(sums[1][1], _mm_avg_epu8(right, below));
        add(sums[2][0], half_below);
        add(sums[2][1], _mm_avg_epu8(below, left));
        add(sums[3][0], _mm_avg_epu8(centre, left));
        add(sums[3][1], _mm_avg_epu8(left, above));
        above = centre;
        centre = below;
        // The mean of this row and the next is the next row's mean with the one above it.
        half_above = half_below;
    }
    std::array<tSads, 4> sads;
    for (size_t i = 0; i < 4; ++i) {
        for (size_t k = 0; k < 2; ++k) {
            // Folds the sum of the right eight columns onto that of the left eight, in both 64-bit
            // halves.
            const __m128i sum = _mm_add_epi32(sums[i][k], _mm_srli_epi64(sums[i][k], 32));
            sads[i][2 * k] = LowSum(sum);
            sads[i][2 * k + 1] = HighSum(sum);
        }
    }
    return sads;
}

}  // namespace

h264e_match h264e_subpel_refine16x16_plain(const uint8_t* current, const uint8_t* window, int pitch,
                                           uint16_t bound) {
    std::array<tSads, 4> sads;
    for (size_t i = 0; i < 4; ++i) {
        sads[i] = MeasurePlain(current, window, pitch, 16, 16, kDirections[i]);
    }
    return Choose(bound, sads);
}

h264e_match h264e_subpel_refine16x16_sse2(const uint8_t* current, const uint8_t* window, int pitch,
                                          uint16_t bound) {
    return Choose(bound, MeasureSse2<16>(current, window, pitch, 16));
}

h264e_match h264e_subpel_refine_part(int32_t width, int32_t height, const uint8_t* current,
                                     const uint8_t* window, int pitch, uint16_t bound) {
    // Any width other than 16 is measured as 8 columns.
    return Choose(bound, width == 16 ? MeasureSse2<16>(current, window, pitch, height)
                                     : MeasureSse2<8>(current, window, pitch, height));
}
