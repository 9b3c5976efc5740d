/*
 * Checks the prefilter's luma against formulas written out here, its hold over time and its
 * refusal of small pictures. tPrefilter joins a filter with its input: the constructor sets size
 * and settings, a test fills input.samples, and Run applies the filter and copies the luma out.
 * The filter lives on between calls of Run, and the test of the hold relies on that.
 */
#include "vcodec/filter/prefilter.h"

#include <gtest/gtest.h>

#include <random>

#include "vcodec/scene.h"

namespace {

struct tPrefilter {
    tPrefilter(const tVcPrefilterSettings& settings, int width, int height) : input(width, height) {
        vc_prefilter_resize(filter, width, height);
        vc_prefilter_set(filter, settings);
    }
    // The filtered luma, or nothing when the picture is refused.
    std::vector<uint8_t> Run() {
        const auto layout =
            vc_picture_layout({uint32_t(input.width), uint32_t(input.height), kI420, {}});
        const auto out = vc_prefilter_apply(filter, vc_picture_fill(input.samples.data(), *layout));
        if (!out) return {};
        // Copies width * height bytes in one go, which is right only while the output rows have no
        // padding.
        return {out->plane[0], out->plane[0] + input.width * input.height};
    }

    tVcPrefilter filter;
    tTestPicture input;
};

}  // namespace

TEST(Prefilter, EachFilterFollowsItsFormula) {
    // The weights add up to 128. With k = 0 the sample stays; with k = 32 it becomes (above + 2 *
    // here + below) / 4. For 100, 110, 100, k is 20 and the result (8400 + 5280 + 64) >> 7 = 107.
    const auto comb = [](int above, int here, int below) {
        const int k = std::min(std::abs(2 * here - above - below), 32);
        return ((above + below + 2 * here) * k + 2 * here * (64 - 2 * k) + 64) >> 7;
    };
    const struct {
        tVcPrefilterSettings settings;
        int (*expected)(const uint8_t* at, int pitch);
    } filters[] = {
        {{.line_average = true}, [](const uint8_t* p, int w) { return (p[0] + p[w] + 1) >> 1; }},
        {{.adaptive_blend = true}, nullptr},
        {{.smoothing = true},
         [](const uint8_t* p, int w) { return (4 * p[0] + p[-1] + p[1] + p[-w] + p[w] + 4) >> 3; }},
    };
    for (const auto& [settings, expected] : filters) {
        tPrefilter prefilter(settings, 36, 20);
        std::mt19937 random(1);
        for (uint8_t& sample : prefilter.input.samples) sample = uint8_t(random());
        const std::vector<uint8_t> out = prefilter.Run();
        ASSERT_EQ(out.size(), 36u * 20);
        // Leaves out the border, where the formulas would reach for neighbours outside the
        // picture.
        for (int y = 1; y < 19; ++y) {
            for (int x = 1; x < 35; ++x) {
                const uint8_t* at = prefilter.input.Plane(0) + 36 * y + x;
                ASSERT_EQ(out[size_t(36 * y + x)],
                          expected ? expected(at, 36) : comb(at[-36], at[0], at[36]));
            }
        }
        const uint8_t* last_row = prefilter.input.Plane(0) + 19 * 36;
        EXPECT_TRUE(std::equal(last_row, last_row + 36, out.end() - 36));
    }
}

TEST(Prefilter, HoldsStillWhatHardlyChanges) {
    tPrefilter prefilter({.temporal_hold = true}, 16, 8);
    const auto run = [&](uint8_t value) {
        std::fill(prefilter.input.samples.begin(), prefilter.input.samples.end(), value);
        return int(prefilter.Run().at(5));
    };
    EXPECT_EQ(run(100), 100);
    // 103 is 3 away from the held 100 and gives way to it; 104 is 4 away and replaces it. Compared
    // with the last input, 103, it would have been only 1 away. Then 101 is 3 below 104 and is
    // held again.
    EXPECT_EQ(run(103), 100);
    EXPECT_EQ(run(104), 104);
    EXPECT_EQ(run(101), 104);
}

TEST(Prefilter, RefusesPicturesThatAreTooSmall) {
    EXPECT_TRUE(tPrefilter({.smoothing = true}, 352, 6).Run().empty());
    EXPECT_TRUE(tPrefilter({.line_average = true}, 90, 20).Run().empty());
    EXPECT_FALSE(tPrefilter({}, 352, 6).Run().empty());
}
