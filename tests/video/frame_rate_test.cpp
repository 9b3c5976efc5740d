/*
 * Feeds made-up times to the frame rate limiter and the frame rate meter and compares what they
 * say with tables of cases. Neither test waits for real time.
 */
#include <gtest/gtest.h>

#include "video/fps_meter.h"
#include "video/frame_rate_control.h"

TEST(FrameRateControl, TakesNoMoreThanTheTargetRate) {
    struct {
        uint32_t period;
        float target;
        int firstDrop, takenOf100;  // -1: none
    } const cases[] = {{33, 15, 24, 50}, {40, 10, 21, 40}, {100, 25, -1, 100}, {250, 4, -1, 100}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.period);
        tFrameRateControl control;
        control.SetFrameRate(c.target);
        // 256 ms before the 32-bit time starts over; at 33 ms a picture that happens at the ninth.
        uint32_t time = 0xFFFFFF00;  // wraps soon
        int firstDrop = -1, taken = 0;
        for (int i = 0; i < 300; ++i, time += c.period) {
            const bool accepted = control.Accept(time);
            if (!accepted && firstDrop < 0) firstDrop = i;
            // Counts the last hundred, when the limiter has settled: 25 pictures a second held to
            // 10 leave 40.
            if (i >= 200) taken += accepted;
        }
        EXPECT_EQ(firstDrop, c.firstDrop);
        EXPECT_NEAR(taken, c.takenOf100, 1);
        EXPECT_TRUE(control.Accept(time + 12'000)) << "after a pause";
    }
}

TEST(FpsMeter, CountsTicksAndBelievesOnlyCredibleRates) {
    struct {
        int ticks;
        float period, rate;  // ms; 0: none
    } const cases[] = {{1, 33, 0}, {31, 1000 / 30.0f, 31}, {40, 13, 0}, {70, 10, 101.7f}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ticks);
        tFpsMeter meter;
        uint32_t now = 0;
        for (int i = 0; i < c.ticks; ++i) {
            now = 5000 + static_cast<uint32_t>(static_cast<float>(i) * c.period);
            meter.Tick(now);
        }
        // 31 ticks lie about 1000 ms apart from first to last and make 31, not the 30 gaps.
        EXPECT_NEAR(meter.GetRate(now).value_or(0), c.rate, 0.1);
    }
}
