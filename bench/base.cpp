/*
 * Sets basic building blocks beside the plainest thing that could do the same job: a suppressed
 * log line beside an atomic load, the pool beside malloc, the event beside a condition variable.
 * Each pair has the same loop, so the difference between the two times is the price of the
 * building block.
 */
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/pool.h"
#include "platform/event.h"

namespace {

// The price of a line that nobody wants, beside the atomic load that it must cost.
void LogBelowLevel(benchmark::State& state) {
    tLog log("unused.log");
    int value = 0;
    for (auto _ : state) {
        LogPrintfSafe(&log, kLogFull, "value %d", value);
        benchmark::DoNotOptimize(++value);
    }
}
BENCHMARK(LogBelowLevel);

void OneAtomicLoad(benchmark::State& state) {
    std::atomic<uint32_t> level{0};
    int value = 0;
    for (auto _ : state) {
        // The level stays 0. The relaxed load and the comparison are the work, and the body merely
        // gives the branch something to guard.
        if (level.load(std::memory_order_relaxed) >= kLogFull) benchmark::DoNotOptimize(level);
        benchmark::DoNotOptimize(++value);
    }
}
BENCHMARK(OneAtomicLoad);

void PoolAllocFree(benchmark::State& state) {
    tRawPool pool(16000);
    const auto size = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        void* const block = pool.Alloc(size);
        // The pointer has to seem used, or the compiler could drop the allocation together with
        // its release.
        benchmark::DoNotOptimize(block);
        FreeBlock(block);
    }
}
BENCHMARK(PoolAllocFree)->Arg(200)->Arg(2000);

void MallocFree(benchmark::State& state) {
    const auto size = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        void* const block = std::malloc(size);
        benchmark::DoNotOptimize(block);
        std::free(block);
    }
}
BENCHMARK(MallocFree)->Arg(200)->Arg(2000);

// One iteration is there and back: two signals, two wakes.
void EventThereAndBack(benchmark::State& state) {
    Event there(Event::Reset::Automatic), back(Event::Reset::Automatic);
    std::atomic<bool> end{false};
    std::thread other([&] {
        while (there.Wait() && !end) back.Set();
    });
    for (auto _ : state) {
        there.Set();
        back.Wait();
    }
    // The flag must be set before the last signal: the other thread looks at it after it wakes,
    // and then leaves without answering. Without that signal it would sleep on and join would not
    // return.
    end = true;
    there.Set();
    other.join();
}
// This thread sleeps while the other one works, so its own processor time would miss half of the
// trip.
BENCHMARK(EventThereAndBack)->UseRealTime();

void ConditionVariableThereAndBack(benchmark::State& state) {
    std::mutex mutex;
    std::condition_variable changed;
    // 1 is the other thread's turn, 0 is this one's, 2 is the end. It changes only under the
    // mutex, so a notification that comes before the wait isn't lost: the condition already holds.
    int turn = 0;
    std::thread other([&] {
        std::unique_lock guard(mutex);
        for (;;) {
            changed.wait(guard, [&] { return turn != 0; });
            if (turn == 2) return;
            turn = 0;
            changed.notify_all();
        }
    });
    for (auto _ : state) {
        std::unique_lock guard(mutex);
        turn = 1;
        changed.notify_all();
        changed.wait(guard, [&] { return turn == 0; });
    }
    {
        const std::lock_guard guard(mutex);
        turn = 2;
    }
    changed.notify_all();
    other.join();
}
BENCHMARK(ConditionVariableThereAndBack)->UseRealTime();

}  // namespace
