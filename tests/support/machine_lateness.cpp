/*
 * Runs one thread on each processor the process may use; each sleeps until a set moment, again and
 * again, and notes when it woke late. The waits of all threads gather in one list under a mutex,
 * where Longest() searches. The destructor sets stop_ and joins them, which takes about one sleep.
 */
#include "support/machine_lateness.h"

#include <sched.h>

#include <algorithm>

using namespace std::chrono_literals;

MachineLateness::MachineLateness(Priority priority) {
    cpu_set_t usable;
    sched_getaffinity(0, sizeof usable, &usable);
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
        if (CPU_ISSET(cpu, &usable)) threads_.emplace_back([=, this] { Watch(cpu, priority); });
    }
}

MachineLateness::~MachineLateness() {
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
}

MachineLateness::Time::duration MachineLateness::Longest(Time::time_point from,
                                                         Time::time_point to) const {
    const std::lock_guard guard(mutex_);
    Time::duration longest{};
    for (const auto& [begin, end] : waits_) {
        // A wait that only touches the span counts in full: one from 10 to 14 ms gives 4 ms for a
        // span that begins at 12.
        if (end >= from && begin <= to) longest = std::max(longest, end - begin);
    }
    return longest;
}

void MachineLateness::Watch(int cpu, Priority priority) {
    cpu_set_t own;
    CPU_ZERO(&own);
    CPU_SET(cpu, &own);
    sched_setaffinity(0, sizeof own, &own);
    const sched_param highest{sched_get_priority_max(SCHED_FIFO)};
    // Where the process may not use real-time scheduling this call fails, and the thread goes on
    // at its usual priority.
    if (priority == Priority::Highest) sched_setscheduler(0, SCHED_FIFO, &highest);
    while (!stop_) {
        const auto due = Time::now() + (priority == Priority::Highest ? 500us : 2ms);
        std::this_thread::sleep_until(due);
        const auto now = Time::now();
        // Due at 2.0 ms and awake at 2.2 is not noted; awake at 2.5 is noted as a wait of 0.5 ms.
        if (now - due < 300us) continue;
        const std::lock_guard guard(mutex_);
        waits_.push_back({due, now});
    }
}
