#include <gtest/gtest.h>

#include "video/receive/simulated_call.h"

namespace {

struct Case {
    const char* name;
    tLine line;
    // Over ten calls of a minute: the mean share of pictures shown, in percent and at least; the
    // longest freeze of all; the typical delay from camera to screen. Both in ms, at most.
    double undamaged;
    uint32_t freeze;
    uint32_t delay;
    tFecScheme parity = {};
    uint32_t rtxJBDelay = 500;
    uint32_t unevenness = 250;  // of the delay, in ms and at most
};

class VideoCall : public testing::TestWithParam<Case> {};

}  // namespace

TEST_P(VideoCall, ComesThroughTheLine) {
    const Case& expected = GetParam();
    constexpr uint32_t kCalls = 10;
    double undamaged = 0;
    for (uint32_t seed = 1; seed <= kCalls; ++seed) {
        tSimulatedCall call(expected.line, seed, expected.parity);
        tVideoParticipantParams params;
        params.rtxJBDelay = expected.rtxJBDelay;
        call.Participant().SetParams(params);
        call.Run(60'000);
        undamaged += call.Undamaged() / kCalls;
        EXPECT_LE(call.LongestFreeze(), expected.freeze) << seed;
        EXPECT_LE(call.TypicalDelay(), expected.delay) << seed;
        EXPECT_LE(call.Unevenness(), expected.unevenness) << seed;
    }
    EXPECT_GE(undamaged, expected.undamaged);
}

INSTANTIATE_TEST_SUITE_P(
    Lines, VideoCall,
    testing::Values(
        Case{"Clean", {}, 99.9, 45, 65}, Case{"Loss5", {.loss = 0.05}, 99.5, 240, 160},
        Case{"Loss10", {.loss = 0.1}, 99, 320, 210}, Case{"Bursts", {.burst = 5}, 99.9, 160, 65},
        Case{"Jitter", {.jitter = 80}, 99.8, 60, 105},
        Case{"JitterNothingResent", {.jitter = 80}, 99.8, 100, 105, {}, 0},
        Case{"Pauses", {.pauseEvery = 480, .pause = 150}, 99.5, 150, 160, {}, 500, 18},
        Case{"RarePauses", {.pauseEvery = 3000, .pause = 150}, 99.5, 150, 100, {}, 500, 50},
        Case{"Outage", {.outageAt = 20'000, .outage = 2000}, 96, 2350, 65},
        Case{"ShortOutage", {.outageAt = 20'000, .outage = 700}, 99.9, 800, 65},
        Case{"LongWayResent", {.delay = 100, .loss = 0.05}, 99, 300, 400},
        Case{"LongWayParity", {.delay = 100, .loss = 0.05}, 97.5, 1500, 150, {4, 2, 0}, 0}),
    [](const auto& tested) { return tested.param.name; });
