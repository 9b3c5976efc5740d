#include "platform/cpu_time.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

struct Moment {
    const int64_t used = GetThreadCpuTicks();
    const int64_t passed = GetPerfCounter();

    double GetShare() const {
        return double(GetThreadCpuTicks() - used) / double(GetPerfCounter() - passed);
    }
};

}  // namespace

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
