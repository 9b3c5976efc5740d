#pragma once

#include <cstdint>

#include "platform/event.h"

// Ticks at a fixed pace, without drift. For one thread.
class PeriodicTimer {
public:
    explicit PeriodicTimer(uint32_t periodMs);
    ~PeriodicTimer();
    PeriodicTimer(const PeriodicTimer&) = delete;
    PeriodicTimer& operator=(const PeriodicTimer&) = delete;

    // The first tick comes one period from now.
    void Restart();

    // True at a tick (ticks missed meanwhile count as one), false when `stop` was set.
    bool Wait(Event& stop);

    int Descriptor() const { return fd_; }

private:
    const uint32_t periodMs_;
    int fd_;
};
