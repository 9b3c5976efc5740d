/*
 * Checks when the pool uses memory again, when it gives it back, and that threads and mirroring
 * work with it. A frame is idle once its last handle is gone. Reuse shows in an equal plane
 * address or in no allocations, and a clock moved by hand makes frames age.
 */
#include "video/video_frame_pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <thread>

#include "support/allocation_counter.h"

TEST(VideoFramePool, UsesMemoryAgainWhereItFits) {
    tVideoFramePool pool;
    auto frame = pool.Take(kRgb24, 352, 288);
    frame->flags = 5;
    const uint8_t* memory = frame->image.plane[0];
    auto share = frame;
    frame = {};
    const auto second = pool.Take(kRgb24, 352, 288);
    EXPECT_NE(second->image.plane[0], memory);  // still shared

    share = {};
    const auto small = pool.Take(kRgb24, 176, 144);
    EXPECT_NE(small->image.plane[0], memory);  // less than half of it
    // These are 307200 bytes of pixels against 304128 before, so this needs a buffer with some
    // room beyond its first picture.
    const auto other = pool.Take(kRgb32, 320, 240);
    EXPECT_EQ(other->image.plane[0], memory);
    EXPECT_EQ(other->image.stride[0], 1280u);
    EXPECT_EQ(other->flags, 0u);

    EXPECT_FALSE(pool.Take(kMjpg, 352, 288));
    // 2^31 x 2^31 x 4 bytes are 2^64, which wraps to 0 in 64 bits; that must not pass for a small
    // frame.
    EXPECT_FALSE(pool.Take(kRgb32, 1u << 31, 1u << 31));
}

TEST(VideoFramePool, TakesNothingFromTheHeapOnceWarm) {
    ManualClock clock;
    tVideoFramePool pool(clock);
    const auto show = [&] {
        const auto picture = pool.Take(kRgb24, 640, 480), scaled = pool.Take(kRgb24, 352, 288);
        clock.Advance(40);
    };
    for (int i = 0; i < 3; ++i) show();
    const AllocationCounter counter;
    // 4 s in all, longer than the idle time that costs a frame in the next test: regular use must
    // keep both.
    for (int i = 0; i < 100; ++i) show();
    EXPECT_EQ(counter.Count(), 0u);
}

TEST(VideoFramePool, GivesBackOneIdleFrameAtATime) {
    ManualClock clock;
    tVideoFramePool pool(clock);
    const auto takeAll = [&] {
        return std::array{pool.Take(kGrey8, 64, 64), pool.Take(kRgb24, 640, 480),
                          pool.Take(kRgb24, 640, 480)};
    };
    takeAll();
    clock.Advance(2001);
    {
        const auto used = pool.Take(kGrey8, 64, 64);
    }  // its release frees one of the large ones
    const AllocationCounter counter;
    {
        const auto left = pool.Take(kRgb24, 640, 480);
    }
    EXPECT_EQ(counter.Count(), 0u);
    const auto all = takeAll();
    // One large frame is left and two are wanted. Without an active counter the count would stay
    // 0.
    if (AllocationCounter::IsActive()) {
        EXPECT_GT(counter.Count(), 0u);
    }
}

TEST(VideoFramePool, ServesThreadsAtOnce) {
    tVideoFramePool pool;
    const auto shared = pool.Take(kGrey8, 64, 64);
    const auto work = [&](uint8_t mark) {
        for (int i = 0; i < 500; ++i) {
            const auto share = shared;
            const auto own = pool.Take(kGrey8, 64, 64);
            // If both threads got the same buffer, one would find the other's mark in it.
            std::fill_n(own->image.plane[0], 4096, mark);
            ASSERT_EQ(std::count(own->image.plane[0], own->image.plane[0] + 4096, mark), 4096);
        }
    };
    // Joined when it is destroyed, which is before the frame and the pool are.
    std::jthread other(work, 1);
    work(2);
}

TEST(VideoFramePool, RemembersWhatIsMirrored) {
    tVideoFramePool pool;
    const auto picture = pool.Take(kRgb24, 2, 1), scaled = pool.Take(kRgb24, 2, 1);
    // Two pixels, 1 2 3 and 4 5 6: mirrored, the row begins with 4.
    std::iota(picture->image.plane[0], picture->image.plane[0] + 6, uint8_t{1});
    tVideoFramePool::MirrorFrame(*picture);
    EXPECT_TRUE(picture->mirrored);
    EXPECT_EQ(picture->image.plane[0][0], 4);
    ASSERT_TRUE(tVideoFramePool::ScaleFrame(*scaled, *picture, true));
    EXPECT_FALSE(scaled->mirrored);
    EXPECT_EQ(scaled->image.plane[0][0], 1);
    EXPECT_FALSE(tVideoFramePool::ScaleFrame(*pool.Take(kRgb32, 2, 1), *picture, false));
}
