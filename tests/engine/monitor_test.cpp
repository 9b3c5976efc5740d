// The processor monitor as a client switches it.
#include <gtest/gtest.h>

#include "zelaudiolib.h"

namespace {

TEST(Monitor, IsSwitchedAndKeepsItsThresholds) {
    tCPUMonParams params{1, 90, 80};
    EXPECT_EQ(zelCPUMonSetParams(&params), 2u);  // before there is one
    ASSERT_EQ(ZelInit(), 0u);
    const auto expect = [](uint8_t on, float system, float process) {
        tCPUMonParams now{};
        EXPECT_EQ(zelCPUMonGetParams(&now), 0u);
        EXPECT_EQ(now.on, on);
        EXPECT_FLOAT_EQ(now.system, system);
        EXPECT_FLOAT_EQ(now.process, process);
    };
    expect(0, 85, 85);
    EXPECT_EQ(zelCPUMonSetParams(&params), 0u);
    expect(1, 90, 80);
    params.system = 120;
    EXPECT_EQ(zelCPUMonSetParams(&params), 1u);
    expect(1, 90, 80);
    params.on = 0;
    EXPECT_EQ(zelCPUMonSetParams(&params), 0u);
    expect(0, 90, 80);
    EXPECT_EQ(zelCPUMonGetState(nullptr), 3u);
    EXPECT_EQ(ZelExit(), 0u);
}

}  // namespace
