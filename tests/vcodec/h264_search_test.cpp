/*
 * Checks two search steps on evenly rising samples, where the best place and its cost can be
 * worked out by hand. The first test holds three subsample refinements against one table. The
 * second walks in whole samples towards a distant match, once within the window's range and once
 * with leave to reload.
 */
#include <gtest/gtest.h>

#include "vcodec/h264/search/fullpel_refine.h"
#include "vcodec/h264/search/subpel_refine.h"

namespace {

constexpr int kPitch = 32;

// A block that rises by so much for each column and row.
struct tSlope {
    int x, y, start;

    void Draw(uint8_t* out, int pitch, int first, int last) const {
        for (int r = first; r < last; ++r) {
            for (int c = first; c < last; ++c) out[r * pitch + c] = uint8_t(x * c + y * r + start);
        }
    }
};

}  // namespace

TEST(H264Search, TakesTheFirstOfTheBestSubsamples) {
    // found holds the cost, then x and y in quarter samples. With a slope of 4 per column, a
    // source that is 2 higher matches half a sample to the right, x = 2. A candidate must cost
    // less than bound: at 65280 = 255 * 256 the block stays where it is.
    const struct {
        tSlope window, source;
        uint16_t bound;
        h264e_match found;
    } cases[] = {
        {{0, 0, 9}, {0, 0, 9}, 1, {0, 0, -2}},
        {{0, 0, 9}, {0, 0, 9}, 0, {0, 0, 0}},
        {{4, 0, 40}, {4, 0, 42}, 999, {0, 2, -2}},
        {{4, 0, 40}, {4, 0, 41}, 999, {0, 1, -1}},
        {{4, 0, 40}, {4, 0, 38}, 999, {0, -2, 2}},
        {{0, 4, 40}, {0, 4, 42}, 999, {0, 2, 2}},
        {{0, 4, 40}, {0, 4, 39}, 999, {0, 0, -1}},
        {{0, 0, 0}, {0, 0, 255}, 65535, {65280, 0, -2}},
        {{0, 0, 0}, {0, 0, 255}, 65280, {65280, 0, 0}},
    };
    for (const auto& c : cases) {
        uint8_t window[18 * kPitch], source[256];
        // One row and one column in, so that drawing from -1 stays inside the array, whose 18 rows
        // hold -1 to 16.
        uint8_t* origin = window + kPitch + 1;
        c.window.Draw(origin, kPitch, -1, 17);
        c.source.Draw(source, 16, 0, 16);
        // c refers to the element itself, so the difference is its index; a copy would break this.
        const int number = int(&c - cases);
        EXPECT_EQ(h264e_subpel_refine16x16_plain(source, origin, kPitch, c.bound), c.found)
            << number;
        EXPECT_EQ(h264e_subpel_refine16x16_sse2(source, origin, kPitch, c.bound), c.found)
            << number;
        EXPECT_EQ(h264e_subpel_refine_part(16, 16, source, origin, kPitch, c.bound), c.found)
            << number;
    }
}

// The picture rises to the right, and the source looks like a place far to the left.
TEST(H264Search, AWalkEndsWithItsRangeUnlessItMayReload) {
    h264e_picture picture(4, 1);
    const tSlope slope{3, 0, 5};
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 64; ++x) *picture.Luma().At(x, y) = uint8_t(slope.x * x + slope.start);
    }
    picture.ExtendEdges();
    uint8_t source[256];
    // Equal to the picture at x = 0, which is 20 samples left of where the window starts.
    slope.Draw(source, 16, 0, 16);

    const auto start = [&] {
        h264e_refwin window;
        window.plane = &picture.Luma();
        h264e_refwin_load(window, 4 * 20, 0);
        window.ResetRanges();
        return window;
    };
    h264e_refwin window = start();
    EXPECT_EQ(window.range_left, 4);
    const h264e_mv predicted{4 * 20, 0};
    h264e_match found = h264e_fullpel_refine_mv_sse2(16, 16, window, source, 60000, predicted);
    // The walk stops after 4 of the 20 samples. With 16 to go, each of the 256 samples is off by 3
    // * 16.
    EXPECT_EQ(found, (h264e_match{256 * 3 * 16, -4, 0}));
    EXPECT_TRUE(window.edge_flag);

    // A fresh window, since the first walk left edge_flag set.
    window = start();
    found = h264e_fullpel_refine_sse2(window, source, 60000, 0, predicted, 3);
    EXPECT_EQ(found, (h264e_match{0, -20, 0}));
    EXPECT_FALSE(window.edge_flag);
}
