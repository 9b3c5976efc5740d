#pragma once

#include <cstdint>

#include "platform/event.h"

// Ticks at a fixed pace, without drift. For one thread.
class PeriodicTimer {
public:
    explicit PeriodicTimer(uint32_t periodMs);
    PeriodicTimer(const PeriodicTimer&) = delete;
    PeriodicTimer& operator=(const PeriodicTimer&) = delete;

    // The first tick comes one period from now.
    void Restart();

    // True at a tick (ticks missed meanwhile count as one), false when `stop` was set.
    bool Wait(Event& stop);

private:
    const int64_t period_;  // in nanoseconds
    int64_t next_ = 0;      // of CLOCK_MONOTONIC
};
