#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

// The 16- and 32-bit operators on which G.729 is defined, under the names that it gives them.
// "Qn" after a figure means that it is scaled by 2^n.
namespace g729 {

constexpr int16_t Sat16(int32_t x) {
    return static_cast<int16_t>(std::clamp(x, -32768, 32767));
}
constexpr int32_t Sat32(int64_t x) {
    return static_cast<int32_t>(std::clamp<int64_t>(x, INT32_MIN, INT32_MAX));
}

constexpr int16_t add(int16_t a, int16_t b) {
    return Sat16(a + b);
}
constexpr int16_t sub(int16_t a, int16_t b) {
    return Sat16(a - b);
}
constexpr int16_t negate(int16_t a) {
    return Sat16(-a);
}
constexpr int16_t abs_s(int16_t a) {
    return Sat16(a < 0 ? -a : a);
}
constexpr int16_t mult(int16_t a, int16_t b) {
    return Sat16((a * b) >> 15);
}
constexpr int16_t mult_r(int16_t a, int16_t b) {
    return Sat16((a * b + 0x4000) >> 15);
}

constexpr int32_t L_add(int32_t a, int32_t b) {
    return Sat32(int64_t{a} + b);
}
constexpr int32_t L_sub(int32_t a, int32_t b) {
    return Sat32(int64_t{a} - b);
}
constexpr int32_t L_abs(int32_t a) {
    return a < 0 ? L_sub(0, a) : a;
}
constexpr int32_t L_mult(int16_t a, int16_t b) {
    return Sat32(int64_t{2} * a * b);
}
constexpr int32_t L_mac(int32_t acc, int16_t a, int16_t b) {
    return L_add(acc, L_mult(a, b));
}
constexpr int32_t L_msu(int32_t acc, int16_t a, int16_t b) {
    return L_sub(acc, L_mult(a, b));
}

constexpr int32_t L_deposit_h(int16_t a) {
    return int32_t{a} << 16;
}
constexpr int16_t extract_h(int32_t a) {
    return static_cast<int16_t>(a >> 16);
}
constexpr int16_t extract_l(int32_t a) {
    return static_cast<int16_t>(a);
}
constexpr int16_t L_round(int32_t a) {
    return extract_h(L_add(a, 0x8000));
}

// A negative count shifts the other way. Left shifts saturate.
constexpr int32_t L_shl(int32_t a, int count) {
    if (count <= 0) return a >> std::min(-count, 31);
    return Sat32(int64_t{a} << std::min(count, 32));
}
constexpr int32_t L_shr(int32_t a, int count) {
    return L_shl(a, -count);
}
constexpr int16_t shl(int16_t a, int count) {
    if (count <= 0) return static_cast<int16_t>(a >> std::min(-count, 15));
    return Sat16(int32_t{a} << std::min(count, 15));
}
constexpr int16_t shr(int16_t a, int count) {
    return shl(a, -count);
}

// Right shifts that round to the nearest.
constexpr int32_t L_shr_r(int32_t a, int count) {
    if (count <= 0) return L_shl(a, -count);
    if (count > 31) return 0;
    return (a >> count) + ((a >> (count - 1)) & 1);
}
constexpr int16_t shr_r(int16_t a, int count) {
    if (count <= 0) return shl(a, -count);
    return static_cast<int16_t>(L_shr_r(a, count));
}

// Left shifts that bring a number to full scale; 0 for 0.
constexpr int norm_l(int32_t a) {
    return a ? std::countl_zero(static_cast<uint32_t>(a < 0 ? ~a : a)) - 1 : 0;
}
constexpr int norm_s(int16_t a) {
    return a ? norm_l(a) - 16 : 0;
}

// a / b in Q15, for 0 <= a <= b and b above 0.
constexpr int16_t div_s(int16_t a, int16_t b) {
    return a >= b ? int16_t{32767} : static_cast<int16_t>((int32_t{a} << 15) / b);
}

// A 32-bit number as a high word and the next 15 bits, which is how it is multiplied.
struct tDouble {
    int16_t hi = 0;
    int16_t lo = 0;
};
constexpr tDouble L_Extract(int32_t a) {
    return {extract_h(a), static_cast<int16_t>((a >> 1) & 0x7FFF)};
}
constexpr int32_t L_Comp(tDouble a) {
    return L_deposit_h(a.hi) + 2 * a.lo;
}
constexpr int32_t Mpy_32_16(tDouble a, int16_t b) {
    return L_mac(L_mult(a.hi, b), mult(a.lo, b), 1);
}
constexpr int32_t Mpy_32(tDouble a, tDouble b) {
    return L_mac(L_mac(L_mult(a.hi, b.hi), mult(a.hi, b.lo), 1), mult(a.lo, b.hi), 1);
}

// L_num / denom in Q31, for 0 <= L_num < denom and a denominator at full scale.
int32_t Div_32(int32_t L_num, tDouble denom);

// Exponent and fraction (Q15) of the logarithm to base 2; 0 for a number that isn't above 0.
struct tLog2 {
    int16_t exponent;
    int16_t fraction;
};
tLog2 Log2(int32_t L_x);

int32_t Pow2(int exponent, int16_t fraction);

// 1 / sqrt(L_x) in Q30.
int32_t Inv_sqrt(int32_t L_x);

int16_t Random(int16_t& seed);

// Sizes that encoder and decoder share.
constexpr int kOrder = 10;     // of the linear prediction
constexpr int kFrame = 80;     // samples
constexpr int kSubframe = 40;  // samples
constexpr int kMinLag = 20;
constexpr int kMaxLag = 143;
constexpr int kExcHistory = 154;  // the longest lag and half an interpolation filter

using tLsp = std::array<int16_t, kOrder>;      // Q15, or LSFs in Q13
using tLpc = std::array<int16_t, kOrder + 1>;  // Q12
using tSubframe = std::array<int16_t, kSubframe>;

constexpr tLsp kInitialLsp = {30000, 26000, 21000, 15000, 8000, 0, -8000, -15000, -21000, -26000};

constexpr int16_t kMinSharpening = 3277;   // 0.2 in Q14
constexpr int16_t kMaxSharpening = 13017;  // 0.795
constexpr int16_t kNoiseSeed = 11111;

}  // namespace g729
