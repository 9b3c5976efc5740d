#pragma once

#include <cstdint>

// Times in nanoseconds, as shares of what this process may use: a second of one processor out of
// four counts as a quarter.
int64_t GetPerfCounter();  // goes steadily: as much as a thread uses that never waits
int64_t GetThreadCpuTicks();
int64_t GetProcessCpuTicks();
int64_t GetSystemIdleTicks();  // of the whole machine; 0 when the system doesn't tell

// How many processors' time a container may use, as its file `cpu.max` says; very many without a
// limit.
double ReadProcessorQuota(const char* name);
bool HasProcessorQuota();  // less than all the time of the processors that it may use

constexpr int64_t kPerfCounterFrequency = 1'000'000'000;
