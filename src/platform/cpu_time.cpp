#include "platform/cpu_time.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>

namespace {

int64_t Read(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return time.tv_sec * kPerfCounterFrequency + time.tv_nsec;
}

int64_t ProcessorCount() {
    static const int64_t count = std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L);
    return count;
}

}  // namespace

int64_t GetPerfCounter() {
    return Read(CLOCK_MONOTONIC) / ProcessorCount();
}
int64_t GetThreadCpuTicks() {
    return Read(CLOCK_THREAD_CPUTIME_ID) / ProcessorCount();
}
int64_t GetProcessCpuTicks() {
    return Read(CLOCK_PROCESS_CPUTIME_ID) / ProcessorCount();
}

int64_t GetSystemIdleTicks() {
    std::FILE* const file = std::fopen("/proc/stat", "re");
    if (!file) return 0;
    int64_t idle = 0;
    const int read = std::fscanf(file, "cpu %*d %*d %*d %" SCNd64, &idle);
    std::fclose(file);
    if (read != 1) return 0;
    return idle * (kPerfCounterFrequency / sysconf(_SC_CLK_TCK)) / ProcessorCount();
}
