/*
 * Checks that threads can be started and stopped in repetition, that they don't take over
 * floating-point traps, and that a fair lock goes to whoever waits. Where lock ranks are checked,
 * it also shows which orders of locking, and of waiting for a thread, end the program.
 */
#include "platform/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cfenv>
#include <thread>

TEST(Thread, StopsHarmlesslyAndStartsAgainAfterEndingByItself) {
    int runs = 0;
    // A plain int is enough for runs, as it is read only after Stop has waited for the thread.
    tFunctionThread thread("test", LockRank::None, [&](Event&) { ++runs; });
    thread.Stop();
    ASSERT_TRUE(thread.Start());
    thread.Stop();
    thread.Stop();
    ASSERT_TRUE(thread.Start());
    thread.Stop();
    EXPECT_EQ(runs, 2);

    // This function returns only once its stop event is set, so the second Start surely meets a
    // running thread.
    tFunctionThread waiting("test", LockRank::None, [](Event& stop) { stop.Wait(); });
    ASSERT_TRUE(waiting.Start());
    EXPECT_FALSE(waiting.Start()) << "it runs already";
}

TEST(Thread, DoesNotTrapWhatItsStarterTraps) {
    // A new thread inherits its creator's floating-point environment on Linux, so the trap must be
    // on during Start. The -1 below tells a thread that never ran from one without traps.
    feenableexcept(FE_DIVBYZERO);
    int traps = -1;
    tFunctionThread thread("test", LockRank::None, [&](Event&) { traps = fegetexcept(); });
    EXPECT_TRUE(thread.Start());
    fedisableexcept(FE_DIVBYZERO);
    thread.Stop();
    EXPECT_EQ(traps, 0);
}

TEST(FairLock, IsNotKeptByAThreadThatComesBackAtOnce) {
    constexpr int kRounds = 20;
    int inTurn = 0;
    for (int i = 0; i < kRounds; ++i) {
        tFairLock lock(LockRank::None, "fair");
        lock.lock();
        std::atomic<bool> hasHadIt{false};
        std::thread other([&] {
            const tFairLockGuard guard(lock);
            hasHadIt = true;
        });
        // Gives the other thread time to queue up for the lock.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        lock.unlock();
        // An unfair lock would mostly come straight back here, before the waiting thread has
        // woken. The flag is read with the lock held, so it tells whether the other had its turn
        // in between.
        lock.lock();
        inTurn += hasHadIt;
        lock.unlock();
        other.join();
    }
    // On a busy machine the other thread may come too late to wait.
    EXPECT_GT(inTurn, kRounds / 2);
}

#if ZEL_CHECK_LOCK_RANKS
TEST(LockRanksDeathTest, EndTheProgramWhenLocksOrThreadsAreTakenOutOfOrder) {
    // This style runs the test anew in a fresh process for the death statement, instead of going
    // on in a fork of one that may have threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    tLock channel(LockRank::Channel, "a channel"), other(LockRank::Channel, "another channel");
    tLock session(LockRank::Session, "session");
    tLock leaf(LockRank::Transport, "leaf"), laterLeaf(LockRank::Timers, "later leaf");

    {
        // Going from channel to session is the allowed order, and a lock already held may be taken
        // again, even below a later rank.
        const tLockGuard outer(channel), inner(session), again(channel);
        EXPECT_TRUE(other.try_lock()) << "trying never waits";
        other.unlock();
    }
    // Takes a before b. The three uses show a step back in rank, two locks of equal rank, and a
    // second lock after a leaf; the message names the lock that was refused.
    const auto takeBoth = [](tLock& a, tLock& b) { const tLockGuard first(a), second(b); };
    EXPECT_DEATH(takeBoth(session, channel), "taking \"a channel\" while holding \"session\"");
    EXPECT_DEATH(takeBoth(channel, other), "another channel");
    EXPECT_DEATH(takeBoth(leaf, laterLeaf), "later leaf");
    // Waiting for a thread counts like taking a lock of the thread's rank: the worker might need a
    // channel, which must not be waited for with the session held.
    EXPECT_DEATH(
        {
            tFunctionThread thread("worker", LockRank::Channel, [](Event& stop) { stop.Wait(); });
            thread.Start();
            const tLockGuard guard(session);
            thread.Stop();
        },
        "waiting for thread \"worker\" while holding \"session\"");
}
#endif
