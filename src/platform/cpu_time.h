#pragma once

#include <cstdint>
#include <string>

// Times in nanoseconds, as shares of what this process may use: a second of one processor out of
// four counts as a quarter.
int64_t GetPerfCounter();  // goes steadily: as much as a thread uses that never waits
int64_t GetThreadCpuTicks();
int64_t GetProcessCpuTicks();
int64_t GetSystemIdleTicks();  // of the whole machine; 0 when the system doesn't tell

// How many processors' time the control groups named in `membership` may use, each within those
// above it, as either version of the kernel's interface says; very many without a limit.
double ReadProcessorQuota(const std::string& membership = "/proc/self/cgroup",
                          const std::string& groups = "/sys/fs/cgroup");
bool HasProcessorQuota();  // less than all the time of the processors that it may use

constexpr int64_t kPerfCounterFrequency = 1'000'000'000;
