#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <new>
#include <thread>

#include "platform/event.h"
#include "platform/lock.h"

enum class ThreadPriority { BelowNormal, Normal, AboveNormal, Highest, Realtime };

// For the calling thread. A refusal by the system is no error; false tells of it.
bool SetThreadPriority(ThreadPriority priority);

// The system's number of the calling thread, as logs and dumps print it.
uint32_t CurrentThreadId();

// One step of what must go on: where memory is lacking, the rest of the step is left out, and the
// answer is false.
template <class Step>
bool TryStep(Step&& step) {
    try {
        step();
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// A thread with a stop event. The body watches StopEvent() in every wait that it makes.
// The owner starts and stops it under a lock of its own, or from one thread.
class tThread {
public:
    // `rank`: the first lock that the body takes.
    tThread(const char* name, LockRank rank) : name_(name), rank_(rank) {}
    virtual ~tThread();
    tThread(const tThread&) = delete;
    tThread& operator=(const tThread&) = delete;

    // False while it runs, or when the system gives no thread. A body that ended by itself is
    // joined first.
    bool Start();
    // For a body that waits for StopEvent().Descriptor(): false also when the system has none left.
    bool StartPolling() { return stop_.OpenDescriptor() && Start(); }

    // Sets the stop event and waits without limit. Harmless when it never started. From inside the
    // body it only sets the event.
    void Stop();

    // False also when the body has ended by itself, or for want of memory.
    bool IsRunning() const { return running_.load(std::memory_order_acquire); }
    bool IsCurrent() const { return id_.load(std::memory_order_relaxed) == CurrentThreadId(); }

protected:
    virtual void ThreadProc() = 0;
    Event& StopEvent() { return stop_; }

private:
    const char* const name_;
    const LockRank rank_;
    Event stop_{Event::Reset::Manual};
    std::atomic<bool> running_{false};
    std::atomic<uint32_t> id_{0};  // of the thread while its body runs
    std::thread thread_;
};

// A thread whose body is a function; it gets the stop event.
// A derived tThread must call Stop() in its own destructor; this one has done so.
class tFunctionThread final : public tThread {
public:
    using Body = std::function<void(Event& stop)>;
    tFunctionThread(const char* name, LockRank rank, Body body)
        : tThread(name, rank), body_(std::move(body)) {}
    ~tFunctionThread() override { Stop(); }

private:
    void ThreadProc() override { body_(StopEvent()); }
    Body body_;
};
