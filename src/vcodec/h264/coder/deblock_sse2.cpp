/*
 * Smooths block edges 8 lines at a time with SSE2, using the same formulas as the plain filters.
 * EightLines loads the samples around an edge as 16-bit lanes, one lane per line, runs a filter on
 * them and stores them again unless the filter reports that no line passed its tests. Since lines
 * of one call can differ in outcome, the filters compute results for all lanes and choose by mask.
 * The kernels turn segment strengths into lane limits, and h264e_deblock_plane calls them for each
 * edge.
 */
#include "vcodec/h264/coder/deblock_plane.h"
#include "vcodec/h264/coder/sse2.h"

namespace {

using tLimits = h264e_deblock_limits;

// 8 lines across an edge, as 16-bit values: p3 to p0, then q0 to q3.
struct tLines {
    // p0 is v[3] and q0 is v[4]. With a `Read` below 4 the outer entries are unset or still bytes,
    // so a filter must not use them.
    __m128i v[8];
};

__m128i Fixed(int value) {
    return _mm_set1_epi16(int16_t(value));
}
// A lane that passes is all ones, which is also -1. Widened bytes differ by at most 255, so 16
// bits are enough.
inline __m128i Below(__m128i a, __m128i b, __m128i limit) {
    return _mm_cmpgt_epi16(limit, Abs16(_mm_sub_epi16(a, b)));
}
// Expects a limit of 0 or more: with -1 the result is 1, so FilterLuma8 masks such lanes out.
inline __m128i Within(__m128i value, __m128i limit) {
    return _mm_max_epi16(_mm_min_epi16(value, limit), _mm_sub_epi16(_mm_setzero_si128(), limit));
}
inline __m128i Select(__m128i mask, __m128i a, __m128i b) {
    return _mm_or_si128(_mm_and_si128(mask, a), _mm_andnot_si128(mask, b));
}
template <class... Rest>
__m128i Sum(__m128i first, Rest... rest) {
    ((first = _mm_add_epi16(first, rest)), ...);
    return first;
}
__m128i Twice(__m128i v) {
    return _mm_add_epi16(v, v);
}

inline __m128i Filtered(const tLines& l, const tLimits& limits) {
    const __m128i beta = Fixed(limits.beta);
    return _mm_and_si128(Below(l.v[3], l.v[4], Fixed(limits.alpha)),
                         _mm_and_si128(Below(l.v[2], l.v[3], beta), Below(l.v[5], l.v[4], beta)));
}

// How far p0 and q0 move towards each other.
inline __m128i Delta(const tLines& l, __m128i tc) {
    const __m128i sum = Sum(_mm_slli_epi16(_mm_sub_epi16(l.v[4], l.v[3]), 2),
                            _mm_sub_epi16(l.v[2], l.v[5]), Fixed(4));
    return Within(_mm_srai_epi16(sum, 3), tc);
}

// `outer` to `inner` lie on one side of the edge; the mean is that of both samples at it.
inline __m128i MoveSecond(__m128i outer, __m128i second, __m128i mean, __m128i tc0, __m128i mask) {
    const __m128i change =
        _mm_srai_epi16(_mm_sub_epi16(_mm_add_epi16(outer, mean), Twice(second)), 1);
    return _mm_add_epi16(second, _mm_and_si128(mask, Within(change, tc0)));
}

// `tc0` is negative in lines that stay as they are.
inline bool FilterLuma8(tLines& l, const tLimits& limits, __m128i tc0) {
    // A tc0 of 0 still takes part, because smooth sides can raise the limit for p0 and q0.
    const __m128i mask = _mm_and_si128(Filtered(l, limits), _mm_cmpgt_epi16(tc0, Fixed(-1)));
    if (_mm_movemask_epi8(mask) == 0) return false;
    const __m128i beta = Fixed(limits.beta);
    const __m128i smooth_p = _mm_and_si128(mask, Below(l.v[1], l.v[3], beta));
    const __m128i smooth_q = _mm_and_si128(mask, Below(l.v[6], l.v[4], beta));
    // Mask lanes are -1, so subtracting them adds one for each smooth side: a tc0 of 1 becomes 3
    // if both are smooth.
    const __m128i tc = _mm_sub_epi16(_mm_sub_epi16(tc0, smooth_p), smooth_q);
    // Delta reads p1 and q1, so it must come before MoveSecond replaces them.
    const __m128i delta = _mm_and_si128(mask, Delta(l, tc));
    const __m128i mean = _mm_avg_epu16(l.v[3], l.v[4]);
    l.v[2] = MoveSecond(l.v[1], l.v[2], mean, tc0, smooth_p);
    l.v[5] = MoveSecond(l.v[6], l.v[5], mean, tc0, smooth_q);
    // The sums may leave 0 to 255; the saturating pack in EightLines clips them.
    l.v[3] = _mm_add_epi16(l.v[3], delta);
    l.v[4] = _mm_sub_epi16(l.v[4], delta);
    return true;
}

// One side of the strong filter, from the edge outwards; `o0` and `o1` are the other side's.
inline void SmoothSide(__m128i& s0, __m128i& s1, __m128i& s2, __m128i s3, __m128i o0, __m128i o1,
                       __m128i mask, __m128i smooth) {
    // This sum is part of all three strong results. With 60 on this side and 68 on the other it is
    // 188, and s0, s1 and s2 become 63, 62 and 61. The results are all computed before the first
    // assignment, since they need the old samples.
    const __m128i near = Sum(s0, s1, o0);
    const __m128i strong0 = _mm_srli_epi16(Sum(Twice(near), s2, o1, Fixed(4)), 3);
    const __m128i strong1 = _mm_srli_epi16(Sum(near, s2, Fixed(2)), 2);
    const __m128i strong2 =
        _mm_srli_epi16(Sum(Twice(_mm_add_epi16(s3, s2)), s2, near, Fixed(4)), 3);
    const __m128i weak0 = _mm_srli_epi16(Sum(Twice(s1), s0, o1, Fixed(2)), 2);
    // `smooth` lies within `mask`, so a lane takes the strong value, else the weak one, else its
    // old one.
    s0 = Select(smooth, strong0, Select(mask, weak0, s0));
    s1 = Select(smooth, strong1, s1);
    s2 = Select(smooth, strong2, s2);
}

inline bool FilterLumaStrong8(tLines& l, const tLimits& limits) {
    const __m128i mask = Filtered(l, limits);
    if (_mm_movemask_epi8(mask) == 0) return false;
    const __m128i beta = Fixed(limits.beta);
    const __m128i close =
        _mm_and_si128(mask, Below(l.v[3], l.v[4], Fixed((limits.alpha >> 2) + 2)));
    const __m128i smooth_p = _mm_and_si128(close, Below(l.v[1], l.v[3], beta));
    const __m128i smooth_q = _mm_and_si128(close, Below(l.v[6], l.v[4], beta));
    // The first call overwrites p0 and p1, which the second needs as they were.
    const __m128i p0 = l.v[3], p1 = l.v[2], q0 = l.v[4], q1 = l.v[5];
    SmoothSide(l.v[3], l.v[2], l.v[1], l.v[0], q0, q1, mask, smooth_p);
    SmoothSide(l.v[4], l.v[5], l.v[6], l.v[7], p0, p1, mask, smooth_q);
    return true;
}

inline bool FilterChroma8(tLines& l, const tLimits& limits, __m128i tc) {
    const __m128i mask = Filtered(l, limits);
    if (_mm_movemask_epi8(mask) == 0) return false;
    const __m128i delta = _mm_and_si128(mask, Delta(l, tc));
    l.v[3] = _mm_add_epi16(l.v[3], delta);
    l.v[4] = _mm_sub_epi16(l.v[4], delta);
    return true;
}

inline bool FilterChromaStrong8(tLines& l, const tLimits& limits) {
    const __m128i mask = Filtered(l, limits);
    if (_mm_movemask_epi8(mask) == 0) return false;
    const __m128i p0 = l.v[3], p1 = l.v[2], q0 = l.v[4], q1 = l.v[5], two = Fixed(2);
    l.v[3] = Select(mask, _mm_srli_epi16(Sum(Twice(p1), p0, q1, two), 2), p0);
    l.v[4] = Select(mask, _mm_srli_epi16(Sum(Twice(q1), q0, p1, two), 2), q0);
    return true;
}

inline void Transpose8x8(__m128i (&r)[8]) {  // rows of 8 bytes
    const __m128i a = _mm_unpacklo_epi8(r[0], r[1]), b = _mm_unpacklo_epi8(r[2], r[3]);
    const __m128i c = _mm_unpacklo_epi8(r[4], r[5]), d = _mm_unpacklo_epi8(r[6], r[7]);
    const __m128i ab0 = _mm_unpacklo_epi16(a, b), ab1 = _mm_unpackhi_epi16(a, b);
    const __m128i cd0 = _mm_unpacklo_epi16(c, d), cd1 = _mm_unpackhi_epi16(c, d);
    // Each vector holds two columns, the even one in its lower half. The upper halves left in the
    // even outputs do not disturb a second transposition, which starts from lower halves only.
    const __m128i columns[4] = {_mm_unpacklo_epi32(ab0, cd0), _mm_unpackhi_epi32(ab0, cd0),
                                _mm_unpacklo_epi32(ab1, cd1), _mm_unpackhi_epi32(ab1, cd1)};
    for (int i = 0; i < 4; ++i) {
        r[2 * i] = columns[i];
        r[2 * i + 1] = _mm_unpackhi_epi64(columns[i], columns[i]);
    }
}

// Takes 8 lines across an edge out of the plane, `Read` samples on each side of it, and puts back
// those that `filter` may have changed, if it says so: `Changed` on each side.
template <int Read, int Changed, class Filter>
void EightLines(uint8_t* q, ptrdiff_t step, ptrdiff_t along, Filter filter) {
    tLines lines;
    __m128i(&v)[8] = lines.v;
    // With a step other than 1 the edge is horizontal, and one load takes the same row of all 8
    // lines. This relies on `along` being 1.
    if (step != 1) {
        for (int i = 4 - Read; i < 4 + Read; ++i) v[i] = Widen(Load8(q + (i - 4) * step));
        if (!filter(lines)) return;
        for (int i = 4 - Changed; i < 4 + Changed; ++i) {
            Store8(q + (i - 4) * step, _mm_packus_epi16(v[i], v[i]));
        }
        return;
    }

    // At a vertical edge each load is one line, with 4 samples on each side whatever `Read` is.
    // Transposing makes them p3 to q3.
    for (int i = 0; i < 8; ++i) v[i] = Load8(q - 4 + i * along);
    Transpose8x8(v);
    for (int i = 4 - Read; i < 4 + Read; ++i) v[i] = Widen(v[i]);
    if (!filter(lines)) return;
    // Only the strong luma filter gets here. It reads 4 samples a side, so all eight vectors are
    // widened and ready to pack.
    if (Changed > 2) {
        for (__m128i& row : v) row = _mm_packus_epi16(row, row);
        Transpose8x8(v);
        for (int i = 0; i < 8; ++i) Store8(q - 4 + i * along, v[i]);
        return;
    }
    // The inner four of each line.
    const __m128i p = _mm_packus_epi16(v[2], v[3]), r = _mm_packus_epi16(v[4], v[5]);
    // Pairs p1 with p0 and q0 with q1, line by line. Interleaving the pairs gives p1 p0 q0 q1 for
    // four lines per vector. If just one sample a side changed, p1 and q1 go back with their old
    // values.
    const __m128i left = _mm_unpacklo_epi8(p, _mm_unpackhi_epi64(p, p));
    const __m128i right = _mm_unpacklo_epi8(r, _mm_unpackhi_epi64(r, r));
    __m128i four = _mm_unpacklo_epi16(left, right);
    for (int i = 0; i < 8; ++i, four = _mm_srli_si128(four, 4)) {
        if (i == 4) four = _mm_unpackhi_epi16(left, right);
        Store4(q - 2 + i * along, four);
    }
}

struct tSse2Luma {
    static constexpr int kSize = 16;
    static void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* bs,
                     const tLimits& limits) {
        for (int half = 0; half < 2; ++half, q += 8 * along, bs += 2) {
            // h264e_deblock_strengths sets 4 for a whole edge at once, so the first segment speaks
            // for both.
            if (bs[0] == 4) {
                EightLines<4, 3>(q, step, along,
                                 [&](tLines& lines) { return FilterLumaStrong8(lines, limits); });
            } else if (bs[0] | bs[1]) {
                // Strength 0 needs -1 here, as a limit of 0 still filters.
                const auto tc0 = [&](int strength) {
                    return int16_t(strength == 0 ? -1 : limits.tc0[strength - 1]);
                };
                const int16_t a = tc0(bs[0]), b = tc0(bs[1]);
                const __m128i limit = _mm_setr_epi16(a, a, a, a, b, b, b, b);
                EightLines<3, 2>(q, step, along,
                                 [&](tLines& lines) { return FilterLuma8(lines, limits, limit); });
            }
        }
    }
};

struct tSse2Chroma {
    static constexpr int kSize = 8;
    static void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* bs,
                     const tLimits& limits) {
        if (bs[0] == 4) {
            EightLines<2, 1>(q, step, along,
                             [&](tLines& lines) { return FilterChromaStrong8(lines, limits); });
            return;
        }
        int16_t tc[4];
        // Here 0 can stand for an unfiltered segment: it clamps the change to 0, and filtered
        // segments have at least 1.
        for (int s = 0; s < 4; ++s) tc[s] = int16_t(bs[s] == 0 ? 0 : limits.tc0[bs[s] - 1] + 1);
        const __m128i limit =
            _mm_setr_epi16(tc[0], tc[0], tc[1], tc[1], tc[2], tc[2], tc[3], tc[3]);
        EightLines<2, 1>(q, step, along,
                         [&](tLines& lines) { return FilterChroma8(lines, limits, limit); });
    }
};

}  // namespace

void h264e_deblock_luma_sse2(h264e_context& ctx) {
    h264e_deblock_plane<tSse2Luma>(ctx, ctx.recon.Luma()).Run();
}

void h264e_deblock_chroma_sse2(h264e_context& ctx) {
    h264e_deblock_plane<tSse2Chroma>(ctx, ctx.recon.Cb()).Run();
    h264e_deblock_plane<tSse2Chroma>(ctx, ctx.recon.Cr()).Run();
}
