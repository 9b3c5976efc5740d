#pragma once

#include <cstdint>

// Times in nanoseconds, as shares of the whole machine: a second of one processor out of four
// counts as a quarter.
int64_t GetPerfCounter();  // goes steadily: as much as a thread uses that never waits
int64_t GetThreadCpuTicks();
int64_t GetProcessCpuTicks();
int64_t GetSystemIdleTicks();  // 0 when the system doesn't tell

constexpr int64_t kPerfCounterFrequency = 1'000'000'000;
