/*
 * Measures the resampler with pure tones: Sine makes one, Convert sends it through tResampler in
 * uneven blocks, and LevelDb tells how much of a frequency is left, where 0 dB is the amplitude of
 * 16000 that Sine uses by default. Further tests compare the output with that of two separate
 * filters, drive it into clipping and copy its state. tResampler::Create takes rates in tenths of
 * a hertz, so 160000 is 16 kHz. The last test covers tRateConverter, which takes rate codes
 * instead.
 */
#include "dsp/resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "base/rate_codes.h"
#include "dsp/rate_converter.h"
#include "support/two_filter_resampler.h"

namespace {

std::vector<int16_t> Sine(double hz, double rate, size_t count, double amplitude = 16000) {
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; ++i)
        samples[i] =
            int16_t(std::lround(amplitude * std::sin(2 * std::numbers::pi * hz * i / rate)));
    return samples;
}

// Over whole seconds, so that every whole frequency fits exactly.
double LevelDb(std::span<const int16_t> samples, double hz, double rate) {
    // Correlating with both a cosine and a sine makes the phase irrelevant; twice the length of
    // the two sums over the count is the amplitude. The 1e-9 keeps the logarithm finite, at -180
    // dB, when nothing is found.
    double re = 0, im = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double angle = 2 * std::numbers::pi * hz * i / rate;
        re += samples[i] * std::cos(angle);
        im += samples[i] * std::sin(angle);
    }
    return 20 * std::log10(2 * std::hypot(re, im) / samples.size() / 16000 + 1e-9);
}

// One second of the tone, after half a second to settle.
std::vector<int16_t> Convert(double hz, uint32_t from, uint32_t to) {
    const auto in = Sine(hz, from, from * 3 / 2);
    const auto resampler = tResampler::Create(from * 10, to * 10);
    std::vector<int16_t> out(resampler->MaxOutput(in.size()));
    size_t written = 0;
    // Uneven blocks: the split must not matter.
    for (size_t at = 0, n = 1; at < in.size(); at += n, n = n % 441 + 40) {
        n = std::min(n, in.size() - at);
        written +=
            resampler->Process(std::span(in).subspan(at, n), std::span(out).subspan(written));
    }
    EXPECT_NEAR(double(written), to * 1.5, 1);
    out.resize(written);
    out.erase(out.begin(), out.end() - to);
    return out;
}

TEST(Resampler, KeepsSpeechAndDropsWhatTheLowerRateCannotHold) {
    EXPECT_NEAR(LevelDb(Convert(1000, 16000, 8000), 1000, 8000), 0, 0.1);
    EXPECT_NEAR(LevelDb(Convert(3400, 16000, 8000), 3400, 8000), -0.14, 0.05);
    // At 8000 Hz a tone of 5000 Hz would fold down to 8000 - 5000 = 3000 Hz, so that is where to
    // look. -80 dB is an amplitude of 1.6.
    EXPECT_LT(LevelDb(Convert(5000, 16000, 8000), 3000, 8000), -80);

    struct {
        uint32_t from, to;
    } const ratios[] = {{8000, 16000},  {16000, 48000}, {48000, 16000},
                        {44100, 16000}, {16000, 44100}, {22050, 8000}};
    for (const auto [from, to] : ratios) {
        SCOPED_TRACE(testing::Message() << from << " to " << to);
        const auto out = Convert(1000, from, to);
        EXPECT_NEAR(LevelDb(out, 1000, to), 0, 0.1);
        // A sine of amplitude A has a mean power of A * A / 2, so the root of twice the mean is
        // 16000 if the tone is all there is.
        double power = 0;
        for (const int16_t x : out) power += double(x) * x;
        // Nothing but the tone: no images, no clicks between blocks.
        EXPECT_NEAR(std::sqrt(2 * power / out.size()), 16000, 200);
    }
}

TEST(Resampler, OneFilterSoundsLikeTheTwoItIsMadeOf) {
    const std::vector<int16_t> sine = Sine(2900, 48000, 4800);
    std::vector<float> in(sine.size());
    // The added ramp runs 0, 7919, 7838 and so on, which brings in many frequencies besides the
    // sine. The sum stays below 0.74, well within full scale.
    for (size_t i = 0; i < in.size(); ++i) in[i] = (sine[i] + float(i * 7919 % 8000)) / 32768;
    struct {
        uint32_t from, to;
    } const ratios[] = {{48000, 16000}, {16000, 8000}, {44100, 16000}, {48000, 44100}};
    for (const auto [from, to] : ratios) {
        const auto resampler = tResampler::Create(from * 10, to * 10);
        std::vector<float> out(resampler->MaxOutput(in.size()));
        out.resize(resampler->ProcessFloat(in, out));
        const std::vector<float> expected = TwoFilterResampler(from, to).Process(in);
        ASSERT_EQ(out.size(), expected.size());
        for (size_t i = 0; i < out.size(); ++i)
            ASSERT_NEAR(out[i], expected[i], 1e-5) << from << " to " << to << ", " << i;
    }
}

TEST(Resampler, ClipsInsteadOfWrapping) {
    std::vector<int16_t> square(16000);
    // A filter overshoots at the edges of a square wave, and at full scale that goes past 16 bits.
    // Wrapping would show as a jump of about 65535 between neighbours.
    for (size_t i = 0; i < square.size(); ++i) square[i] = i / 20 % 2 ? 32767 : -32768;
    for (const uint32_t to : {8000u, 48000u}) {
        const auto resampler = tResampler::Create(160000, to * 10);
        std::vector<int16_t> out(resampler->MaxOutput(square.size()));
        ASSERT_EQ(resampler->Process(square, out), out.size());
        for (size_t i = 500; i + 1 < out.size(); ++i)  // a wrap jumps over the whole range
            ASSERT_LT(std::abs(out[i] - out[i + 1]), 60000) << i;
    }
}

TEST(Resampler, RefusesRateZero) {
    EXPECT_FALSE(tResampler::Create(0, 80000));
    EXPECT_FALSE(tResampler::Create(80000, 0));
}

TEST(Resampler, CopiedStateGoesOnAlike) {
    const auto in = Sine(700, 16000, 960);
    const auto first = tResampler::Create(160000, 441000),
               second = tResampler::Create(160000, 441000);
    std::vector<int16_t> a(3000), b(3000);
    first->Process(in, a);
    second->CopyState(*first);
    // Overwrites what the first pass left in a. 960 * 441 / 160 is a whole number, 2646, so both
    // passes fill the same stretch and the rest of a and b stays zero.
    first->Process(in, a);
    second->Process(in, b);
    EXPECT_EQ(a, b);
}

TEST(RateConverter, CopiesAtEqualRatesAndKeepsItsSettingsWhenRefused) {
    tRateConverter converter;
    const auto in = Sine(700, 16000, 320);
    std::vector<int16_t> out(320);
    EXPECT_EQ(converter.Process(in, out), 320u);
    EXPECT_EQ(in, out);

    ASSERT_TRUE(converter.SetRates(ZEL_RATE_16000, ZEL_RATE_8000));
    EXPECT_FLOAT_EQ(converter.Ratio(), 2.0f);
    EXPECT_FALSE(converter.SetRates(77, ZEL_RATE_8000));
    EXPECT_EQ(converter.InputRate(), uint32_t{ZEL_RATE_16000});
    EXPECT_EQ(converter.Process(in, out), 160u);

    // Reset keeps the rates, so 320 samples still make 160, but it has to forget the tone: a tail
    // of it would show in the silence.
    converter.Reset();
    const std::vector<int16_t> silence(320);
    EXPECT_EQ(converter.Process(silence, out), 160u);
    EXPECT_EQ(std::vector(out.begin(), out.begin() + 160), std::vector<int16_t>(160));
}

}  // namespace
