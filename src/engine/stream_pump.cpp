/*
 * One thread serves the recorders in turn. TakeNext() marks the one whose turn it is, and
 * ThreadProc() runs its PumpStep() without the list's lock, then clears the mark and counts the
 * step. Remove() uses both to wait for a step under way, and stops the thread when the list is
 * empty.
 */
#include "engine/stream_pump.h"

#include <algorithm>

#include "engine/stream_recorder.h"

namespace {

constexpr uint32_t kIdleMs = 10;

}  // namespace

bool tStreamPump::Add(std::shared_ptr<tStreamRecorder> recorder) {
    {
        const tLockGuard guard(lock_);
        recorders_.push_back(std::move(recorder));
    }
    // Exports start recorders one at a time. One that is running goes on.
    if (IsRunning() || Start()) return true;
    const tLockGuard guard(lock_);
    // Without a thread nothing has rotated the list, so the new recorder is still last.
    recorders_.pop_back();
    return false;
}

void tStreamPump::Remove(const tStreamRecorder& recorder) {
    tLockGuard guard(lock_);
    std::erase_if(recorders_, [&](const auto& r) { return r.get() == &recorder; });
    const bool last = recorders_.empty();
    // On the pump's own thread this would wait for the very step it is called from.
    const bool wait = stepping_ == &recorder && !IsCurrent();
    // Read under the lock with the mark: if the step ends before the wait begins, the count
    // differs and the wait returns at once.
    const uint32_t ended = stepsEnded_;
    guard.unlock();
    if (wait) stepsEnded_.wait(ended);
    if (last) Stop();
}

void tStreamPump::Close() {
    for (;;) {
        tLockGuard guard(lock_);
        if (recorders_.empty()) break;
        const auto recorder = recorders_.front();
        guard.unlock();
        recorder->Stop();
    }
    Stop();
}

// The first recorder, which moves to the end.
std::shared_ptr<tStreamRecorder> tStreamPump::TakeNext(size_t& count) {
    const tLockGuard guard(lock_);
    count = recorders_.size();
    if (recorders_.empty()) return nullptr;
    // A, B, C becomes B, C, A, and A is stepped.
    std::rotate(recorders_.begin(), recorders_.begin() + 1, recorders_.end());
    stepping_ = recorders_.back().get();
    return recorders_.back();
}

void tStreamPump::ThreadProc() {
    uint32_t wait = kIdleMs;
    for (size_t idle = 0; !StopEvent().Wait(wait);) {
        size_t count = 0;
        auto recorder = TakeNext(count);
        if (!recorder) {
            wait = kIdleMs;
            continue;
        }
        bool moved = false;
        TryStep([&] { moved = recorder->PumpStep(); });
        idle = moved ? 0 : idle + 1;
        // Released before the step counts as ended, so the pump has no reference left when a
        // waiting Remove() returns.
        recorder.reset();
        {
            const tLockGuard guard(lock_);
            stepping_ = nullptr;
            ++stepsEnded_;
        }
        stepsEnded_.notify_all();
        // Sleeps only after a whole round without sound: with 3 recorders, after 3 idle steps in a
        // row.
        wait = idle >= count ? kIdleMs : 0;
        if (wait) idle = 0;
    }
}
