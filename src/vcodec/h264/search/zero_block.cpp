#include "vcodec/h264/search/zero_block.h"

#include <algorithm>

#include "vcodec/h264/coder/sse2.h"

namespace {

constexpr int kDcScale[6] = {10, 11, 13, 14, 16, 18};

constexpr uint8_t kLargeSum[52] = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  2,  2,
    2, 2, 2, 3, 3, 4, 4, 4, 5, 5, 6, 7, 8, 9, 10, 11, 13, 14, 17, 18, 21, 23, 26, 29, 34, 37,
};

struct tSads {
    int total, largest;
};

// Differences of the sixteen 4x4 blocks.
tSads Measure(const uint8_t* prediction, int pitch, const uint8_t* source, uint16_t* quarters) {
    const __m128i zero = _mm_setzero_si128(), ones = _mm_set1_epi16(1);
    tSads result{};
    std::fill_n(quarters, 4, uint16_t(0));
    for (int row = 0; row < 4; ++row) {
        __m128i left = zero, right = zero;
        for (int y = 0; y < 4; ++y, prediction += pitch, source += 16) {
            const __m128i a = Load16(prediction);
            const __m128i b = Load16(source);
            const __m128i d = AbsDifference8(a, b);
            left = _mm_add_epi16(left, _mm_unpacklo_epi8(d, zero));
            right = _mm_add_epi16(right, _mm_unpackhi_epi8(d, zero));
        }
        alignas(16) int halves[8];
        Store16(halves, _mm_madd_epi16(left, ones));
        Store16(halves + 4, _mm_madd_epi16(right, ones));
        for (int column = 0; column < 4; ++column) {
            const int sad = halves[2 * column] + halves[2 * column + 1];
            uint16_t& quarter = quarters[row / 2 * 2 + column / 2];
            quarter = uint16_t(quarter + sad);
            result.total += sad;
            result.largest = std::max(result.largest, sad);
        }
    }
    return result;
}

}  // namespace

h264e_zero_test h264e_zero_block_test(const uint8_t* prediction, int pitch, const uint8_t* source,
                                      int qp, uint16_t* quarters) {
    const auto [total, largest] = Measure(prediction, pitch, source, quarters);
    return {uint32_t(total), largest > ((kDcScale[qp % 6] << (qp / 6)) >> 2) + 2 * qp,
            total > 64 * qp - 64 || (total < 6 * largest && total > 4 * qp)};
}

h264e_zero_test h264e_zero_block_test16(const uint8_t* prediction, int pitch, const uint8_t* source,
                                        int qp, int previous_qp, uint16_t* quarters) {
    const auto [total, largest] = Measure(prediction, pitch, source, quarters);
    return {uint32_t(total),
            largest > (((1 << (qp / 6)) - (1 << (qp / 36))) * kDcScale[qp % 6]) >> 2,
            total > 64 * kLargeSum[(qp + previous_qp + 1) >> 1]};
}
