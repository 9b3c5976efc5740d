/*
 * Scales the kernel's clocks by what this process may use, so that CPU time and elapsed time can
 * be compared directly. GetAllowed works out once how many processors the affinity mask and the
 * control groups leave, and ReadShare divides each clock by the smaller of the two. Idle time is
 * divided by all online processors instead, as it belongs to the whole machine.
 */
#include "platform/cpu_time.h"

#include <sched.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <fstream>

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

constexpr double kNoQuota = 1e9;

double ReadQuotaOf(const std::string& group) {
    double quota = 0, period = 0;
    std::ifstream both(group + "/cpu.max");
    if (both) {
        both >> quota >> period;  // or "max"
    } else {
        std::ifstream(group + "/cpu.cfs_quota_us") >> quota;  // or -1
        std::ifstream(group + "/cpu.cfs_period_us") >> period;
    }
    // "50000 100000" gives 0.5. For "max" the extraction fails and leaves 0, and -1 isn't positive
    // either, so both mean no limit.
    return quota > 0 && period > 0 ? quota / period : kNoQuota;
}

// Those that this process may use, and how much of their time.
struct Allowed {
    double processors;
    double quota;
    double Least() const { return std::min(processors, quota); }
};

// Read once and kept, so that the counters don't change their scale while running; a later change
// of affinity or quota goes unnoticed.
const Allowed& GetAllowed() {
    static const Allowed allowed = [] {
        cpu_set_t set;
        const bool known = sched_getaffinity(0, sizeof set, &set) == 0;
        return Allowed{known ? std::max(CPU_COUNT(&set), 1) : double(ProcessorCount()),
                       ReadProcessorQuota()};
    }();
    return allowed;
}

int64_t ReadShare(clockid_t clock) {
    return static_cast<int64_t>(double(Read(clock)) / GetAllowed().Least());
}

}  // namespace

double ReadProcessorQuota(const std::string& membership, const std::string& groups) {
    double least = kNoQuota;
    std::ifstream lines(membership);
    for (std::string line; std::getline(lines, line);) {
        // "4:cpu,cpuacct:/path", or "0::/path" of the second version.
        const size_t first = line.find(':');
        const size_t second = line.find(':', first + 1);
        if (second == std::string::npos) continue;
        // The added commas make whole names match: "cpuset" or "cpuacct" alone doesn't pass for
        // "cpu".
        const std::string controllers = "," + line.substr(first + 1, second - first - 1) + ",";
        const bool isSecond = controllers == ",,";
        if (!isSecond && controllers.find(",cpu,") == std::string::npos) continue;
        const std::string top = groups + (isSecond ? "" : "/cpu");
        // A container sees its own group on top, whatever path it is told.
        std::string path = line.substr(second + 1);
        // For "/a/b" this asks "/a/b", "/a" and "", the top itself; the tightest limit on the way
        // counts.
        for (size_t end = path.size(); end != std::string::npos; end = path.rfind('/')) {
            path.resize(end);
            least = std::min(least, ReadQuotaOf(top + path));
        }
    }
    return least;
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
    // The fourth number counts clock ticks: at 100 a second, 400 of them on 4 processors are 400 *
    // 10'000'000 / 4, one second.
    return idle * (kPerfCounterFrequency / sysconf(_SC_CLK_TCK)) / ProcessorCount();
}
