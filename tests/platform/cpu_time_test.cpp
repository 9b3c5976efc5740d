#include "platform/cpu_time.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/temporary_folder.h"

namespace {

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
    const auto read = [&](const char* text) {
        folder.Write("cpu.max", text);
        return ReadProcessorQuota((folder / "cpu.max").c_str());
    };
    EXPECT_EQ(read("50000 100000\n"), 0.5);
    EXPECT_GT(read("max 100000\n"), 1e6);
    EXPECT_GT(read(""), 1e6);
    EXPECT_GT(ReadProcessorQuota("nowhere"), 1e6);
}

// A thread that works without a pause has used what has passed. Others may interrupt it, but hardly
// in every one of many short moments. On a virtual machine the thread's time runs in leaps, so only
// the whole tells that it isn't too fast.
TEST(CpuTime, AWorkingThreadUsesWhatPasses) {
    const Moment whole;
    double largest = 0;
    for (int i = 0; i < 1000 && (i < 100 || largest < 0.9); ++i) {
        const Moment moment;
        while (GetThreadCpuTicks() - moment.used < 100'000) {
        }
        largest = std::max(largest, moment.GetShare());
    }
    EXPECT_GE(largest, 0.9);
    EXPECT_LE(whole.GetShare(), 1.1);
}
