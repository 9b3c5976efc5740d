#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>

#include "platform/thread.h"

// Ends the program with the stacks of all threads when something that should return doesn't.
class Watchdog {
public:
    explicit Watchdog(std::chrono::seconds patience = std::chrono::seconds(30));

    // One thread's record of what it is doing. The names must last.
    class Watched {
    public:
        void Begin(const char* name) {
            name_ = name;
            since_ = std::chrono::steady_clock::now().time_since_epoch().count();
        }
        void End() { since_ = 0; }

    private:
        friend class Watchdog;
        std::atomic<const char*> name_{""};
        std::atomic<std::chrono::steady_clock::rep> since_{0};  // 0: nothing
    };
    Watched& Watch();  // lasts as long as the watchdog

private:
    void Look(Event& stop);

    const std::chrono::steady_clock::duration patience_;
    std::mutex mutex_;
    std::deque<Watched> watched_;
    tFunctionThread thread_;
};

// To the error output.
void PrintAllStacks();
