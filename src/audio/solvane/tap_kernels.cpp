/*
 * Provides the two inner loops of an adaptive filter over complex taps: a dot product with the
 * conjugated history, and the addition of the history times a factor to the taps. Each has a plain
 * form and an SSE2 form that takes four taps at a time and wraps on overflow in the same way. The
 * SSE2 forms need a number of taps divisible by four, and all need a history at least as long as
 * the taps.
 */
#include "audio/solvane/tap_kernels.h"

#include "platform/sse2.h"

namespace slv {

namespace {

constexpr int kRounding = 1 << 14;

__m128i Load(const Complex16* from) {
    // The unaligned load lets a span start at any element.
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

// (re, im) to (im, re) in every lane.
__m128i SwapParts(__m128i x) {
    // The right shift must be the logical one, or the sign of a negative upper part would spill
    // over the other.
    return _mm_or_si128(_mm_slli_epi32(x, 16), _mm_srli_epi32(x, 16));
}

int32_t SumLanes(__m128i x) {
    // Adds the upper two lanes to the lower two, then neighbours, so that lane 0 holds the total.
    x = _mm_add_epi32(x, _mm_shuffle_epi32(x, _MM_SHUFFLE(1, 0, 3, 2)));
    x = _mm_add_epi32(x, _mm_shuffle_epi32(x, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_cvtsi128_si32(x);
}

}  // namespace

Complex32 TapDotPlain(std::span<const Complex16> history, std::span<const Complex16> taps) {
    uint32_t re = 0;
    uint32_t im = 0;
    for (size_t i = 0; i < taps.size(); ++i) {
        const Complex16 h = history[i];
        const Complex16 w = taps[i];
        // Each product fits into 32 bits, but two of -32768 squared already sum to 2^31, so the
        // sums are unsigned and wrap.
        re += static_cast<uint32_t>(h.re * w.re) + static_cast<uint32_t>(h.im * w.im);
        im += static_cast<uint32_t>(h.re * w.im) - static_cast<uint32_t>(h.im * w.re);
    }
    return {static_cast<int32_t>(2 * re), static_cast<int32_t>(2 * im)};
}

Complex32 TapDot(std::span<const Complex16> history, std::span<const Complex16> taps) {
    const __m128i realParts = _mm_set1_epi32(0xFFFF);
    __m128i re = _mm_setzero_si128();
    __m128i im = _mm_setzero_si128();
    for (size_t i = 0; i < taps.size(); i += 4) {
        const __m128i h = Load(&history[i]);
        const __m128i w = Load(&taps[i]);
        const __m128i swapped = SwapParts(w);
        // Multiplies the parts pairwise and adds them, which is h.re * w.re + h.im * w.im for each
        // tap.
        re = _mm_add_epi32(re, _mm_madd_epi16(h, w));
        // Two products rather than one with a negated factor, which -32768 doesn't have.
        im = _mm_add_epi32(im, _mm_madd_epi16(_mm_and_si128(h, realParts), swapped));
        im = _mm_sub_epi32(im, _mm_madd_epi16(_mm_andnot_si128(realParts, h), swapped));
    }
    return {static_cast<int32_t>(2 * static_cast<uint32_t>(SumLanes(re))),
            static_cast<int32_t>(2 * static_cast<uint32_t>(SumLanes(im)))};
}

void TapUpdatePlain(std::span<const Complex16> history, std::span<Complex16> taps,
                    Complex16 factor) {
    for (size_t i = 0; i < taps.size(); ++i) {
        const Complex16 h = history[i];
        // Rounds the Q15 product to the nearest: a history of 16384 and a factor of 8192, both
        // real, add 4096 to the tap.
        const int32_t re = WrapAdd(WrapSub(h.re * factor.re, h.im * factor.im), kRounding) >> 15;
        const int32_t im = WrapAdd(WrapAdd(h.re * factor.im, h.im * factor.re), kRounding) >> 15;
        // The tap wraps rather than saturates, as _mm_add_epi16 does in TapUpdate.
        taps[i].re = static_cast<int16_t>(taps[i].re + re);
        taps[i].im = static_cast<int16_t>(taps[i].im + im);
    }
}

void TapUpdate(std::span<const Complex16> history, std::span<Complex16> taps, Complex16 factor) {
    const __m128i realParts = _mm_set1_epi32(0xFFFF);
    const __m128i rounding = _mm_set1_epi32(kRounding);
    // The real part goes through uint16_t so that its sign bits don't overwrite the imaginary
    // half.
    const __m128i g = _mm_set1_epi32(static_cast<int32_t>(static_cast<uint16_t>(factor.re) |
                                                          static_cast<uint32_t>(factor.im) << 16));
    const __m128i swapped = SwapParts(g);
    for (size_t i = 0; i < taps.size(); i += 4) {
        const __m128i h = Load(&history[i]);
        // Masking leaves one part of each pair at zero, so each multiply-add yields a single
        // product, and the two can be subtracted.
        __m128i re = _mm_sub_epi32(_mm_madd_epi16(_mm_and_si128(h, realParts), g),
                                   _mm_madd_epi16(_mm_andnot_si128(realParts, h), g));
        __m128i im = _mm_madd_epi16(h, swapped);
        re = _mm_srai_epi32(_mm_add_epi32(re, rounding), 15);
        im = _mm_srai_epi32(_mm_add_epi32(im, rounding), 15);
        // Packs both results into 16-bit pairs by dropping the upper bits; a saturating pack would
        // differ from TapUpdatePlain on overflow.
        const __m128i step = _mm_or_si128(_mm_and_si128(re, realParts), _mm_slli_epi32(im, 16));
        auto* to = reinterpret_cast<__m128i*>(&taps[i]);
        _mm_storeu_si128(to, _mm_add_epi16(_mm_loadu_si128(to), step));
    }
}

}  // namespace slv
