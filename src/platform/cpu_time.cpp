#include "platform/cpu_time.h"

#include <sched.h>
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

// Those that this process may use, and how much of their time.
struct Allowed {
    double processors;
    double quota;
    double Least() const { return std::min(processors, quota); }
};

const Allowed& GetAllowed() {
    static const Allowed allowed = [] {
        cpu_set_t set;
        const bool known = sched_getaffinity(0, sizeof set, &set) == 0;
        return Allowed{known ? std::max(CPU_COUNT(&set), 1) : double(ProcessorCount()),
                       ReadProcessorQuota("/sys/fs/cgroup/cpu.max")};
    }();
    return allowed;
}

int64_t ReadShare(clockid_t clock) {
    return static_cast<int64_t>(double(Read(clock)) / GetAllowed().Least());
}

}  // namespace

double ReadProcessorQuota(const char* name) {
    constexpr double kNone = 1e9;
    std::FILE* const file = std::fopen(name, "re");
    if (!file) return kNone;
    double quota = 0, period = 0;
    const int read = std::fscanf(file, "%lf %lf", &quota, &period);  // or "max"
    std::fclose(file);
    return read == 2 && quota > 0 && period > 0 ? quota / period : kNone;
}

bool HasProcessorQuota() {
    return GetAllowed().quota < GetAllowed().processors;
}

int64_t GetPerfCounter() {
    return ReadShare(CLOCK_MONOTONIC);
}
int64_t GetThreadCpuTicks() {
    return ReadShare(CLOCK_THREAD_CPUTIME_ID);
}
int64_t GetProcessCpuTicks() {
    return ReadShare(CLOCK_PROCESS_CPUTIME_ID);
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
