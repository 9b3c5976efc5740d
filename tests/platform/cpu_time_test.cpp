/*
 * Checks the processor quota read from control-group files in a temporary folder, and the thread's
 * processor ticks against the ticks that pass. The quota cases share one folder tree, so the order
 * of writes and reads matters. The time test keeps the thread busy in many short stretches and
 * judges the best of them.
 */
#include "platform/cpu_time.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/temporary_folder.h"

namespace {

// Both counters are read at construction, so the share covers the time since then; near 1, the
// thread has worked throughout. The quotient only makes sense while both count in the same unit.
struct Moment {
    const int64_t used = GetThreadCpuTicks();
    const int64_t passed = GetPerfCounter();

    double GetShare() const {
        return double(GetThreadCpuTicks() - used) / double(GetPerfCounter() - passed);
    }
};

}  // namespace

TEST(CpuTime, KnowsHowMuchAContainerMayUse) {
    const TemporaryFolder folder;
    const auto write = [&](const std::string& name, const char* text) {
        std::filesystem::create_directories(std::filesystem::path(folder / name).parent_path());
        folder.Write(name, text);
    };
    const auto read = [&](const char* membership) {
        folder.Write("membership", membership);
        return ReadProcessorQuota(folder / "membership", folder.Path());
    };
    write("a/b/cpu.max", "50000 100000\n");
    write("a/cpu.max", "max 100000\n");
    write("c/cpu.max", "300000 100000\n");
    write("c/d/cpu.max", "");
    write("cpu/e/cpu.cfs_quota_us", "20000\n");
    write("cpu/e/cpu.cfs_period_us", "100000\n");
    write("cpu/f/cpu.cfs_quota_us", "-1\n");
    write("cpu/f/cpu.cfs_period_us", "100000\n");
    EXPECT_EQ(read("0::/a/b\n"), 0.5);
    EXPECT_GT(read("0::/a\n"), 1e6);
    // The empty cpu.max of c/d sets no limit, so its parent's counts: 300000 / 100000 = 3.
    EXPECT_EQ(read("0::/c/d\n"), 3);
    EXPECT_EQ(read("3:memory:/a/b\n2:cpu,cpuacct:/e\n0::/\n"), 0.2);
    // A quota of -1 means no limit, and cpuset must not be mistaken for cpu: /e would give 0.2.
    EXPECT_GT(read("2:cpu:/f\n1:cpuset:/e\n"), 1e6);
    EXPECT_GT(read("nonsense\n"), 1e6);
    EXPECT_GT(ReadProcessorQuota("nowhere", folder.Path()), 1e6);
    // Written last, so that the reads above meet no limit at the root. The group read next has no
    // folder, and the root's 10000 / 100000 = 0.1 applies.
    write("cpu.max", "10000 100000\n");
    EXPECT_EQ(read("0::/not/seen/here\n"), 0.1);
}

// A wrong unit shows at once. More can't be asked: others interrupt a thread that works without a
// pause, and on a virtual machine its time runs in leaps.
TEST(CpuTime, AWorkingThreadUsesWhatPasses) {
    const Moment whole;
    double largest = 0;
    // At least 100 stretches run, and up to 1000 as long as none has reached a share of 0.5.
    for (int i = 0; i < 1000 && (i < 100 || largest < 0.5); ++i) {
        const Moment moment;
        while (GetThreadCpuTicks() - moment.used < 100'000) {
        }
        largest = std::max(largest, moment.GetShare());
    }
    EXPECT_GE(largest, 0.5);
    EXPECT_LE(whole.GetShare(), 2);
}
