#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

// How long a thread, such as the sound server's, has had to wait for its turn. It may run on any
// processor: one thread watches each.
class MachineLateness {
public:
    using Time = std::chrono::steady_clock;

    // With the highest priority only the machine itself holds a thread up, as virtual ones do.
    enum class Priority { None, Highest };
    explicit MachineLateness(Priority priority = Priority::None);
    ~MachineLateness();

    // Of the waits that touch this time.
    Time::duration Longest(Time::time_point from = {},
                           Time::time_point to = Time::time_point::max()) const;

private:
    struct Wait {
        Time::time_point begin, end;
    };
    void Watch(int cpu, Priority priority);

    std::atomic<bool> stop_{false};
    mutable std::mutex mutex_;
    std::vector<Wait> waits_;
    std::vector<std::thread> threads_;
};
