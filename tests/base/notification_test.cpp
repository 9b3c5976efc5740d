/*
 * Checks the threads that carry news to the client: notifications, owed calls, timers and the
 * message hub. The tests post work, wait on an event that a handler sets, and then compare what
 * the handlers wrote down. What they guard is the order of calls and the promise that finishing,
 * killing or unsubscribing leaves no call running behind. Where no thread was started, the calls
 * run on the thread that finishes them.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <thread>
#include <vector>

#include "base/message_hub.h"
#include "base/notification_control.h"
#include "support/allocation_counter.h"

namespace {

struct Heard {
    std::vector<uint32_t> codes;
    std::vector<uint32_t> channels;
    Event enough{Event::Reset::Manual};
    size_t wanted = 0;

    static void General(void* context, const void* record) {
        auto& heard = *static_cast<Heard*>(context);
        const auto& note = *static_cast<const tChannelNotification*>(record);
        heard.codes.push_back(note.head.code);
        // A plain event has only the head. The size tells whether a channel follows, so it must be
        // checked before the channel is read.
        if (note.head.size == sizeof note) heard.channels.push_back(note.channel);
        // Set on exactly the wanted count, so wanted must be in place before the last of those
        // records arrives.
        if (heard.codes.size() == heard.wanted) heard.enough.Set();
    }
    // The 0 marks the place of the device handler's call among the codes.
    static void Device(void* context) { static_cast<Heard*>(context)->codes.push_back(0); }
};

struct Timer final : tiTimerHandler {
    std::function<bool(uint32_t)> body;
    bool OnTimer(uint32_t id) override { return body(id); }
};

class NotificationTest : public testing::Test {
protected:
    tLog log_{"unused.log"};
    tOwedCalls events_{LockRank::Events, "events"};
    // Made last and destroyed first, because it uses the log and the events above.
    tNotificationControl control_{log_, events_};
};

}  // namespace

TEST_F(NotificationTest, DeliversInOrderAndTellsDeviceHandlersFirst) {
    Heard heard;
    heard.wanted = 4;
    // Room for all seven records of this test, so that the vectors don't grow while allocations
    // are counted.
    heard.codes.reserve(7);
    heard.channels.reserve(7);
    EXPECT_FALSE(control_.PostEvent(1000)) << "the thread is not running";
    ASSERT_TRUE(control_.Start());
    control_.SetHandler(&Heard::General, &heard);
    control_.SetAudioDeviceHandler(&Heard::Device, &heard);
    EXPECT_TRUE(control_.PostChannelEvent(ZEL_EVENT_JOINED, 7, 1));
    EXPECT_TRUE(control_.PostEvent(ZEL_EVENT_AUDIO_DEVICES));
    EXPECT_TRUE(control_.PostChannelEvent(ZEL_EVENT_LEFT, 8, 1));
    ASSERT_TRUE(heard.enough.Wait(10'000));
    events_.FenceHandlers();
    // The device event gives two entries: the 0 of its own handler, then the 1 of the general one.
    EXPECT_EQ(heard.codes, (std::vector<uint32_t>{1002, 0, 1, 1003}));
    EXPECT_EQ(heard.channels, (std::vector<uint32_t>{7, 8}));

    heard.enough.Clear();
    // The four codes from before still count, and three more follow.
    heard.wanted = 7;
    const AllocationCounter allocations;
    for (int i = 0; i < 3; ++i) control_.PostChannelEvent(ZEL_EVENT_SEND_ERROR, 7, 0);
    ASSERT_TRUE(heard.enough.Wait(10'000));
    EXPECT_EQ(allocations.Count(), 0u) << "a poster on the packet path takes nothing from the heap";
    control_.Stop();
}

TEST_F(NotificationTest, FinishingAChannelRunsItsCallsInOrderAlsoFromInsideACall) {
    std::vector<int> ran;
    events_.Post(1, [&] { ran.push_back(1); });
    events_.Post(2, [&] { ran.push_back(2); });
    events_.Post(3, [&] { ran.push_back(3); });
    events_.Post(1, [&] {
        // As a client does that deletes channel 3 in a callback and then frees its context.
        events_.Finish(3);
        events_.Fence();
        events_.FenceHandlers();
        ran.push_back(4);
    });
    events_.Finish(1);
    // Channel 2 was not asked for and stays queued until the Finish without a number.
    EXPECT_EQ(ran, (std::vector<int>{1, 3, 4}));
    events_.Finish();
    EXPECT_EQ(ran, (std::vector<int>{1, 3, 4, 2}));
}

TEST_F(NotificationTest, FinishWaitsForACallThatRunsElsewhere) {
    Event begun(Event::Reset::Manual);
    std::atomic<bool> ended{false};
    events_.Post(1, [&] {
        begun.Set();
        // The pause keeps the call running when Finish is reached; ended is true afterwards only
        // if Finish waited for it.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ended = true;
    });
    ASSERT_TRUE(control_.Start());
    ASSERT_TRUE(begun.Wait(10'000));
    events_.Finish(1);
    EXPECT_TRUE(ended);
}

TEST_F(NotificationTest, TimersRepeatUntilTheyDeclineAndKillWaitsForTheHandler) {
    ASSERT_TRUE(control_.Start());
    Event done(Event::Reset::Manual);
    int calls = 0;
    // On Linux this asks for the calling thread, so the handler can compare its own thread's value
    // with the test's.
    const int priority = getpriority(PRIO_PROCESS, 0);
    Timer repeating;
    repeating.body = [&](uint32_t) {
        EXPECT_EQ(getpriority(PRIO_PROCESS, 0), priority) << "threads that begin here keep it";
        if (++calls == 3) done.Set();
        // The third call returns false, which ends the timer. The KillTimer for it at the end
        // therefore finds nothing.
        return calls < 3;
    };
    const uint32_t id = control_.AddTimer(repeating, 1, 1);
    ASSERT_TRUE(done.Wait(10'000));

    Event begun(Event::Reset::Manual);
    std::atomic<bool> ended{false};
    Timer slow;
    slow.body = [&](uint32_t self) {
        begun.Set();
        EXPECT_TRUE(control_.KillTimer(self)) << "from inside it returns at once";
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ended = true;
        return true;
    };
    const uint32_t slowId = control_.AddTimer(slow, 10, 0);
    ASSERT_TRUE(begun.Wait(10'000));
    // From outside, killing waits for the handler that is still asleep, even though that handler
    // has already killed its own timer.
    EXPECT_TRUE(control_.KillTimer(slowId));
    EXPECT_TRUE(ended);
    EXPECT_EQ(calls, 3);
    EXPECT_FALSE(control_.KillTimer(id));
}

// The first subscriber leaves during its own call and misses the second message, so the calls are
// 1, 2, 2. Both must be gone by the end, since they are destroyed before the hub.
TEST(MessageHub, CallsSubscribersInOrderAndNeverAfterUnsubscribe) {
    struct Subscriber final : tiMessageHandler {
        std::function<void(uintptr_t)> body;
        void OnMessage(uint32_t, uintptr_t first, uintptr_t) override { body(first); }
    };
    tMessageHub hub(nullptr);
    std::vector<int> calls;
    Event done(Event::Reset::Manual);
    Subscriber first, second;
    first.body = [&](uintptr_t) {
        calls.push_back(1);
        EXPECT_EQ(hub.UnsubscribeAll(first), 1u);
    };
    second.body = [&](uintptr_t value) {
        calls.push_back(2);
        if (value == 2) done.Set();
    };
    hub.Subscribe(first, kDeviceChange);
    const uint32_t cookie = hub.Subscribe(second, kDeviceChange);
    ASSERT_TRUE(hub.Start());
    hub.Post(kDeviceChange, 1);
    hub.Post(kDeviceChange, 2);
    ASSERT_TRUE(done.Wait(10'000));
    EXPECT_TRUE(hub.Unsubscribe(cookie));
    // A cookie is good for one removal.
    EXPECT_FALSE(hub.Unsubscribe(cookie));
    EXPECT_EQ(calls, (std::vector<int>{1, 2, 2}));
}
