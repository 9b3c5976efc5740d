#pragma once

#include <cstdint>
#include <vector>

// Where a process may use only part of a processor's time, it stands still as soon as that is used
// up, until the next period begins. Tells whether a piece of work still fits. Not locked.
class tSpareTime {
public:
    static constexpr uint32_t kPeriodMs = 100;  // the usual one

    // `used`: what the process has used so far, and `cost` what the work takes, as
    // GetProcessCpuTicks. `most`: the share of a period that may be used with it.
    bool HasRoom(uint32_t now, int64_t used, uint64_t cost, double most);

private:
    struct Reading {
        uint32_t time;
        int64_t used;
    };
    std::vector<Reading> readings_;  // the first one is about a period old
};
