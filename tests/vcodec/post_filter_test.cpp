/*
 * Draws one synthetic picture and checks what the post filters make of it, through the whole chain
 * and one plane at a time. The fixture's Run hands settings to the chain and then filters, while
 * RunAgain filters with the settings and history already there, so tests over time call Run first
 * and RunAgain afterwards. Tests change picture_ between runs and read the outcome through Out,
 * with In giving the source. The plane tests leave the chain aside and pass a strength straight to
 * one filter, which works in place.
 */
#include <gtest/gtest.h>

#include "vcodec/filter/post_filter_chain.h"
#include "vcodec/scene.h"

namespace {

constexpr int kWidth = 48, kHeight = 32;
constexpr int kStride = kWidth / 16;
// Their strengths are 1 and 3.
constexpr uint8_t kFineQp = 10, kCoarseQp = 20;

class PostFilter : public testing::Test {
protected:
    PostFilter() { DrawScene(picture_, 0, 0); }

    void Run(const tVcPostfilterSettings& settings, uint8_t qp = kCoarseQp) {
        chain_.Set(settings);
        RunAgain(qp);
    }
    void RunAgain(uint8_t qp = kCoarseQp) {
        const h264e_frame frame = picture_.Frame();
        tPictureView picture{{kWidth, kHeight, kI420, {}}, {}, 0};
        std::copy_n(frame.planes, 3, picture.plane.begin());
        std::copy_n(frame.strides, 3, picture.stride.begin());
        // One entry per macroblock: 48 x 32 samples make 3 columns and 2 rows, so the table holds
        // 6.
        const std::vector<uint8_t> quantisers(kStride * kHeight / 16, qp);
        result_ = chain_.Run(picture, quantisers, kStride);
    }

    // The source rows have no padding, so the width serves as stride, halved for chroma. Out must
    // go by the stride that the chain reports.
    int In(int x, int y, int plane = 0) {
        return picture_.Plane(plane)[y * (plane ? kWidth / 2 : kWidth) + x];
    }
    int Out(int x, int y, int plane = 0) const {
        return result_.plane[plane][y * result_.stride[plane] + x];
    }

    tTestPicture picture_{kWidth, kHeight};
    tPostFilterChain chain_;
    // Holds pointers and strides, not samples. With no filter active it points into picture_
    // itself, so a later change there shows through.
    tPictureView result_;
};

struct tSmallPlane {
    explicit tSmallPlane(uint8_t value) : samples(size_t(kWidth * kHeight), value) {}

    void Filter(void (*filter)(const tFilterPlane&, const tQuantiserTable&), uint8_t strength) {
        const std::vector<uint8_t> strengths(kStride * kHeight / 16, strength);
        filter({samples.data(), kWidth, kWidth, kHeight, 0}, {strengths, kStride});
    }
    uint8_t& At(int x, int y) { return samples[size_t(y * kWidth + x)]; }

    std::vector<uint8_t> samples;
};

}  // namespace

TEST_F(PostFilter, WithoutAFilterThePicturePassesAsItIs) {
    Run({});
    // Compares addresses, not samples: an idle chain has to hand back the same memory without a
    // copy.
    EXPECT_EQ(result_.plane[0], picture_.Plane(0));
}

TEST_F(PostFilter, AdjustsBrightnessContrastAndColour) {
    tVcPostfilterSettings settings{.adjustment = true, .brightness = 300, .contrast = -5};
    Run(settings);
    // Settings() returns the values after they were confined: 300 came down to 256 and -5 went up
    // to 0.
    EXPECT_EQ(chain_.Settings().brightness, 256);
    EXPECT_EQ(chain_.Settings().contrast, 0);
    EXPECT_EQ(Out(3, 3), 128);

    settings = {.adjustment = true, .brightness = 10, .contrast = 512, .saturation = 128};
    picture_.Plane(0)[0] = 100;
    picture_.Plane(1)[0] = 50;
    Run(settings);
    EXPECT_EQ(Out(0, 0), 93);
    EXPECT_EQ(Out(0, 0, 1), 90);

    // In place behind another filter it leaves the colours alone.
    settings.temporal_smoothing = true;
    Run(settings);
    EXPECT_EQ(Out(0, 0), 93);
    EXPECT_EQ(Out(0, 0, 1), 50);
}

TEST_F(PostFilter, SmoothsSmallChangesOverTime) {
    picture_.Plane(0)[0] = 100;
    picture_.Plane(0)[1] = 100;
    Run({.temporal_smoothing = true});
    EXPECT_EQ(Out(0, 0), 100);
    // A change of 4 is averaged, (100 + 104) / 2 = 102, while the change of 6 next to it passes
    // through.
    picture_.Plane(0)[0] = 104;
    picture_.Plane(0)[1] = 106;
    RunAgain();
    EXPECT_EQ(Out(0, 0), 102);
    EXPECT_EQ(Out(1, 0), 106) << "too large to be noise";
    RunAgain();
    // The input is 104 for the second time, so nothing has changed. Measured against the last
    // result, 102, it would have come out as 103.
    EXPECT_EQ(Out(0, 0), 104) << "compared with the last input, not with the last result";
}

TEST_F(PostFilter, TurnsThePictureAlsoBehindOtherFilters) {
    for (const bool smoothes : {false, true}) {
        Run({.temporal_smoothing = smoothes, .flip = true, .mirror = true});
        // Mirroring takes column 5 from 47 - 5 = 42 and flipping takes row 2 from 31 - 2 = 29.
        // Chroma does the same within 24 x 16.
        EXPECT_EQ(Out(5, 2), In(kWidth - 6, kHeight - 3));
        EXPECT_EQ(Out(5, 2, 2), In(kWidth / 2 - 6, kHeight / 2 - 3, 2));
        Run({.temporal_smoothing = smoothes, .flip = true});
        EXPECT_EQ(Out(5, 2), In(5, kHeight - 3));
    }
}

TEST_F(PostFilter, NeverWritesTheDecodersPicture) {
    const std::vector<uint8_t> before = picture_.samples;
    Run({.deblocking = true,
         .deringing = true,
         .temporal_smoothing = true,
         .adjustment = true,
         .flip = true},
        51);
    // The second run gives temporal smoothing a previous picture to work with.
    RunAgain(51);
    EXPECT_EQ(picture_.samples, before);
}

TEST(PlaneFilters, SoftenStepsBetweenBlocksBelowTheQuantisersStep) {
    struct {
        // At strength 3 a step of 4 loses 1 on either side, so 100 and 104 become 101 and 103, but
        // a step of 6 stays. At strength 1 the pair 10, 11 swaps while 11, 10 stays, so the
        // direction of the step matters.
        uint8_t strength;
        int above, below, new_above, new_below;
    } const cases[] = {{3, 100, 104, 101, 103}, {3, 104, 100, 103, 101}, {1, 10, 11, 11, 10},
                       {1, 11, 10, 11, 10},     {3, 100, 106, 100, 106}, {0, 10, 11, 10, 11}};
    for (const auto& c : cases) {
        tSmallPlane plane(uint8_t(c.below));
        // Fills rows 0 to 7, which puts the step between rows 7 and 8, on a block border.
        std::fill_n(plane.samples.begin(), 8 * kWidth, uint8_t(c.above));
        plane.Filter(pf_deblock_plane, c.strength);
        // At the left, where no block is smoothed as a whole.
        EXPECT_EQ(plane.At(2, 7), c.new_above) << c.above << " " << c.below;
        EXPECT_EQ(plane.At(2, 8), c.new_below) << c.above << " " << c.below;
    }
}

TEST(PlaneFilters, AFlatBlockBecomesARamp) {
    // Columns that climb by 8 from one block of four to the next.
    tSmallPlane plane(0);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) plane.At(x, y) = uint8_t(40 + x / 4 * 8);
    }
    plane.Filter(pf_deblock_plane, 20);
    // Unfiltered, the row would be flat within four columns and then jump by 8. The bounds ask for
    // a rise that never turns back and has no full jump left.
    for (int x = 9; x < 40; ++x) {
        EXPECT_GE(plane.At(x, 13), plane.At(x - 1, 13)) << x;
        EXPECT_LT(plane.At(x, 13) - plane.At(x - 1, 13), 8) << x;
    }
}

TEST(PlaneFilters, RingingGoesAndTheEdgeStays) {
    tSmallPlane plane(50);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            // A checkerboard of 3 up and 3 down lies over both levels. The edge at column 20 falls
            // inside the block of columns 16 to 23, so the filter meets both levels in one block.
            plane.At(x, y) = uint8_t((x < 20 ? 50 : 200) + ((x + y) % 2 ? 3 : -3));
        }
    }
    const std::vector<uint8_t> before = plane.samples;
    plane.Filter(pf_dering_plane, 1);
    EXPECT_EQ(plane.samples, before) << "too weak to change a level";
    plane.Filter(pf_dering_plane, 12);
    // Columns 17 and 22 have direct neighbours on their own side alone and lose the ripple: 53
    // becomes 50 and 197 becomes 200. Columns 19 and 20 touch the edge and must keep their values.
    EXPECT_EQ(plane.At(17, 12), 50);
    EXPECT_EQ(plane.At(22, 12), 200);
    EXPECT_EQ(plane.At(19, 12), before[12 * kWidth + 19]);
    EXPECT_EQ(plane.At(20, 12), before[12 * kWidth + 20]);
    EXPECT_EQ(plane.At(3, 12), before[12 * kWidth + 3]) << "outermost blocks stay";
}
