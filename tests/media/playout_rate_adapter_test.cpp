/*
 * Runs tones, a ramp and silence through the adapter, which changes how long sound lasts but not
 * its pitch. Adapt feeds the input in pieces and joins the output, and the tests then look at its
 * length, pitch, joints and delay. The adapter keeps its state between calls, so a test can change
 * the speed halfway.
 */
#include "media/playout_rate_adapter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace {

std::vector<int16_t> Tone(double hz, double rate, size_t samples) {
    std::vector<int16_t> tone(samples);
    for (size_t i = 0; i < samples; ++i)
        tone[i] = int16_t(10000 * std::sin(2 * std::numbers::pi * hz * double(i) / rate));
    return tone;
}

std::vector<int16_t> Adapt(tPlayoutRateAdapter& adapter, const std::vector<int16_t>& in,
                           size_t piece) {
    std::vector<int16_t> all, out;
    for (size_t at = 0; at < in.size(); at += piece) {
        const std::span part = std::span(in).subspan(at, std::min(piece, in.size() - at));
        // Process needs room for the largest result, but only the samples it reports are kept.
        out.assign(adapter.MaxOutput(part.size()), 0);
        const size_t count = adapter.Process(part, out);
        all.insert(all.end(), out.begin(), out.begin() + count);
    }
    return all;
}

// The steepest step in a sine of amplitude 10000: a bad joint makes a larger one.
double SteepestStep(double hz, double rate) {
    // The slope of a sine is greatest where it crosses zero: 500 Hz at 16000 Hz gives about 1963
    // per sample.
    return 10000 * 2 * std::numbers::pi * hz / rate;
}

}  // namespace

TEST(PlayoutRateAdapter, NormalSpeedChangesNothing) {
    tPlayoutRateAdapter adapter(16000);
    const auto in = Tone(300, 16000, 3200);
    EXPECT_EQ(Adapt(adapter, in, 100), in);
}

TEST(PlayoutRateAdapter, OtherSpeedsChangeTheLengthAndKeepThePitch) {
    // A frame is 20 ms of input divided by the speed in percent, and comes out even: 320 * 100 /
    // 115 = 278.3 gives 278, but 160 * 100 / 115 = 139.1 gives 138. The speeds 30 and 250 are
    // expected to give 320, the same as normal speed.
    const struct {
        uint32_t rate, speed;
        size_t frame;
    } cases[] = {
        {16000, 115, 278}, {16000, 85, 376},  {8000, 115, 138},
        {8000, 85, 188},   {16000, 200, 160}, {16000, 50, 640},
        {48000, 70, 1370}, {16000, 30, 320},  {16000, 250, 320},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rate << " Hz at " << c.speed);
        tPlayoutRateAdapter adapter(c.rate);
        adapter.SetSpeed(c.speed);
        EXPECT_EQ(adapter.OutputFrame(), c.frame);

        const double hz = 500;
        // One second in pieces of 20 ms makes 50 pieces, hence 50 output frames exactly.
        const auto out = Adapt(adapter, Tone(hz, c.rate, c.rate), c.rate / 50);
        ASSERT_EQ(out.size(), 50 * c.frame);
        size_t rises = 0;
        double steepest = 0;
        for (size_t i = 1; i < out.size(); ++i) {
            // A tone rises through zero once in each period. At speed 115 the 13900 samples last
            // 0.869 s and hold about 434 rises, which is 500 Hz again.
            rises += out[i - 1] < 0 && out[i] >= 0;
            steepest = std::max(steepest, std::abs(double(out[i]) - out[i - 1]));
        }
        EXPECT_NEAR(double(rises) * c.rate / double(out.size()), hz, hz * 0.02);
        EXPECT_LT(steepest, SteepestStep(hz, c.rate) * 1.3);
    }
}

TEST(PlayoutRateAdapter, PlayingFasterLeavesNoDelayBehind) {
    std::vector<int16_t> in(9600);
    // Each sample is its own index, so the difference between the last values in and out is the
    // delay in samples.
    for (size_t i = 0; i < in.size(); ++i) in[i] = int16_t(i);
    for (size_t frames = 1; frames < 20; ++frames) {
        tPlayoutRateAdapter adapter(16000);
        adapter.SetSpeed(115);
        const auto fast = std::vector(in.begin(), in.begin() + std::ptrdiff_t(frames) * 320);
        Adapt(adapter, fast, 320);
        adapter.SetSpeed(100);
        const auto out = Adapt(adapter, std::vector(in.begin() + fast.size(), in.end()), 320);
        EXPECT_LE(in.back() - out.back(), 42) << frames;  // 3 ms
    }
}

TEST(PlayoutRateAdapter, WhatBeginsAnewHoldsNothingOld) {
    for (const uint32_t speed : {85, 115}) {
        tPlayoutRateAdapter adapter(16000);
        adapter.SetSpeed(speed);
        // 700 is 320 + 320 + 60, so the input stops inside a frame and Reset has something to
        // discard.
        Adapt(adapter, Tone(300, 16000, 700), 320);
        adapter.SetSpeed(100);
        adapter.Reset();
        const std::vector<int16_t> silence(640);
        EXPECT_EQ(Adapt(adapter, silence, 320), silence) << speed;
    }
}

TEST(PlayoutRateAdapter, SpeedMayChangeAtAnyTime) {
    tPlayoutRateAdapter adapter(8000);
    // 480 samples at 8000 Hz are three frames of 20 ms, so each speed should add three output
    // frames.
    const auto in = Tone(200, 8000, 480);
    size_t expected = 0, written = 0;
    for (const uint32_t speed :
         {50, 200, 85, 115, 100, 199, 51, 77, 64, 65, 100, 150, 50, 50, 200}) {
        adapter.SetSpeed(speed);
        expected += 3 * adapter.OutputFrame();
        written += Adapt(adapter, in, 480).size();
    }
    EXPECT_EQ(written, expected);
}
