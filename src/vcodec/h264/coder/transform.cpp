/*
 * Computes in plain integers the H.264 forward transform of residual blocks, and the Hadamard
 * transforms that take DC values towards their levels and back. Blocks lie 16 coefficients apart,
 * so coef[16 * i] is the DC value of block i. Coefficients are stored column by column, and the
 * luma DC functions transpose the grid of blocks in the same way.
 */
#include "vcodec/h264/coder/transform.h"

#include "vcodec/h264/coder/macroblock.h"

namespace {

struct tFour {
    int a, b, c, d;
};

constexpr tFour Forward(int a, int b, int c, int d) {
    const int s0 = a + d, s1 = b + c, d0 = a - d, d1 = b - c;
    return {s0 + s1, 2 * d0 + d1, s0 - s1, d0 - 2 * d1};
}

// The matrix is symmetric and gives four times the identity when applied twice, so one function
// serves both directions.
constexpr tFour Hadamard(int a, int b, int c, int d) {
    return {a + b + c + d, a + b - c - d, a - b - c + d, a - b + c - d};
}

template <tFour Transform(int, int, int, int)>
void Transform4x4(int (&m)[16]) {
    for (int i = 0; i < 16; i += 4) {
        const tFour r = Transform(m[i], m[i + 1], m[i + 2], m[i + 3]);
        m[i] = r.a, m[i + 1] = r.b, m[i + 2] = r.c, m[i + 3] = r.d;
    }
    for (int i = 0; i < 4; ++i) {
        const tFour r = Transform(m[i], m[i + 4], m[i + 8], m[i + 12]);
        m[i] = r.a, m[i + 4] = r.b, m[i + 8] = r.c, m[i + 12] = r.d;
    }
}

}  // namespace

void h264e_residual_dct4x4_plain(int16_t* coef, const uint8_t* source, const uint8_t* prediction,
                                 int source_pitch, int prediction_pitch, int rows, int columns) {
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            const uint8_t* s = source + 4 * (row * source_pitch + column);
            const uint8_t* p = prediction + 4 * (row * prediction_pitch + column);
            int m[16];
            for (int i = 0; i < 16; ++i) {
                m[i] = s[i / 4 * source_pitch + i % 4] - p[i / 4 * prediction_pitch + i % 4];
            }
            Transform4x4<Forward>(m);
            // Transposes: coef[1] is m[4], the lowest vertical frequency. A flat residual of 3
            // gives 48 in coef[0] and zeros elsewhere.
            for (int i = 0; i < 16; ++i) coef[i] = int16_t(m[i % 4 * 4 + i / 4]);
            coef += 16;
        }
    }
}

void h264e_luma_dc_hadamard(int16_t* dc, const int16_t* coef) {
    int m[16];
    for (int i = 0; i < 16; ++i) m[i % 4 * 4 + i / 4] = coef[16 * i];
    Transform4x4<Hadamard>(m);
    // The halving also keeps the result within 16 bits: differences of 255 make 4080 in each block
    // and 65280 in sum, stored as 32640.
    for (int k = 0; k < 16; ++k) dc[k] = int16_t((m[kZigzag[k]] + 1) >> 1);
}

// Needs no halving to fit, as four times 4080 is 16320.
void h264e_chroma_dc_hadamard(int16_t* dc, const int16_t* coef) {
    for (int plane = 0; plane < 2; ++plane, dc += 4, coef += 64) {
        const int a = coef[0], b = coef[16], c = coef[32], d = coef[48];
        dc[0] = int16_t(a + b + c + d);
        dc[1] = int16_t(a - b + c - d);
        dc[2] = int16_t(a + b - c - d);
        dc[3] = int16_t(a - b - c + d);
    }
}

void h264e_luma_dc_inverse(int16_t* coef, const int32_t* dc, int shift) {
    int m[16];
    for (int k = 0; k < 16; ++k) m[kZigzag[k]] = dc[k];
    Transform4x4<Hadamard>(m);
    const int half = shift > 0 ? 1 << (shift - 1) : 0;
    for (int i = 0; i < 16; ++i) {
        const int value = (m[i % 4 * 4 + i / 4] + half) >> std::max(shift, 0);
        // The 32 is the rounding for the inverse transform's last shift, so nothing may add it
        // again. With a shift of 2, a sum of 10 becomes (10 + 2) >> 2 = 3 and is stored as 35.
        coef[16 * i] = int16_t(value + 32);
    }
}

void h264e_chroma_dc_inverse(int16_t* coef, const int32_t* dc, int shift) {
    for (int plane = 0; plane < 2; ++plane, dc += 4, coef += 64) {
        const int a = dc[0], b = dc[1], c = dc[2], d = dc[3];
        const int values[4] = {a + b + c + d, a - b + c - d, a + b - c - d, a - b - c + d};
        for (int i = 0; i < 4; ++i) {
            // Rounds down, unlike luma: with a shift of 1, a sum of 7 becomes 3.
            coef[16 * i] = int16_t((values[i] >> std::max(shift, 0)) + 32);
        }
    }
}
