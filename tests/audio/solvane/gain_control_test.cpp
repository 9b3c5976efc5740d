/*
 * Checks the automatic gain in two stages: the first step it takes on the device's own gain, fed
 * block by block through a host that keeps the value, and the software gain that scales the
 * samples where the device's range ends.
 */
#include "audio/solvane/gain_control.h"

#include <gtest/gtest.h>

#include "audio/solvane/room.h"

namespace {

// Until the device's gain moves, or for a second.
uint16_t FirstMove(TestHost& host, const Sound& nearEnd) {
    tSlvLog log(host, 1);
    tGainControl control(host, log, SlvMode::FullDuplex, kSecond);
    const uint16_t start = host.micGain;
    const Sound silence(32);
    for (size_t i = 0; i + 32 <= nearEnd.size() && host.micGain == start; i += 32) {
        Sound block(nearEnd.begin() + i, nearEnd.begin() + i + 32);
        control.ProcessInput(silence, block, true);
    }
    return host.micGain;
}

}  // namespace

TEST(GainControl, MovesTheDevicesGainInSteps) {
    struct Case {
        const char* name;
        uint16_t start;
        bool adjustable;
        Sound nearEnd;
        uint16_t expected;
    };
    // Each row expects one step, not the level the gain would settle on, as FirstMove returns at
    // the first change. From 65500 the step is cut off at 65535, the most that uint16_t holds.
    const Case cases[] = {
        {"quiet speech", 30000, true, MakeSpeech(1, 500), 30372},
        {"silence", 30000, true, Sound(kSecond), 36200},
        {"clipping", 40000, true, Sound(kSecond, 30000), 19648},
        {"clipping on a fixed device", 40000, false, Sound(kSecond, 30000), 32767},
        {"the highest gain", 65500, true, Sound(kSecond), 65535},
    };
    for (const Case& c : cases) {
        TestHost host;
        host.micGain = c.start;
        host.adjustable = c.adjustable;
        EXPECT_EQ(FirstMove(host, c.nearEnd), c.expected) << c.name;
    }
}

TEST(GainControl, TheInputGainTakesOverWhereTheDevicesEnds) {
    tInputGain gain;
    EXPECT_EQ(gain.Update(100, -5), 0);
    EXPECT_DOUBLE_EQ(gain.Get(), 0.9);
    Sound samples(32, 10000);
    gain.Apply(samples);
    EXPECT_EQ(samples[0], 9000);
    // Apply leaves whole numbers, so Undo is only held to within 1: 10000 becomes 9000, and 9000 /
    // 0.9 is 10000 again.
    gain.Undo(samples);
    EXPECT_NEAR(samples[0], 10000, 1);
    for (int i = 0; i < 20; ++i) gain.Update(100, -5);
    EXPECT_DOUBLE_EQ(gain.Get(), 0.2);
    EXPECT_EQ(gain.Update(30000, 3), 0);  // not while it is in use
}
