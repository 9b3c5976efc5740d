#include "codecs/g729/basic_op.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

// Between entries `i` and `i + 1` of a table, in Q31; `a` is the way between them in Q15.
int32_t Interpolate(const int16_t* table, int i, int16_t a) {
    return L_msu(L_deposit_h(table[i]), sub(table[i], table[i + 1]), a);
}

}  // namespace

int32_t Div_32(int32_t L_num, tDouble denom) {
    // One step of Newton's method from a 16-bit reciprocal.
    const int16_t approx = denom.hi <= 16383 ? int16_t{32767} : div_s(16383, denom.hi);
    const int32_t rest = L_sub(INT32_MAX, Mpy_32_16(denom, approx));
    const tDouble reciprocal = L_Extract(Mpy_32_16(L_Extract(rest), approx));
    return L_shl(Mpy_32(L_Extract(L_num), reciprocal), 2);
}

tLog2 Log2(int32_t L_x) {
    if (L_x <= 0) return {0, 0};
    const int shift = norm_l(L_x);
    const int32_t x = L_x << shift;  // 2^30 to 2^31
    const int16_t way = static_cast<int16_t>((x >> 10) & 0x7FFF);
    return {static_cast<int16_t>(30 - shift), extract_h(Interpolate(tablog, (x >> 25) - 32, way))};
}

int32_t Pow2(int exponent, int16_t fraction) {
    const int32_t x = fraction << 6;
    const int16_t way = static_cast<int16_t>((x >> 1) & 0x7FFF);
    return L_shr_r(Interpolate(tabpow, x >> 16, way), 30 - exponent);
}

int32_t Inv_sqrt(int32_t L_x) {
    if (L_x <= 0) return 0x3FFFFFFF;
    const int shift = norm_l(L_x), exponent = 30 - shift;
    int32_t x = L_x << shift;
    if (exponent % 2 == 0) x >>= 1;
    const int16_t way = static_cast<int16_t>((x >> 10) & 0x7FFF);
    return Interpolate(tabsqr, (x >> 25) - 16, way) >> (exponent / 2 + 1);
}

int16_t Random(int16_t& seed) {
    seed = static_cast<int16_t>(seed * 31821 + 13849);
    return seed;
}

}  // namespace g729
