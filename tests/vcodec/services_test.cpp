#include <gtest/gtest.h>

#include <cstring>

#include "vcodec/aligned_alloc.h"
#include "vcodec/moving_average.h"
#include "vcodec/parallel_loop.h"

TEST(AlignedAlloc, KeepsAlignmentAndContents) {
    EXPECT_EQ(vc_malloc(0), nullptr);
    EXPECT_EQ(vc_malloc(SIZE_MAX), nullptr);
    void* block = nullptr;
    for (const size_t size : {1, 100, 40, 5000}) {
        ASSERT_TRUE(vc_realloc(&block, size));
        EXPECT_EQ(uintptr_t(block) % 64, 0u);
        EXPECT_TRUE(size == 1 || *static_cast<uint8_t*>(block) == 7);
        std::memset(block, 7, size);
    }
    EXPECT_EQ(vc_realloc(&block, 0), nullptr);
    EXPECT_EQ(block, nullptr);
    vc_freep(&block);
}

TEST(MovingAverage, IsTheRoundedMeanOfItsWindow) {
    EXPECT_FALSE(vc_avg_create(0));
    const auto average = vc_avg_create(3);
    const uint64_t samples[] = {10, 20, 30, 40, 41}, means[] = {10, 15, 20, 30, 37};
    for (size_t i = 0; i < 5; ++i) EXPECT_EQ(vc_avg_add(*average, samples[i]), means[i]);
    vc_avg_reset(*average);
    EXPECT_EQ(vc_avg_get(*average), 0u);
    EXPECT_EQ(vc_avg_add(*average, 1), 1u);
    EXPECT_EQ(vc_avg_add(*average, 2), 2u);
}

TEST(ParallelLoop, CallsEachIndexOnce) {
    for (const int threads : {1, 3, 8}) {
        tParallelLoop loop(threads);
        for (const int count : {0, 1, 2, 7, 8, 30}) {
            std::vector<int> calls(size_t(count), 0);
            for (int round = 0; round < 100; ++round) {
                loop.Run(count, [&](int index) { ++calls[size_t(index)]; });
            }
            EXPECT_EQ(calls, std::vector<int>(size_t(count), 100)) << threads;
        }
    }
}
