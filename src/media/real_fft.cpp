/*
 * Gets the spectrum of 256 real samples from a complex transform of half that size, with even
 * samples as real parts and odd ones as imaginary parts. RealFft256 loads the points in
 * bit-reversed order, Transform combines them in place, and a last pass separates the two
 * interleaved spectra and joins them into the final bins. The tables are built on the first call
 * and only read afterwards.
 */
#include "media/real_fft.h"

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <numbers>

namespace {

constexpr size_t kPoints = 128;  // two samples go into each

using tPoint = std::complex<float>;

struct tTables {
    tTables() {
        for (size_t k = 0; k < kPoints; ++k) {
            const double angle = -std::numbers::pi * double(k) / kPoints;
            turns[k] = {float(std::cos(angle)), float(std::sin(angle))};
            uint8_t reversed = 0;
            // Mirrors the seven bits of k, so 1 becomes 64 and 3 becomes 96. Loaded in this order,
            // the points leave Transform in natural order.
            for (size_t bit = 0; bit < 7; ++bit) reversed |= (k >> bit & 1) << (6 - bit);
            order[k] = reversed;
        }
    }
    std::array<tPoint, kPoints> turns;  // steps of 1/256 of a turn
    std::array<uint8_t, kPoints> order;
};

// The operator of std::complex also repairs infinities, which costs more than the product.
tPoint Multiply(tPoint a, tPoint b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

void Transform(std::span<tPoint, kPoints> points, const tTables& tables) {
    for (size_t half = 1; half < kPoints; half *= 2) {
        // Spreads the table over each block size: with half at 64, step is 2 and the last index
        // used is 126.
        const size_t step = kPoints / half;
        for (size_t start = 0; start < kPoints; start += 2 * half) {
            for (size_t k = 0; k < half; ++k) {
                tPoint& a = points[start + k];
                tPoint& b = points[start + k + half];
                const tPoint turned = Multiply(b, tables.turns[k * step]);
                b = a - turned;
                a += turned;
            }
        }
    }
}

}  // namespace

void RealFft256(std::span<const float, 256> samples, std::span<std::complex<float>, 128> bins) {
    static const tTables tables;
    for (size_t k = 0; k < kPoints; ++k) {
        const size_t from = tables.order[k];
        bins[k] = {samples[2 * from], samples[2 * from + 1]};
    }
    Transform(bins, tables);

    // Each pair of bins k and 128 - k holds the spectra of the even and the odd samples.
    bins[0] = {bins[0].real() + bins[0].imag(), bins[0].real() - bins[0].imag()};
    for (size_t k = 1; k <= kPoints / 2; ++k) {
        // Both bins are copied before either is written. At k = 64 they are the same bin, and both
        // writes give it the same value.
        const tPoint a = bins[k], b = std::conj(bins[kPoints - k]);
        const tPoint even = 0.5f * (a + b);
        const tPoint difference = a - b;
        const tPoint odd{0.5f * difference.imag(), -0.5f * difference.real()};
        const tPoint turned = Multiply(odd, tables.turns[k]);
        bins[k] = even + turned;
        bins[kPoints - k] = std::conj(even - turned);
    }
}
