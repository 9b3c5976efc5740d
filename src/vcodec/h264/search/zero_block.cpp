/*
 * Predicts from the differences between source and prediction whether a residual is worth coding.
 * One pass over the macroblock yields its total, the sums of its quarters and the largest 4x4 sum,
 * and the two tests compare these with limits that depend on QP.
 */
#include "vcodec/h264/search/zero_block.h"

#include <algorithm>

#include "vcodec/h264/coder/macroblock.h"
#include "vcodec/h264/coder/sse2.h"

namespace {

constexpr uint8_t kLargeSum[52] = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  2,  2,
    2, 2, 2, 3, 3, 4, 4, 4, 5, 5, 6, 7, 8, 9, 10, 11, 13, 14, 17, 18, 21, 23, 26, 29, 34, 37,
};

struct tSads {
    int total, largest;
};

// Adds neighbouring 16-bit values.
__m128i AddPairs(__m128i v) {
    return _mm_madd_epi16(v, _mm_set1_epi16(1));
}

// Differences of the sixteen 4x4 blocks.
tSads Measure(const uint8_t* prediction, int pitch, const uint8_t* source, uint16_t* quarters) {
    const __m128i zero = _mm_setzero_si128();
    __m128i halves[2] = {zero, zero}, largest = zero;
    for (int row = 0; row < 4; ++row) {
        __m128i left = zero, right = zero;
        for (int y = 0; y < 4; ++y, prediction += pitch, source += 16) {
            const __m128i d = AbsDifference8(Load16(prediction), Load16(source));
            // Four rows of at most 255 stay within 16 bits.
            left = _mm_add_epi16(left, _mm_unpacklo_epi8(d, zero));
            right = _mm_add_epi16(right, _mm_unpackhi_epi8(d, zero));
        }
        // Two rounds of adding pairs turn eight columns into two sums of four, so each 32-bit lane
        // holds one 4x4 block, at most 4080. That is why the 16-bit maximum below works.
        const __m128i blocks = AddPairs(_mm_packs_epi32(AddPairs(left), AddPairs(right)));
        halves[row / 2] = _mm_add_epi32(halves[row / 2], blocks);
        largest = _mm_max_epi16(largest, blocks);
    }
    alignas(16) int quarter[4], most[4];
    // Joins horizontal neighbours: top left, top right, bottom left, bottom right.
    Store16(quarter, AddPairs(_mm_packs_epi32(halves[0], halves[1])));
    Store16(most, largest);
    std::copy_n(quarter, 4, quarters);
    return {quarter[0] + quarter[1] + quarter[2] + quarter[3],
            std::max({most[0], most[1], most[2], most[3]})};
}

}  // namespace

h264e_zero_test h264e_zero_block_test(const uint8_t* prediction, int pitch, const uint8_t* source,
                                      int qp, uint16_t* quarters) {
    const auto [total, largest] = Measure(prediction, pitch, source, quarters);
    // The total is also too large when one block holds over a sixth of it. At QP 30 the plain
    // limit is 1856, yet a total of 600 with a largest block of 150 counts.
    return {uint32_t(total), largest > ((kDcScale[qp % 6] << (qp / 6)) >> 2) + 2 * qp,
            total > 64 * qp - 64 || (total < 6 * largest && total > 4 * qp)};
}

h264e_zero_test h264e_zero_block_test16(const uint8_t* prediction, int pitch, const uint8_t* source,
                                        int qp, int previous_qp, uint16_t* quarters) {
    const auto [total, largest] = Measure(prediction, pitch, source, quarters);
    // Below QP 6 the two powers cancel and any difference counts as a large block. The sum's limit
    // uses the mean of both QPs, rounded up.
    return {uint32_t(total),
            largest > (((1 << (qp / 6)) - (1 << (qp / 36))) * kDcScale[qp % 6]) >> 2,
            total > 64 * kLargeSum[(qp + previous_qp + 1) >> 1]};
}
