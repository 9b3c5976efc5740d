/*
 * Turns 4x4 blocks of transform coefficients into levels and back, with the constants for each QP
 * worked out once and kept for the program's life. Limits in these records decide which
 * coefficients count; the last counting one in scan order ends the block, and what lies behind it
 * is dropped. A separate test takes a macroblock's 256 coefficients together and tells whether
 * those above the limits are few and small enough to ignore.
 */
#include "vcodec/h264/coder/quantiser.h"

#include <algorithm>
#include <bit>

#include "vcodec/h264/coder/sse2.h"
#include "vcodec/h264/coder/transform.h"

namespace {

// For the three kinds of positions: even row and column, one of them odd, both odd.
constexpr int kMultipliers[6][3] = {{13107, 8066, 5243}, {11916, 7490, 4660}, {10082, 6554, 4194},
                                    {9362, 5825, 3647},  {8192, 5243, 3355},  {7282, 4559, 2893}};
constexpr int kScales[6][3] = {{10, 13, 16}, {11, 14, 18}, {13, 16, 20},
                               {14, 18, 23}, {16, 20, 25}, {18, 23, 29}};

// For each scan end, the coefficients before it.
struct tKept {
    alignas(16) int16_t masks[17][16];
    uint8_t end[16];  // of a block whose last level is this coefficient
};
constexpr tKept kKept = [] {
    tKept kept{};
    for (int k = 0; k < 16; ++k) {
        kept.end[kZigzag[k]] = uint8_t(k + 1);
        for (int end = k + 1; end <= 16; ++end) kept.masks[end][kZigzag[k]] = -1;
    }
    return kept;
}();

h264e_quant_record MakeRecord(int qp) {
    h264e_quant_record r{};
    r.qp = qp;
    r.qbits = 15 + qp / 6;
    r.rounding = 1 << (r.qbits - 1);
    // One level less a sixth, since `rounding` is half a level. At QP 30, position 0 gets the
    // limits 66, 86 and 133: above the first a coefficient counts, above the last it has twice
    // what that takes.
    const int threshold = (1 << r.qbits) - r.rounding / 3;
    for (int k = 0; k < 16; ++k) {
        // How many of row and column are odd: position 5 is row 1, column 1 and gives 2.
        const int kind = k / 4 % 2 + k % 2;
        const int multiplier = kMultipliers[qp % 6][kind];
        r.multiplier[k] = uint16_t(multiplier);
        r.scale[k] = int16_t(kScales[qp % 6][kind] << (qp / 6));
        r.limit[k] = int16_t(threshold / multiplier);
        r.wide_limit[k] = int16_t((threshold + r.rounding / 2) / multiplier);
        r.large_limit[k] = int16_t((2 * threshold - 1) / multiplier);
    }
    r.dc_limit = ((2 << r.qbits) - (1 << r.qbits) / 3) / r.multiplier[0];
    // A sample weighs at most 1, 2 or 4 in a coefficient, depending on its place.
    r.zero_sad = uint32_t(std::min({int(r.limit[0]), r.limit[1] / 2, r.limit[5] / 4}));
    // 0 from QP 47 on, where no macroblock can pass as negligible.
    r.zero_count = (51 - qp) / 5;
    return r;
}

}  // namespace

const h264e_quant_records& h264e_init_quant_tables() {
    static const h264e_quant_records records = [] {
        h264e_quant_records all;
        for (int qp = 0; qp <= kMaxQp; ++qp) all[qp] = MakeRecord(qp);
        return all;
    }();
    return records;
}

int h264e_quant_block(const int16_t* coef, const h264e_quant_record& record, const int16_t* limit,
                      int rounding, int first, int16_t* levels, int16_t* dequantised) {
    const __m128i c[2] = {Load16(coef), Load16(coef + 8)};
    const __m128i size[2] = {Abs16(c[0]), Abs16(c[1])};
    const __m128i counts = _mm_packs_epi16(_mm_cmpgt_epi16(size[0], Load16(limit)),
                                           _mm_cmpgt_epi16(size[1], Load16(limit + 8)));
    // Bits are in raster order with DC at bit 0, so a `first` of 1 drops DC. Only 0 and 1 work
    // here.
    uint32_t counting = uint32_t(_mm_movemask_epi8(counts)) >> first << first;
    // Neither output is written in this case, so callers must go by the returned 0.
    if (counting == 0) return 0;
    int end = 0;
    for (; counting != 0; counting &= counting - 1) {
        // The highest raster bit need not be the last in the scan, so each one is looked at.
        end = std::max<int>(end, kKept.end[std::countr_zero(counting)]);
    }

    const int16_t dc = dequantised[0];
    const __m128i round = _mm_set1_epi32(rounding), shift = _mm_cvtsi32_si128(record.qbits);
    alignas(16) int16_t found[16];
    for (int half = 0; half < 2; ++half) {
        const __m128i kept = Load16(kKept.masks[end] + 8 * half);
        const __m128i factor = Load16(record.multiplier + 8 * half);
        const __m128i low = _mm_mullo_epi16(size[half], factor);
        const __m128i high = _mm_mulhi_epu16(size[half], factor);
        const auto quantise = [&](__m128i product) {
            return _mm_srl_epi32(_mm_add_epi32(product, round), shift);
        };
        const __m128i quantised = _mm_packs_epi32(quantise(_mm_unpacklo_epi16(low, high)),
                                                  quantise(_mm_unpackhi_epi16(low, high)));
        const __m128i sign = _mm_srai_epi16(c[half], 15);
        const __m128i level =
            _mm_and_si128(kept, _mm_sub_epi16(_mm_xor_si128(quantised, sign), sign));
        // Only the levels are negated; the dequantised values keep the coefficient's sign and stay
        // in raster order.
        Store16(found + 8 * half, _mm_sub_epi16(_mm_setzero_si128(), level));
        Store16(dequantised + 8 * half, _mm_mullo_epi16(level, Load16(record.scale + 8 * half)));
    }
    for (int k = first; k < end; ++k) levels[k] = found[kZigzag[k]];
    // The store above overwrote entry 0, which isn't this call's to change when `first` is 1.
    if (first == 1) dequantised[0] = dc;
    return end;
}

bool h264e_is_negligible(const int16_t* coef, const h264e_quant_record& record) {
    const __m128i limits[2] = {Load16(record.limit), Load16(record.limit + 8)};
    const __m128i large[2] = {Load16(record.large_limit), Load16(record.large_limit + 8)};
    __m128i minus_count = _mm_setzero_si128(), any_large = minus_count;
    for (int i = 0; i < 256; i += 16) {
        for (int half = 0; half < 2; ++half) {
            const __m128i size = Abs16(Load16(coef + i + 8 * half));
            minus_count = _mm_add_epi16(minus_count, _mm_cmpgt_epi16(size, limits[half]));
            any_large = _mm_or_si128(any_large, _mm_cmpgt_epi16(size, large[half]));
        }
    }
    if (_mm_movemask_epi8(any_large) != 0) return false;
    // Each lane counts to 32 at most and so fits its low byte, which lets a sum of bytes give the
    // total.
    const __m128i count = _mm_sad_epu8(Abs16(minus_count), _mm_setzero_si128());
    return int(WholeSum(count)) < record.zero_count;
}
