/*
 * Measures how much a 16x16 or 8x8 block differs from a reference window, either at one position
 * with a sum for each 8x8 quarter, or at the four positions one sample away. Each measurement
 * exists as plain loops and as SSE2 code, and callers may expect the same numbers in the same
 * order from both. The cross variants read one sample beyond the block on all four sides, so the
 * window needs that margin.
 */
#include "vcodec/h264/search/sad.h"

#include <cstdlib>

#include "vcodec/h264/coder/sse2.h"

namespace {

uint32_t SadPlain(const uint8_t* current, const uint8_t* window, int pitch, int size) {
    uint32_t sum = 0;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            // The bytes widen to int before the subtraction, so it can go negative without
            // wrapping.
            sum += uint32_t(std::abs(current[16 * y + x] - window[pitch * y + x]));
        }
    }
    return sum;
}

h264e_cross_sad CrossPlain(const uint8_t* current, const uint8_t* window, int pitch, int size) {
    return {
        SadPlain(current, window - 1, pitch, size), SadPlain(current, window - pitch, pitch, size),
        SadPlain(current, window + 1, pitch, size), SadPlain(current, window + pitch, pitch, size)};
}

template <int Size>
__m128i Load(const uint8_t* p) {
    return Size == 16 ? Load16(p) : Load8(p);
}

template <int Size>
h264e_cross_sad CrossSse2(const uint8_t* current, const uint8_t* window, int pitch) {
    __m128i left = _mm_setzero_si128(), up = left, right = left, down = left;
    __m128i above = Load<Size>(window - pitch), here = Load<Size>(window);
    for (int y = 0; y < Size; ++y, current += 16, window += pitch) {
        const __m128i wanted = Load<Size>(current);
        const __m128i below = Load<Size>(window + pitch);
        left = _mm_add_epi32(left, _mm_sad_epu8(wanted, Load<Size>(window - 1)));
        up = _mm_add_epi32(up, _mm_sad_epu8(wanted, above));
        right = _mm_add_epi32(right, _mm_sad_epu8(wanted, Load<Size>(window + 1)));
        down = _mm_add_epi32(down, _mm_sad_epu8(wanted, below));
        // The rows slide down by one, so the vertical neighbours cost a single new load per row.
        // `above` must take `here` before `here` is replaced.
        above = here;
        here = below;
    }
    // The order left, up, right, down must match CrossPlain.
    return {WholeSum(left), WholeSum(up), WholeSum(right), WholeSum(down)};
}

}  // namespace

uint32_t h264e_sad16x16_plain(uint16_t* quarters, const uint8_t* current, const uint8_t* window,
                              int pitch) {
    uint32_t sum = 0;
    for (int q = 0; q < 4; ++q) {
        const int x = 8 * (q % 2), y = 8 * (q / 2);
        // At most 64 * 255 = 16320, which fits 16 bits.
        quarters[q] = uint16_t(SadPlain(current + 16 * y + x, window + pitch * y + x, pitch, 8));
        sum += quarters[q];
    }
    return sum;
}

uint32_t h264e_sad16x16_sse2(uint16_t* quarters, const uint8_t* current, const uint8_t* window,
                             int pitch) {
    uint32_t sum = 0;
    for (int half = 0; half < 2; ++half) {
        __m128i sad = _mm_setzero_si128();
        // The pointers run on from the upper half into the lower one and aren't reset.
        for (int y = 0; y < 8; ++y, current += 16, window += pitch) {
            sad = _mm_add_epi32(sad, _mm_sad_epu8(Load16(current), Load16(window)));
        }
        // _mm_sad_epu8 keeps columns 0 to 7 and 8 to 15 in separate lanes, which are the left and
        // right quarters of this half.
        quarters[2 * half] = uint16_t(LowSum(sad));
        quarters[2 * half + 1] = uint16_t(HighSum(sad));
        sum += quarters[2 * half] + quarters[2 * half + 1];
    }
    return sum;
}

h264e_cross_sad h264e_cross_sad16x16_plain(const uint8_t* current, const uint8_t* window,
                                           int pitch) {
    return CrossPlain(current, window, pitch, 16);
}
h264e_cross_sad h264e_cross_sad8x8_plain(const uint8_t* current, const uint8_t* window, int pitch) {
    return CrossPlain(current, window, pitch, 8);
}
h264e_cross_sad h264e_cross_sad16x16_sse2(const uint8_t* current, const uint8_t* window,
                                          int pitch) {
    return CrossSse2<16>(current, window, pitch);
}
h264e_cross_sad h264e_cross_sad8x8_sse2(const uint8_t* current, const uint8_t* window, int pitch) {
    return CrossSse2<8>(current, window, pitch);
}
