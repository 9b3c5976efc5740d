/*
 * Runs a body on a system thread of its own and sets the priority of the calling thread. Start
 * raises running_ before the thread exists, and the thread lowers it when the body ends. Stop sets
 * the event that the body waits for, then joins.
 */
#include "platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cfenv>
#include <exception>

uint32_t CurrentThreadId() {
    thread_local const uint32_t id = static_cast<uint32_t>(syscall(SYS_gettid));
    return id;
}

bool SetThreadPriority(ThreadPriority priority) {
    if (priority == ThreadPriority::Realtime) {
        const sched_param parameters{.sched_priority = 10};
        if (pthread_setschedparam(pthread_self(), SCHED_FIFO, &parameters) == 0) return true;
    }
    // Without the right to use SCHED_FIFO, Realtime goes on to the switch and gets a nice value of
    // -15.
    int nice = 0;
    switch (priority) {
        case ThreadPriority::BelowNormal:
            nice = 5;
            break;
        case ThreadPriority::Normal:
            nice = 0;
            break;
        case ThreadPriority::AboveNormal:
            nice = -5;
            break;
        case ThreadPriority::Highest:
            nice = -10;
            break;
        case ThreadPriority::Realtime:
            nice = -15;
            break;
    }
    // Linux keeps nice values per thread, so the thread's number changes this thread alone.
    return setpriority(PRIO_PROCESS, CurrentThreadId(), nice) == 0;
}

tThread::~tThread() {
    // A derived class stops its thread in its own destructor, while its body still has an object.
    if (thread_.joinable()) thread_.detach();
}

bool tThread::Start() {
    if (IsRunning()) return false;
    // A body that ended by itself leaves a joinable thread, and assigning over that would
    // terminate the process.
    if (thread_.joinable()) thread_.join();
    stop_.Clear();
    // Set before the thread starts: later, it could overwrite the false of a body that ended at
    // once.
    running_.store(true, std::memory_order_release);
    try {
        thread_ = std::thread([this] {
            pthread_setname_np(pthread_self(), name_);
            id_.store(CurrentThreadId(), std::memory_order_relaxed);
            std::fesetenv(FE_DFL_ENV);  // the client's thread may trap floating-point errors
            TryStep([this] { ThreadProc(); });
            id_.store(0, std::memory_order_relaxed);
            running_.store(false, std::memory_order_release);
        });
    } catch (const std::exception&) {  // no thread, or no memory for its start
        running_.store(false, std::memory_order_release);
        return false;
    }
    return true;
}

void tThread::Stop() {
    if (IsCurrent()) return stop_.Set();
    if (!thread_.joinable()) return;
    stop_.Set();
    CheckMayWaitFor(rank_, name_);
    thread_.join();
}
