/*
 * Transforms complex blocks with the radix-2 method: the values are put in bit-reversed order,
 * then stages of butterflies join ever longer halves, with tables made at the first call. Wrapping
 * or saturating arithmetic is chosen at compile time. Nothing is scaled, so magnitudes can double
 * in every stage, and 128 points need seven bits of headroom in the input.
 */
#include "audio/solvane/fft.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace slv {

namespace {

template <size_t N>
struct Tables {
    std::array<Complex32, N / 2> twiddles;  // exp(-2 pi i k / N), Q31
    std::array<uint8_t, N> reversed;

    Tables() {
        for (size_t k = 0; k < N / 2; ++k) {
            const double angle = 2 * std::numbers::pi * static_cast<double>(k) / N;
            twiddles[k] = {Sat32(std::llround(std::cos(angle) * 2147483648.0)),
                           Sat32(std::llround(-std::sin(angle) * 2147483648.0))};
        }
        reversed[0] = 0;
        for (size_t i = 1; i < N; ++i) {
            // Builds on the result for half the index: with N = 16, index 3 halves reversed[1] = 8
            // and adds 8, which gives 12.
            reversed[i] = static_cast<uint8_t>(reversed[i / 2] / 2 + (i % 2 ? N / 2 : 0));
        }
    }
};

struct Wrapping {
    static int32_t Add(int32_t a, int32_t b) { return WrapAdd(a, b); }
    static int32_t Sub(int32_t a, int32_t b) { return WrapSub(a, b); }
    static int32_t Narrow(int64_t x) { return static_cast<int32_t>(x); }
};

struct Saturating {
    static int32_t Add(int32_t a, int32_t b) { return Sat32(int64_t{a} + b); }
    static int32_t Sub(int32_t a, int32_t b) { return Sat32(int64_t{a} - b); }
    static int32_t Narrow(int64_t x) { return Sat32(x); }
};

template <typename Math>
void Butterfly(Complex32& a, Complex32& b, Complex32 turned) {
    // b goes first because it needs the old a; turned is a copy, since callers may pass b itself.
    b = {Math::Sub(a.re, turned.re), Math::Sub(a.im, turned.im)};
    a = {Math::Add(a.re, turned.re), Math::Add(a.im, turned.im)};
}

template <typename Math, size_t N>
void Transform(std::array<Complex32, N>& x) {
    static const Tables<N> tables;
    for (size_t i = 0; i < N; ++i) {
        // Swaps each pair once; without the comparison the second visit would undo the first.
        if (tables.reversed[i] > i) std::swap(x[i], x[tables.reversed[i]]);
    }
    for (size_t i = 0; i < N; i += 2) Butterfly<Math>(x[i], x[i + 1], x[i + 1]);
    for (size_t half = 2; half < N; half *= 2) {
        for (size_t start = 0; start < N; start += 2 * half) {
            // k = 0 needs no turn, and Q31 cannot hold 1, so multiplying would lose a little.
            Butterfly<Math>(x[start], x[start + half], x[start + half]);
            for (size_t k = 1; k < half; ++k) {
                // The last stage uses the whole table and shorter ones skip through it: N = 16
                // with half = 2 takes every fourth entry.
                const Complex32 w = tables.twiddles[k * (N / 2 / half)];
                const Complex32 b = x[start + half + k];
                const Complex32 turned = {
                    Math::Narrow((int64_t{b.re} * w.re >> 31) - (int64_t{b.im} * w.im >> 31)),
                    Math::Narrow((int64_t{b.re} * w.im >> 31) + (int64_t{b.im} * w.re >> 31))};
                Butterfly<Math>(x[start + k], x[start + half + k], turned);
            }
        }
    }
}

}  // namespace

void Fft128(std::array<Complex32, 128>& x) {
    Transform<Wrapping>(x);
}
void Fft16(std::array<Complex32, 16>& x) {
    Transform<Saturating>(x);
}

}  // namespace slv
