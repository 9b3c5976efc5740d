/*
 * Turns the difference between source and prediction into 4x4 coefficients, and coefficients back
 * into pixels, with eight 16-bit lanes to a register. Both directions run one pass over four
 * registers, transpose, and run it again. Because blocks are kept column by column, neither needs
 * a second transposition.
 */
#include "vcodec/h264/coder/sse2.h"
#include "vcodec/h264/coder/transform.h"

namespace {

// Sums and differences stand in for the factors 1 and 2: the inputs 1, 2, 3, 4 give 10, -7, 0, -1.
// A pass grows values at most sixfold, so two take a difference of 255 to 9180, well within 16
// bits.
inline void Forward(__m128i (&r)[4]) {
    const __m128i s0 = _mm_add_epi16(r[0], r[3]), s1 = _mm_add_epi16(r[1], r[2]);
    const __m128i d0 = _mm_sub_epi16(r[0], r[3]), d1 = _mm_sub_epi16(r[1], r[2]);
    r[0] = _mm_add_epi16(s0, s1);
    r[1] = _mm_add_epi16(_mm_add_epi16(d0, d0), d1);
    r[2] = _mm_sub_epi16(s0, s1);
    r[3] = _mm_sub_epi16(d0, _mm_add_epi16(d1, d1));
}

inline void Inverse(__m128i (&r)[4]) {
    const __m128i e = _mm_add_epi16(r[0], r[2]), f = _mm_sub_epi16(r[0], r[2]);
    const __m128i g = _mm_sub_epi16(_mm_srai_epi16(r[1], 1), r[3]);
    const __m128i h = _mm_add_epi16(r[1], _mm_srai_epi16(r[3], 1));
    r[0] = _mm_add_epi16(e, h);
    r[1] = _mm_add_epi16(f, g);
    r[2] = _mm_sub_epi16(f, g);
    r[3] = _mm_sub_epi16(e, h);
}

// One or two blocks side by side.
template <int Blocks>
void Residual(int16_t* coef, const uint8_t* source, const uint8_t* prediction, int source_pitch,
              int prediction_pitch) {
    const auto load = [](const uint8_t* p) { return Widen(Blocks == 2 ? Load8(p) : Load4(p)); };
    __m128i r[4];
    for (int y = 0; y < 4; ++y) {
        r[y] =
            _mm_sub_epi16(load(source + y * source_pitch), load(prediction + y * prediction_pitch));
    }
    Forward(r);
    TransposePairs4x4(r);
    Forward(r);
    // After the second pass each register holds a column of coefficients, the first block in its
    // low half and the second in its high half.
    Store16(coef, _mm_unpacklo_epi64(r[0], r[1]));
    Store16(coef + 8, _mm_unpacklo_epi64(r[2], r[3]));
    if (Blocks == 2) {
        Store16(coef + 16, _mm_unpackhi_epi64(r[0], r[1]));
        Store16(coef + 24, _mm_unpackhi_epi64(r[2], r[3]));
    }
}

}  // namespace

void h264e_residual_dct4x4_sse2(int16_t* coef, const uint8_t* source, const uint8_t* prediction,
                                int source_pitch, int prediction_pitch, int rows, int columns) {
    for (int row = 0; row < rows; ++row) {
        const uint8_t* s = source + 4 * row * source_pitch;
        const uint8_t* p = prediction + 4 * row * prediction_pitch;
        int column = 0;
        for (; column + 2 <= columns; column += 2, coef += 32, s += 8, p += 8) {
            Residual<2>(coef, s, p, source_pitch, prediction_pitch);
        }
        // An odd last block is done alone, so that nothing right of it is read.
        if (column == columns) continue;
        Residual<1>(coef, s, p, source_pitch, prediction_pitch);
        coef += 16;
    }
}

void h264e_idct4x4_add(uint8_t* recon, int pitch, const int16_t* coef) {
    // Each register takes a column, so the first pass runs along the rows. The halvings in Inverse
    // round, so swapping the passes could change the result.
    __m128i r[4] = {Load8(coef), Load8(coef + 4), Load8(coef + 8), Load8(coef + 12)};
    Inverse(r);
    TransposePairs4x4(r);
    Inverse(r);
    for (int y = 0; y < 4; ++y, recon += pitch) {
        const __m128i sum = _mm_add_epi16(Widen(Load4(recon)), _mm_srai_epi16(r[y], 6));
        Store4(recon, _mm_packus_epi16(sum, sum));
    }
}

void h264e_idct4x4_dc_add(uint8_t* recon, int pitch, int dc) {
    // From 0 to 63 the shift leaves nothing to add, but -1 becomes -1 and must go on.
    if (dc >> 6 == 0) return;
    const __m128i change = _mm_set1_epi16(int16_t(dc >> 6));
    for (int y = 0; y < 4; ++y, recon += pitch) {
        const __m128i sum = _mm_add_epi16(Widen(Load4(recon)), change);
        Store4(recon, _mm_packus_epi16(sum, sum));
    }
}
