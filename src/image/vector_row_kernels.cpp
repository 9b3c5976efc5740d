/*
 * Provides the row kernels for x86-64 processors with AVX2, gathered at the end in
 * kVectorRowKernels. The target attribute permits these instructions function by function, so the
 * table may be used only where the processor has AVX2. Kernels handle full vectors and hand what
 * is left, at the offset reached, to their counterparts in kPlainRowKernels; a change in rounding
 * has to be made in both, or the ends of rows would differ. Unpacking, packing and byte shuffles
 * work within 128-bit halves, which explains the order of the loads and the permutes before
 * stores.
 */
#if defined(__x86_64__)

#include <immintrin.h>

#include "image/row_kernels.h"

// Pixels are handled 32 at a time; each half of a vector holds 16 neighbours. What is left of a row
// takes the plain form.

#define VECTOR_CODE __attribute__((target("avx2")))

namespace {

constexpr uint32_t kGroup = 32;

VECTOR_CODE inline __m128i Load16(const uint8_t* bytes) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
}

VECTOR_CODE inline __m256i Load32(const uint8_t* bytes) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes));
}

VECTOR_CODE inline void Store32(uint8_t* out, __m256i bytes) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), bytes);
}

// Byte shuffles look up within each half separately, so both halves need the same table.
VECTOR_CODE inline __m256i Twice(__m128i half) {
    return _mm256_broadcastsi128_si256(half);
}

// Fills each 32-bit lane with `first` in the low word and `second` in the high one, as the
// multiply-and-add of word pairs expects. The cast keeps a negative `first` from spreading its
// sign into the upper word: Pair(-1, 2) is 0x0002FFFF.
VECTOR_CODE inline __m256i Pair(int16_t first, int16_t second) {
    return _mm256_set1_epi32(static_cast<uint16_t>(first) | int32_t{second} * 65536);
}

// 32 pixels' worth of one channel's chroma term, cut in whole parts and 10 fraction bits so that
// the sums with luma fit 16 bits.
struct tChromaTerm {
    __m256i whole, fraction;
};

// uv0 and uv1 hold U and V in alternating words, so one multiply-and-add gives u * U + v * V for
// each chroma sample. The arithmetic shift rounds down and the mask keeps the remainder, so whole
// * 1024 + fraction is exact for negative sums too: -1500 becomes -2 and 548. Packing brings the
// 16 samples back into order.
VECTOR_CODE inline tChromaTerm Term(const tYuvToRgb::tTerm& term, __m256i uv0, __m256i uv1) {
    const __m256i weights = Pair(term.u, term.v), offset = _mm256_set1_epi32(term.offset);
    const __m256i low = _mm256_set1_epi32(1023);
    const __m256i a = _mm256_add_epi32(_mm256_madd_epi16(uv0, weights), offset);
    const __m256i b = _mm256_add_epi32(_mm256_madd_epi16(uv1, weights), offset);
    return {_mm256_packs_epi32(_mm256_srai_epi32(a, 10), _mm256_srai_epi32(b, 10)),
            _mm256_packs_epi32(_mm256_and_si256(a, low), _mm256_and_si256(b, low))};
}

// With Y * luma = Y * 1024 + Y * rest: clamp(Y + whole + ((Y * rest + fraction) >> 10)).
VECTOR_CODE inline __m256i Channel(const tChromaTerm& chroma, const __m256i y[2],
                                   const __m256i rest[2]) {
    __m256i sum[2];
    for (int half = 0; half < 2; ++half) {
        // Each chroma sample serves two neighbouring pixels, so its word is doubled. The low and
        // high unpacking match the way the luma bytes were widened.
        const auto spread = [half](__m256i v) VECTOR_CODE {
            return half == 0 ? _mm256_unpacklo_epi16(v, v) : _mm256_unpackhi_epi16(v, v);
        };
        // The shift is unsigned, so Y * rest + fraction has to stay within 0 to 65535. This holds
        // for a luma factor from 1024 to 1276. With Y 100, factor 1192, whole -2 and fraction 548,
        // the carry is (16800 + 548) >> 10 = 16 and the result 100 - 2 + 16 = 114.
        const __m256i carry =
            _mm256_srli_epi16(_mm256_add_epi16(rest[half], spread(chroma.fraction)), 10);
        sum[half] = _mm256_add_epi16(_mm256_add_epi16(y[half], spread(chroma.whole)), carry);
    }
    // Saturating to unsigned bytes does the clamping, and the two inputs fall back into pixel
    // order.
    return _mm256_packus_epi16(sum[0], sum[1]);
}

// Byte i of the result is byte i / 3 of channel i % 3.
VECTOR_CODE inline void StorePixels(uint8_t* out, const __m256i channel[3]) {
    // An index with its top bit set yields a 0 byte, so the three shuffled channels can simply be
    // ORed together.
    constexpr char _ = -128;
    const __m128i shuffles[3][3] = {
        {_mm_setr_epi8(0, _, _, 1, _, _, 2, _, _, 3, _, _, 4, _, _, 5),
         _mm_setr_epi8(_, 0, _, _, 1, _, _, 2, _, _, 3, _, _, 4, _, _),
         _mm_setr_epi8(_, _, 0, _, _, 1, _, _, 2, _, _, 3, _, _, 4, _)},
        {_mm_setr_epi8(_, _, 6, _, _, 7, _, _, 8, _, _, 9, _, _, 10, _),
         _mm_setr_epi8(5, _, _, 6, _, _, 7, _, _, 8, _, _, 9, _, _, 10),
         _mm_setr_epi8(_, 5, _, _, 6, _, _, 7, _, _, 8, _, _, 9, _, _)},
        {_mm_setr_epi8(_, 11, _, _, 12, _, _, 13, _, _, 14, _, _, 15, _, _),
         _mm_setr_epi8(_, _, 11, _, _, 12, _, _, 13, _, _, 14, _, _, 15, _),
         _mm_setr_epi8(10, _, _, 11, _, _, 12, _, _, 13, _, _, 14, _, _, 15)}};
    __m256i part[3];
    for (int i = 0; i < 3; ++i) {
        part[i] =
            _mm256_or_si256(_mm256_or_si256(_mm256_shuffle_epi8(channel[0], Twice(shuffles[i][0])),
                                            _mm256_shuffle_epi8(channel[1], Twice(shuffles[i][1]))),
                            _mm256_shuffle_epi8(channel[2], Twice(shuffles[i][2])));
    }
    // Each part holds 16 bytes for pixels 0 to 15 in its low half and 16 for pixels 16 to 31 in
    // its high half. The permutes write the three low halves first, then the three high ones.
    Store32(out, _mm256_permute2x128_si256(part[0], part[1], 0x20));
    Store32(out + 32, _mm256_permute2x128_si256(part[2], part[0], 0x30));
    Store32(out + 64, _mm256_permute2x128_si256(part[1], part[2], 0x31));
}

VECTOR_CODE void YuvToRgb(const tYuvToRgb& how, const tYuvRows<const uint8_t>& in,
                          const std::array<uint8_t*, 2>& out, uint32_t width) {
    const __m256i zero = _mm256_setzero_si256();
    const __m256i lumaRest = _mm256_set1_epi16(static_cast<int16_t>(how.luma - 1024));
    uint32_t x = 0;
    for (; x + kGroup <= width; x += kGroup) {
        const __m256i u = _mm256_cvtepu8_epi16(Load16(in.u + x / 2));
        const __m256i v = _mm256_cvtepu8_epi16(Load16(in.v + x / 2));
        const __m256i uv0 = _mm256_unpacklo_epi16(u, v), uv1 = _mm256_unpackhi_epi16(u, v);
        // The chroma terms are worked out once and used for both rows, which share one row of U
        // and V.
        const tChromaTerm terms[3] = {Term(how.channel[0], uv0, uv1),
                                      Term(how.channel[1], uv0, uv1),
                                      Term(how.channel[2], uv0, uv1)};
        // The second output row may be null, and then only one row is converted.
        for (int row = 0; row < 2 && out[row]; ++row) {
            const __m256i luma = Load32(in.y[row] + x);
            const __m256i y[2] = {_mm256_unpacklo_epi8(luma, zero),
                                  _mm256_unpackhi_epi8(luma, zero)};
            const __m256i rest[2] = {_mm256_mullo_epi16(y[0], lumaRest),
                                     _mm256_mullo_epi16(y[1], lumaRest)};
            const __m256i channels[3] = {Channel(terms[0], y, rest), Channel(terms[1], y, rest),
                                         Channel(terms[2], y, rest)};
            StorePixels(out[row] + size_t{x} * 3, channels);
        }
    }
    if (x == width) return;
    // A null second row must stay null, or the plain kernel would take it for a real one.
    const auto after = [](auto* row, uint32_t bytes) { return row ? row + bytes : row; };
    kPlainRowKernels.yuvToRgb(how, {{in.y[0] + x, after(in.y[1], x)}, in.u + x / 2, in.v + x / 2},
                              {out[0] + size_t{x} * 3, after(out[1], x * 3)}, width - x);
}

// Four neighbours in each half: their first two bytes as pairs, and the third with a 0.
struct tPixels {
    __m256i first, third;
};

// Takes four pixels from `quarter * 12` and the four that lie 16 pixels further on, so the four
// quarters cover 32 pixels with neighbours kept in the same half.
VECTOR_CODE inline tPixels LoadPixels(const uint8_t* row, int quarter) {
    constexpr char _ = -128;
    // The last four are read from 4 bytes earlier, so as not to read past them.
    const int early = quarter == 3 ? 4 : 0;
    const uint8_t* from = row + quarter * 12 - early;
    const __m256i bytes =
        _mm256_inserti128_si256(_mm256_castsi128_si256(Load16(from)), Load16(from + 48), 1);
    const __m128i first = _mm_setr_epi8(0, _, 1, _, 3, _, 4, _, 6, _, 7, _, 9, _, 10, _);
    const __m128i third = _mm_setr_epi8(2, _, _, _, 5, _, _, _, 8, _, _, _, 11, _, _, _);
    // The shuffle indices move along with the earlier read. The marker for a 0 byte becomes -124,
    // which still has its top bit set. Quarter 3 thus reads bytes 32 to 47 and 80 to 95, ending
    // exactly with the group's 96 bytes.
    const __m128i shift = _mm_set1_epi8(static_cast<char>(early));
    return {_mm256_shuffle_epi8(bytes, Twice(_mm_add_epi8(first, shift))),
            _mm256_shuffle_epi8(bytes, Twice(_mm_add_epi8(third, shift)))};
}

// Gives one 32-bit weighted sum per pixel; the third byte is paired with a 0 to fit the same
// instruction.
VECTOR_CODE inline __m256i Weigh(const std::array<int16_t, 3>& weights, const tPixels& pixels) {
    return _mm256_add_epi32(_mm256_madd_epi16(pixels.first, Pair(weights[0], weights[1])),
                            _mm256_madd_epi16(pixels.third, Pair(weights[2], 0)));
}

VECTOR_CODE inline __m256i Luma(const std::array<int16_t, 3>& weights, const tPixels pixels[4]) {
    // The weights have 10 fraction bits: 16 * 1024 adds the base of 16 and 512 rounds to the
    // nearest value.
    const __m256i offset = _mm256_set1_epi32(16 * 1024 + 512);
    __m256i y[4];
    for (int i = 0; i < 4; ++i)
        y[i] = _mm256_srai_epi32(_mm256_add_epi32(Weigh(weights, pixels[i]), offset), 10);
    return _mm256_packus_epi16(_mm256_packs_epi32(y[0], y[1]), _mm256_packs_epi32(y[2], y[3]));
}

VECTOR_CODE inline __m256i Chroma(const std::array<int16_t, 3>& weights, const tPixels sums[4]) {
    // Each sum covers 2x2 pixels, so it has 2 more bits than luma and is shifted by 12. 128 * 4096
    // adds the centre, and 2047 is just below half, so a tie rounds down: a sum of 2048 gives 128,
    // not 129.
    const __m256i offset = _mm256_set1_epi32(128 * 4096 + 2047);
    __m256i pairs[2];
    for (int i = 0; i < 2; ++i) {
        const __m256i sum =
            _mm256_hadd_epi32(Weigh(weights, sums[i * 2]), Weigh(weights, sums[i * 2 + 1]));
        pairs[i] = _mm256_srai_epi32(_mm256_add_epi32(sum, offset), 12);
    }
    return _mm256_packs_epi32(pairs[0], pairs[1]);
}

VECTOR_CODE void RgbToYuv(const tRgbToYuv& how, const std::array<const uint8_t*, 2>& in,
                          const tYuvRows<uint8_t>& out, uint32_t width) {
    uint32_t x = 0;
    for (; x + kGroup <= width; x += kGroup) {
        tPixels upper[4], lower[4], sums[4];
        for (int i = 0; i < 4; ++i) {
            upper[i] = LoadPixels(in[0] + size_t{x} * 3, i);
            lower[i] = LoadPixels(in[1] + size_t{x} * 3, i);
            // Sums of two bytes reach at most 510, so words hold them easily.
            sums[i] = {_mm256_add_epi16(upper[i].first, lower[i].first),
                       _mm256_add_epi16(upper[i].third, lower[i].third)};
        }
        Store32(out.y[0] + x, Luma(how.y, upper));
        Store32(out.y[1] + x, Luma(how.y, lower));
        // Packing leaves 8 bytes of U and 8 of V in turn. The permute swaps the middle two
        // quarters, so that U fills the low half and V the high one.
        const __m256i chroma = _mm256_permute4x64_epi64(
            _mm256_packus_epi16(Chroma(how.u, sums), Chroma(how.v, sums)), 0b11'01'10'00);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out.u + x / 2), _mm256_castsi256_si128(chroma));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out.v + x / 2),
                         _mm256_extracti128_si256(chroma, 1));
    }
    if (x == width) return;
    kPlainRowKernels.rgbToYuv(how, {in[0] + size_t{x} * 3, in[1] + size_t{x} * 3},
                              {{out.y[0] + x, out.y[1] + x}, out.u + x / 2, out.v + x / 2},
                              width - x);
}

VECTOR_CODE void PackYuy2(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out,
                          uint32_t width) {
    uint32_t x = 0;
    for (; x + kGroup <= width; x += kGroup) {
        const __m128i us = Load16(u + x / 2), vs = Load16(v + x / 2);
        const __m256i luma = Load32(y + x);
        // Puts U and V pairs for pixels 0 to 15 in the low half and for 16 to 31 in the high one,
        // to line up with the luma.
        const __m256i chroma =
            _mm256_set_m128i(_mm_unpackhi_epi8(us, vs), _mm_unpacklo_epi8(us, vs));
        const __m256i even = _mm256_unpacklo_epi8(luma, chroma);
        const __m256i odd = _mm256_unpackhi_epi8(luma, chroma);
        // `even` holds pixels 0 to 7 and 16 to 23, `odd` the others, so the low halves of both are
        // written before the high ones.
        Store32(out + x * 2, _mm256_permute2x128_si256(even, odd, 0x20));
        Store32(out + x * 2 + 32, _mm256_permute2x128_si256(even, odd, 0x31));
    }
    if (x < width)
        kPlainRowKernels.packYuy2(y + x, u + x / 2, v + x / 2, out + size_t{x} * 2, width - x);
}

VECTOR_CODE inline __m256i NarrowWords(const tNarrowing& how, __m256i samples) {
    // Scales the distance from the centre by its magnitude, so values above and below it round
    // alike. With centre 128, scale 224 and base 128, sample 0 gives 128 * 224 + 127 = 28799,
    // divided by 255 is 112, and 128 - 112 = 16.
    const __m256i distance = _mm256_sub_epi16(samples, _mm256_set1_epi16(how.centre));
    const __m256i product = _mm256_add_epi16(
        _mm256_mullo_epi16(_mm256_abs_epi16(distance), _mm256_set1_epi16(how.scale)),
        _mm256_set1_epi16(127));
    // Divides unsigned words by 255.
    const __m256i quotient =
        _mm256_srli_epi16(_mm256_add_epi16(_mm256_add_epi16(product, _mm256_set1_epi16(1)),
                                           _mm256_srli_epi16(product, 8)),
                          8);
    return _mm256_add_epi16(_mm256_sign_epi16(quotient, distance), _mm256_set1_epi16(how.base));
}

VECTOR_CODE void Narrow(const tNarrowing& how, const uint8_t* in, std::span<uint8_t> out) {
    const __m256i zero = _mm256_setzero_si256();
    size_t i = 0;
    for (; i + kGroup <= out.size(); i += kGroup) {
        const __m256i samples = Load32(in + i);
        Store32(&out[i],
                _mm256_packus_epi16(NarrowWords(how, _mm256_unpacklo_epi8(samples, zero)),
                                    NarrowWords(how, _mm256_unpackhi_epi8(samples, zero))));
    }
    kPlainRowKernels.narrow(how, in + i, out.subspan(i));
}

// Brings bytes together that belong to the same mean; of 3-byte pixels, four fill 12 bytes.
VECTOR_CODE inline __m128i PairShuffle(uint32_t pixelBytes) {
    constexpr char _ = -128;
    switch (pixelBytes) {
        case 3:
            return _mm_setr_epi8(0, 3, 1, 4, 2, 5, 6, 9, 7, 10, 8, 11, _, _, _, _);
        case 4:
            return _mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
        // Neighbouring bytes already form pairs here, which is right for samples of one byte only.
        default:
            return _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    }
}

VECTOR_CODE void Halve(const uint8_t* upper, const uint8_t* lower, uint32_t pixelBytes,
                       std::span<uint8_t> out) {
    const __m128i shuffle = PairShuffle(pixelBytes), ones = _mm_set1_epi8(1);
    const size_t used = pixelBytes == 3 ? 12 : 16;  // of the 16 bytes in a vector
    size_t i = 0;
    // The bytes that aren't used are still read and written: something must follow them.
    for (; i + 16 <= out.size(); i += used / 2) {
        // Multiplying by ones just adds the two bytes of each pair, giving words of up to 510.
        const auto pairs = [&](const uint8_t* row) VECTOR_CODE {
            return _mm_maddubs_epi16(_mm_shuffle_epi8(Load16(row + i * 2), shuffle), ones);
        };
        const __m128i sums = _mm_add_epi16(pairs(upper), pairs(lower));
        // Adding 2 rounds the mean of four to the nearest value: 1, 2, 2 and 2 give (7 + 2) >> 2 =
        // 2. TakeMeans rounds the same way, so both ways of halving once agree.
        const __m128i means = _mm_srli_epi16(_mm_add_epi16(sums, _mm_set1_epi16(2)), 2);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(&out[i]), _mm_packus_epi16(means, means));
    }
    kPlainRowKernels.halve(upper + i * 2, lower + i * 2, pixelBytes, out.subspan(i));
}

// Words of a pixel's neighbours, byte by byte side by side.
VECTOR_CODE inline __m128i NeighbourShuffle(uint32_t pixelBytes) {
    constexpr char _ = -128;
    return pixelBytes == 3 ? _mm_setr_epi8(0, _, 3, _, 1, _, 4, _, 2, _, 5, _, _, _, _, _)
                           : _mm_setr_epi8(0, _, 4, _, 1, _, 5, _, 2, _, 6, _, 3, _, 7, _);
}

VECTOR_CODE void WeighColumns(std::span<const uint8_t> row, std::span<const tBetween> pixels,
                              uint32_t pixelBytes, uint16_t* out) {
    size_t i = 0;
    if (pixelBytes >= 3) {
        const __m128i shuffle = NeighbourShuffle(pixelBytes);
        // Reads a pixel and its neighbour as 8 bytes from `left` and doesn't look at `right`, so
        // the two must lie next to each other. The check against the row's end also leaves the
        // last pixel, which has no neighbour, to the plain kernel. Samples of 1 or 2 bytes go
        // there altogether.
        for (; i < pixels.size() && pixels[i].left + 8 <= row.size(); ++i, out += pixelBytes) {
            const auto* both = reinterpret_cast<const __m128i*>(&row[pixels[i].left]);
            const __m128i words = _mm_shuffle_epi8(_mm_loadl_epi64(both), shuffle);
            const __m128i weights =
                _mm_set1_epi32(pixels[i].leftWeight | pixels[i].rightWeight << 16);
            const __m128i sums = _mm_madd_epi16(words, weights);
            // The weights add up to 256, so a sum is 65280 at most and packing doesn't clamp it.
            // Four words are written even for 3-byte pixels: the next pixel overwrites the fourth,
            // but after the last one `out` needs room for one more word.
            _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_packus_epi32(sums, sums));
        }
    }
    kPlainRowKernels.weighColumns(row, pixels.subspan(i), pixelBytes, out);
}

VECTOR_CODE inline __m256i Between(const uint16_t* upper, const uint16_t* lower, __m256i weights) {
    // The multiplication takes signed words: sums move down by 32768, the results back by 128.
    const __m256i sign = _mm256_set1_epi16(INT16_MIN), back = _mm256_set1_epi32(128);
    const __m256i a =
        _mm256_xor_si256(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(upper)), sign);
    const __m256i b =
        _mm256_xor_si256(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(lower)), sign);
    // With sums of 25600 and 51200 and a lower weight of 64, the shifted words are -7168 and
    // 18432. Weighed they give -196608, which is -3 after the shift by 16, and adding 128 gives
    // 125, a quarter of the way from 100 to 200. Fractions are cut off, not rounded.
    const __m256i even = _mm256_madd_epi16(_mm256_unpacklo_epi16(a, b), weights);
    const __m256i odd = _mm256_madd_epi16(_mm256_unpackhi_epi16(a, b), weights);
    return _mm256_packs_epi32(_mm256_add_epi32(_mm256_srai_epi32(even, 16), back),
                              _mm256_add_epi32(_mm256_srai_epi32(odd, 16), back));
}

VECTOR_CODE void WeighRows(const uint16_t* upper, const uint16_t* lower, uint32_t lowerWeight,
                           std::span<uint8_t> out) {
    const __m256i weights =
        Pair(static_cast<int16_t>(256 - lowerWeight), static_cast<int16_t>(lowerWeight));
    size_t i = 0;
    for (; i + kGroup <= out.size(); i += kGroup) {
        const __m256i bytes = _mm256_packus_epi16(Between(upper + i, lower + i, weights),
                                                  Between(upper + i + 16, lower + i + 16, weights));
        // Packing two results within halves leaves the middle two quarters swapped; this puts the
        // 32 bytes in order.
        Store32(&out[i], _mm256_permute4x64_epi64(bytes, 0b11'01'10'00));
    }
    kPlainRowKernels.weighRows(upper + i, lower + i, lowerWeight, out.subspan(i));
}

}  // namespace

// The entries are assigned by position, so their order must follow the members of tRowKernels.
// constinit makes the table ready before any initialisation at run time.
constinit const tRowKernels kVectorRowKernels{YuvToRgb, RgbToYuv,     PackYuy2, Narrow,
                                              Halve,    WeighColumns, WeighRows};

#endif
