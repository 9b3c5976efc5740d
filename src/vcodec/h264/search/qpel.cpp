/*
 * Interpolates luma 8 samples at a time with the six-tap filter 1, -5, 20, 20, -5, 1. Rows serves
 * the positions made of full samples and of half samples filtered in one direction; Centre serves
 * those that need the half sample in the middle, filtered in both. Quarter positions are the
 * average of two such values. Callers reach the functions through the table, by fraction.
 */
#include "vcodec/h264/search/qpel.h"

#include "vcodec/h264/coder/sse2.h"

namespace {

__m128i Load8As16(const uint8_t* p) {
    return Widen(Load8(p));
}

// a - 5 b + 20 c on 16-bit lanes, each the sum of two samples at equal distances.
inline __m128i SixTaps(__m128i a, __m128i b, __m128i c) {
    // With 8-bit samples the result lies between -2550 and 10710, so 16-bit lanes hold it.
    return _mm_add_epi16(_mm_sub_epi16(a, _mm_mullo_epi16(b, _mm_set1_epi16(5))),
                         _mm_mullo_epi16(c, _mm_set1_epi16(20)));
}

inline __m128i Taps(const uint8_t* p, int step) {
    // Reads from two steps before p to three behind it; the result lies halfway between p and p +
    // step. A step of 1 filters along the row, the pitch down the column.
    return SixTaps(_mm_add_epi16(Load8As16(p - 2 * step), Load8As16(p + 3 * step)),
                   _mm_add_epi16(Load8As16(p - step), Load8As16(p + 2 * step)),
                   _mm_add_epi16(Load8As16(p), Load8As16(p + step)));
}

__m128i Round(__m128i sum) {
    // The weights add up to 32, hence the shift by 5 with 16 for rounding: a flat area of 100 sums
    // to 3200 and gives 100 again. Packing clamps overshoot to 0 to 255, so 10710 becomes 255.
    const __m128i value = _mm_srai_epi16(_mm_add_epi16(sum, _mm_set1_epi16(16)), 5);
    return _mm_packus_epi16(value, value);
}

// The half sample right of or below each of 8 samples.
__m128i HalfRight(const uint8_t* p) {
    return Round(Taps(p, 1));
}
__m128i HalfBelow(const uint8_t* p, int pitch) {
    return Round(Taps(p, pitch));
}

// Four lanes of the vertical filter over rows of horizontal sums.
inline __m128i CentreHalf(__m128i a, __m128i b, __m128i c, __m128i d, __m128i e, __m128i f,
                          bool high) {
    const auto pair = [high](__m128i x, __m128i y, int wx, int wy) {
        const __m128i mixed = high ? _mm_unpackhi_epi16(x, y) : _mm_unpacklo_epi16(x, y);
        // Puts both weights into one 32-bit lane for the multiply-add. The cast to uint16_t keeps
        // the sign bits of a wx of -5 from spilling into wy.
        return _mm_madd_epi16(mixed, _mm_set1_epi32(int(uint32_t(wy) << 16 | uint16_t(wx))));
    };
    // The horizontal sums come in unrounded, so both filters' gains are removed at once: 32 * 32 =
    // 1024, a shift by 10 with 512 for rounding. Rounding between the two would give other samples
    // than the decoder's. The products need 32 bits, as 20 * 10710 shows.
    const __m128i sum = _mm_add_epi32(_mm_add_epi32(pair(a, b, 1, -5), pair(c, d, 20, 20)),
                                      _mm_add_epi32(pair(e, f, -5, 1), _mm_set1_epi32(512)));
    return _mm_srai_epi32(sum, 10);
}

// Named from the full sample at the source position: Right is the half sample above j, RightBelow
// the one under it, Below the one to its left and BelowRight the one to its right.
enum class Other { None, Right, RightBelow, Below, BelowRight };

// The centre half sample j, alone or averaged with the half sample on one of its sides.
template <Other other>
void Centre(uint8_t* out, int out_pitch, const uint8_t* source, int pitch, int width, int height) {
    for (int x = 0; x < width; x += 8) {
        const uint8_t* s = source + x;
        uint8_t* o = out + x;
        __m128i rows[6];
        // Holds the horizontal sums of rows -2 to 2 around the first line. Each line then adds row
        // 3 and moves the window down by one, so a source row is filtered only once per 8 columns.
        for (int r = 0; r < 5; ++r) rows[r] = Taps(s + (r - 2) * pitch, 1);
        for (int y = 0; y < height; ++y, s += pitch, o += out_pitch) {
            rows[5] = Taps(s + 3 * pitch, 1);
            const __m128i value = _mm_packs_epi32(
                CentreHalf(rows[0], rows[1], rows[2], rows[3], rows[4], rows[5], false),
                CentreHalf(rows[0], rows[1], rows[2], rows[3], rows[4], rows[5], true));
            __m128i j = _mm_packus_epi16(value, value);
            // rows[2] belongs to the current row and rows[3] to the next, so rounding them yields
            // these half samples without filtering again.
            if (other == Other::Right) j = _mm_avg_epu8(j, Round(rows[2]));
            if (other == Other::RightBelow) j = _mm_avg_epu8(j, Round(rows[3]));
            if (other == Other::Below) j = _mm_avg_epu8(j, HalfBelow(s, pitch));
            if (other == Other::BelowRight) j = _mm_avg_epu8(j, HalfBelow(s + 1, pitch));
            Store8(o, j);
            // Must come after the averaging, which still needs the rows of this line.
            for (int r = 0; r < 5; ++r) rows[r] = rows[r + 1];
        }
    }
}

// The positions whose 8 samples depend on one row of the block each.
template <auto Sample>
void Rows(uint8_t* out, int out_pitch, const uint8_t* source, int pitch, int width, int height) {
    for (int y = 0; y < height; ++y, source += pitch, out += out_pitch) {
        for (int x = 0; x < width; x += 8) Store8(out + x, Sample(source + x, pitch));
    }
}

using tIn = const uint8_t*;

constexpr h264_qpel_function Copy = Rows<[](tIn s, int) { return Load8(s); }>;
// The average rounds up: 100 and 101 give 101.
constexpr h264_qpel_function h264_qpel_a =
    Rows<[](tIn s, int) { return _mm_avg_epu8(Load8(s), HalfRight(s)); }>;
constexpr h264_qpel_function h264_qpel_b = Rows<[](tIn s, int) { return HalfRight(s); }>;
constexpr h264_qpel_function h264_qpel_c =
    Rows<[](tIn s, int) { return _mm_avg_epu8(Load8(s + 1), HalfRight(s)); }>;
constexpr h264_qpel_function h264_qpel_d =
    Rows<[](tIn s, int pitch) { return _mm_avg_epu8(Load8(s), HalfBelow(s, pitch)); }>;
// The diagonal positions e, g, p and r average a horizontal and a vertical half sample, the
// nearest of each: the horizontal one from this row or the next, the vertical one from this column
// or the next.
constexpr h264_qpel_function h264_qpel_e =
    Rows<[](tIn s, int pitch) { return _mm_avg_epu8(HalfRight(s), HalfBelow(s, pitch)); }>;
constexpr h264_qpel_function h264_qpel_g =
    Rows<[](tIn s, int pitch) { return _mm_avg_epu8(HalfRight(s), HalfBelow(s + 1, pitch)); }>;
constexpr h264_qpel_function h264_qpel_h =
    Rows<[](tIn s, int pitch) { return HalfBelow(s, pitch); }>;
constexpr h264_qpel_function h264_qpel_n =
    Rows<[](tIn s, int pitch) { return _mm_avg_epu8(Load8(s + pitch), HalfBelow(s, pitch)); }>;
constexpr h264_qpel_function h264_qpel_p =
    Rows<[](tIn s, int pitch) { return _mm_avg_epu8(HalfRight(s + pitch), HalfBelow(s, pitch)); }>;
constexpr h264_qpel_function h264_qpel_r = Rows<[](tIn s, int pitch) {
    return _mm_avg_epu8(HalfRight(s + pitch), HalfBelow(s + 1, pitch));
}>;

constexpr h264_qpel_function h264_qpel_f = Centre<Other::Right>;
constexpr h264_qpel_function h264_qpel_i = Centre<Other::Below>;
constexpr h264_qpel_function h264_qpel_j = Centre<Other::None>;
constexpr h264_qpel_function h264_qpel_k = Centre<Other::BelowRight>;
constexpr h264_qpel_function h264_qpel_q = Centre<Other::RightBelow>;

}  // namespace

// The order is the index: a vertical fraction of 2 and a horizontal one of 1 give 4 * 2 + 1 = 9,
// h264_qpel_i.
const h264_qpel_function h264_qpel_table[16] = {
    Copy,        h264_qpel_a, h264_qpel_b, h264_qpel_c, h264_qpel_d, h264_qpel_e,
    h264_qpel_f, h264_qpel_g, h264_qpel_h, h264_qpel_i, h264_qpel_j, h264_qpel_k,
    h264_qpel_n, h264_qpel_p, h264_qpel_q, h264_qpel_r,
};
