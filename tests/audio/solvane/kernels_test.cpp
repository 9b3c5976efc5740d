/*
 * Runs the signal kernels next to simpler forms of the same calculation. The tap kernels and the
 * voicing detector must give exactly what their plain forms give, on the same input and from the
 * same starting state. The transforms may round, so they are held to within 50 of a direct sum in
 * double precision.
 */
#include <gtest/gtest.h>

#include <complex>
#include <numbers>
#include <random>
#include <vector>

#include "audio/solvane/fft.h"
#include "audio/solvane/room.h"
#include "audio/solvane/tap_kernels.h"
#include "audio/solvane/voicing_detector.h"

using slv::Complex16;
using slv::Complex32;

namespace {

// Full scale, with more of both ends than chance would give.
std::vector<Complex16> RandomTaps(size_t count, uint32_t seed) {
    std::mt19937 random(seed);
    // The low three bits choose and the high sixteen give the value: x = 8 makes -32768, x = 9
    // makes 32767, and 0x1234000A makes 0x1234, or 4660.
    const auto part = [&] {
        const uint32_t x = random();
        if (x % 8 == 0) return int16_t{-32768};
        return x % 8 == 1 ? int16_t{32767} : static_cast<int16_t>(x >> 16);
    };
    std::vector<Complex16> taps(count);
    for (Complex16& tap : taps) tap = {part(), part()};
    return taps;
}

}  // namespace

TEST(SlvKernels, TheTapKernelsAgreeBitByBit) {
    const Complex16 one[] = {{1, 0}};
    const Complex16 i[] = {{0, 1}};
    // 1 times i is i, and the kernel gives twice the product, so the imaginary part is 2. Its plus
    // sign shows that the second factor is not conjugated.
    EXPECT_EQ(slv::TapDotPlain(one, i), (Complex32{0, 2}));

    for (uint32_t seed = 0; seed < 50; ++seed) {
        const size_t taps = seed % 2 ? 32 : 128;
        const std::vector<Complex16> history = RandomTaps(taps, seed);
        std::vector<Complex16> plain = RandomTaps(taps, seed + 1000);
        // The updates work in place, so the copy has to be made before either of them runs.
        std::vector<Complex16> vector = plain;
        EXPECT_EQ(slv::TapDot(history, plain), slv::TapDotPlain(history, plain));
        const Complex16 factor = RandomTaps(1, seed + 2000)[0];
        slv::TapUpdatePlain(history, plain, factor);
        slv::TapUpdate(history, vector, factor);
        EXPECT_EQ(vector, plain);
    }
}

TEST(SlvKernels, TheVoicingDetectorsFormsAgreeBitByBit) {
    const Sound speech = MakeSpeech(2, 3000);
    for (const uint32_t rate : {8000u, 16000u}) {
        tVoicingDetector plain;
        tVoicingDetector vector;
        plain.Init(rate, 500, 1);
        vector.Init(rate, 500, 1);
        int voiced = 0;
        for (size_t i = 0; i + 32 <= speech.size(); i += 32) {
            const std::span block = std::span(speech).subspan(i, 32);
            voiced += plain.Process(block, tVoicingDetector::CorrelatePlain);
            vector.Process(block, tVoicingDetector::CorrelateVector);
            ASSERT_EQ(vector.GetVoicing(), plain.GetVoicing()) << i;
        }
        // Two detectors that find nothing would agree as well, so more than 20 of the 1000 blocks
        // must be voiced.
        EXPECT_GT(voiced, 20);
    }
}

TEST(SlvKernels, TransformsAreThoseOfTheTextbook) {
    const auto check = [](auto& transform, auto values) {
        const size_t size = values.size();
        std::mt19937 random(1);
        for (Complex32& x : values) {
            // Shifted down to 24 bits, so that 128 values add up without overflow: each part of
            // the sum stays within 2^30 times the root of 2, about 1.52e9, which fits an int32_t.
            x = {static_cast<int32_t>(random()) >> 8, static_cast<int32_t>(random()) >> 8};
        }
        const auto original = values;
        transform(values);
        for (size_t k = 0; k < size; ++k) {
            std::complex<double> sum = 0;
            for (size_t i = 0; i < size; ++i) {
                const double angle =
                    -2 * std::numbers::pi * static_cast<double>(k * i) / static_cast<double>(size);
                sum +=
                    std::complex<double>(original[i].re, original[i].im) * std::polar(1.0, angle);
            }
            EXPECT_NEAR(values[k].re, sum.real(), 50) << k;
            EXPECT_NEAR(values[k].im, sum.imag(), 50) << k;
        }
    };
    check(slv::Fft128, std::array<Complex32, 128>{});
    check(slv::Fft16, std::array<Complex32, 16>{});
}
