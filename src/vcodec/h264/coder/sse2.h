#pragma once

#include <cstdint>
#include <cstring>

#include "platform/sse2.h"

// Short names for loads, stores and steps that the vector code shares. No alignment is needed.

inline __m128i Load16(const void* p) {
    return _mm_loadu_si128(static_cast<const __m128i*>(p));
}
inline __m128i Load8(const void* p) {
    return _mm_loadl_epi64(static_cast<const __m128i*>(p));
}
inline __m128i Load4(const void* p) {
    int32_t value;
    std::memcpy(&value, p, 4);
    return _mm_cvtsi32_si128(value);
}

inline void Store16(void* p, __m128i v) {
    _mm_storeu_si128(static_cast<__m128i*>(p), v);
}
inline void Store8(void* p, __m128i v) {
    _mm_storel_epi64(static_cast<__m128i*>(p), v);
}
inline void Store4(void* p, __m128i v) {
    const int32_t value = _mm_cvtsi128_si32(v);
    std::memcpy(p, &value, 4);
}

// The low 8 samples as 16-bit values.
inline __m128i Widen(__m128i samples) {
    return _mm_unpacklo_epi8(samples, _mm_setzero_si128());
}

inline __m128i Abs16(__m128i v) {
    return _mm_max_epi16(v, _mm_sub_epi16(_mm_setzero_si128(), v));
}
inline __m128i AbsDifference8(__m128i a, __m128i b) {
    return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}

// The halves of a sum of absolute differences.
inline uint32_t LowSum(__m128i sad) {
    return uint32_t(_mm_cvtsi128_si32(sad));
}
inline uint32_t HighSum(__m128i sad) {
    return LowSum(_mm_unpackhi_epi64(sad, sad));
}
inline uint32_t WholeSum(__m128i sad) {
    return LowSum(sad) + HighSum(sad);
}

// Rows of 4x4 blocks of 16-bit values: each register holds one row of two blocks.
inline void TransposePairs4x4(__m128i (&r)[4]) {
    const __m128i a = _mm_unpacklo_epi16(r[0], r[1]), b = _mm_unpacklo_epi16(r[2], r[3]);
    const __m128i c = _mm_unpackhi_epi16(r[0], r[1]), d = _mm_unpackhi_epi16(r[2], r[3]);
    const __m128i first01 = _mm_unpacklo_epi32(a, b), first23 = _mm_unpackhi_epi32(a, b);
    const __m128i second01 = _mm_unpacklo_epi32(c, d), second23 = _mm_unpackhi_epi32(c, d);
    r[0] = _mm_unpacklo_epi64(first01, second01);
    r[1] = _mm_unpackhi_epi64(first01, second01);
    r[2] = _mm_unpacklo_epi64(first23, second23);
    r[3] = _mm_unpackhi_epi64(first23, second23);
}
