#include "platform/audio/stream_clock.h"

#include <gtest/gtest.h>

namespace {

// A device that runs 0.1 % slow and is asked once a second. Every third answer comes late.
TEST(StreamClock, FollowsADeviceWhateverItsAnswersTake) {
    StreamClock clock(48000);
    EXPECT_EQ(clock.Position(5'000'000), 0u);
    const auto position = [](uint64_t when) { return int64_t(when) * 47952 / 1'000'000; };
    for (uint64_t second = 1; second < 60; ++second) {
        const uint64_t now = second * 1'000'000;
        clock.Set(position(now - (second % 3 ? 0 : 9000)), now);
        if (second < 10) continue;
        for (const uint64_t when : {now, now + 999'999}) {
            EXPECT_NEAR(double(clock.Position(when)), double(position(when)), 48 * 5) << second;
        }
    }
    clock.Set(1000, 61'000'000);
    EXPECT_EQ(clock.Position(61'000'000), 1000u) << "it stood still";
}

}  // namespace
