#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

// Saturating fixed-point arithmetic of the echo canceller. Q15 values are 16 bits wide, Q31 values
// 32; "16.16" has the integer in the upper half.
namespace slv {

struct Complex16 {
    int16_t re = 0;
    int16_t im = 0;
    bool operator==(const Complex16&) const = default;
};

struct Complex32 {
    int32_t re = 0;
    int32_t im = 0;
    bool operator==(const Complex32&) const = default;
};

constexpr int32_t Sat32(int64_t x) {
    return static_cast<int32_t>(std::clamp<int64_t>(x, INT32_MIN, INT32_MAX));
}
constexpr int16_t Sat16(int64_t x) {
    return static_cast<int16_t>(std::clamp<int64_t>(x, INT16_MIN, INT16_MAX));
}
constexpr int16_t Round16(int32_t x) {
    return Sat16((int64_t{x} + 0x8000) >> 16);
}

constexpr int16_t MulQ15(int16_t a, int16_t b) {
    return Sat16((int32_t{a} * b + 0x4000) >> 15);
}
constexpr int32_t MulQ31(int32_t a, int32_t b) {
    return Sat32(int64_t{a} * b >> 31);
}

constexpr int32_t ShiftLeft(int32_t x, int shift) {
    return shift < 0 ? x >> -shift : Sat32(int64_t{x} << shift);
}

constexpr int32_t Q31(double x) {
    return Sat32(static_cast<int64_t>(x * 2147483648.0));
}

// Twice the squared magnitude: the form in which the canceller compares powers.
constexpr int64_t Power(Complex16 x) {
    return 2 * (int64_t{x.re} * x.re + int64_t{x.im} * x.im);
}
constexpr Complex16 Round16(Complex32 x) {
    return {Round16(x.re), Round16(x.im)};
}

// Sums that may wrap.
constexpr int32_t WrapAdd(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
constexpr int32_t WrapSub(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

constexpr int Magnitude(int16_t x) {
    return std::min(x < 0 ? -int{x} : int{x}, 32767);
}

// The loudest sample of late: it halves in half a second at 16 kHz.
constexpr uint16_t FollowPeak(uint16_t peak, std::span<const int16_t> samples) {
    for (const int16_t sample : samples) {
        peak = static_cast<uint16_t>(std::max<int>(Magnitude(sample), peak * 65530u >> 16));
    }
    return peak;
}

// f64 to 16 bits, truncated.
constexpr int16_t Clip16(double x) {
    if (x >= 32767.0) return 32767;
    if (x <= -32767.0) return -32768;
    return static_cast<int16_t>(x);
}

}  // namespace slv
