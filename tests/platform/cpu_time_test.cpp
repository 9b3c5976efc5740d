#include "platform/cpu_time.h"

#include <gtest/gtest.h>

// A thread that works without a pause has used what has passed. Others may interrupt it, but hardly
// in every one of many short moments.
TEST(CpuTime, AWorkingThreadUsesWhatPasses) {
    double largest = 0;
    for (int i = 0; i < 1000 && largest < 0.9; ++i) {
        const int64_t used = GetThreadCpuTicks(), passed = GetPerfCounter();
        while (GetThreadCpuTicks() - used < 100'000) {
        }
        largest = std::max(largest, double(GetThreadCpuTicks() - used) /
                                        double(GetPerfCounter() - passed));
    }
    EXPECT_GE(largest, 0.9);
    EXPECT_LE(largest, 1.1);
}
