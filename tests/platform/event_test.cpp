/*
 * Pins down how events are used up: a manual one stays set, an automatic one satisfies a single
 * wait. Waiting for several takes just the one it returns, and two threads that signal each other
 * in turn must not miss a signal.
 */
#include "platform/event.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(Event, ManualStaysSetAndAutomaticIsTakenByOneWait) {
    Event manual(Event::Reset::Manual, true);
    Event automatic(Event::Reset::Automatic, true);
    EXPECT_TRUE(manual.Wait(0));
    EXPECT_TRUE(manual.Wait(0));
    EXPECT_TRUE(automatic.Wait(0));
    EXPECT_FALSE(automatic.Wait(0));
}

TEST(Event, WaitAnyReturnsTheLowestAndLeavesTheOthersSignalled) {
    Event first(Event::Reset::Automatic), second(Event::Reset::Automatic),
        third(Event::Reset::Automatic);
    // Nothing is set, so the time runs out and the result is 0; a null entry is passed over.
    EXPECT_EQ(WaitAny({&first, nullptr, &third}, 1), 0);
    third.Set();
    second.Set();
    // Places count from 1. Third was set first, but second stands lower and gives 2; third stays
    // set and gives 3 next.
    EXPECT_EQ(WaitAny({&first, &second, &third}, 0), 2);
    EXPECT_EQ(WaitAny({&first, &second, &third}, 0), 3);
    EXPECT_EQ(WaitAny({&first, &second, &third}, 0), 0);
}

// A signal that falls between another thread's waking and its taking must not get lost.
TEST(Event, LosesNoSignalBetweenThreads) {
    Event ping(Event::Reset::Automatic), pong(Event::Reset::Automatic);
    std::atomic<int> seen{0};
    constexpr int kRounds = 5000;
    // Just one signal is under way at a time, so a lost one leaves both sides waiting until a wait
    // times out and fails the test.
    std::thread other([&] {
        for (int i = 0; i < kRounds; ++i) {
            if (!ping.Wait(10'000)) return;
            ++seen;
            pong.Set();
        }
    });
    for (int i = 0; i < kRounds; ++i) {
        ping.Set();
        ASSERT_TRUE(pong.Wait(10'000)) << i;
    }
    other.join();
    EXPECT_EQ(seen, kRounds);
}
