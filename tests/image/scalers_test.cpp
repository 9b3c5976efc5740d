/*
 * Scales, crops and decimates small pictures whose samples reveal where they came from, and checks
 * the results sample by sample. A ramp shows the interpolation, a slope holds its own column or
 * row numbers and so shows which part was cut out, and flat or striped pictures show samples that
 * were skipped or read from beside. The last test covers the choice of a scaler by mode, format
 * and size, which yields one of the functions tested before or none.
 */
#include "image/scalers.h"

#include <gtest/gtest.h>

#include <vector>

#include "image/pictures.h"

namespace {

// Four rows of four: 40 more per column, 10 more per row.
const tBytes kRamp{0, 40, 80, 120, 10, 50, 90, 130, 20, 60, 100, 140, 30, 70, 110, 150};

// Spreads a grey sample over the bytes of a pixel: {0, 40} three times becomes 0, 0, 0, 40, 40,
// 40.
tBytes Times(const tBytes& samples, int count) {
    tBytes repeated;
    for (const int sample : samples) repeated.insert(repeated.end(), count, sample);
    return repeated;
}

// A picture whose samples are their own columns, and one whose samples are their rows.
tOwnedImage Slope(uint32_t format, uint32_t width, uint32_t height, bool down) {
    tOwnedImage image = AllocImage(format, width, height);
    // Formats with fewer planes have null pointers for the rest, which end the loop.
    for (uint32_t plane = 0; plane < 3 && image.plane[plane]; ++plane) {
        // The bytes of one column. With 3 of them in kRgb24, bytes 3 to 5 all get column number 1.
        const uint32_t bytes = GetPlaneRowBytes(format, plane, 1);
        for (uint32_t y = 0; y < GetPlaneRows(format, plane, height); ++y)
            for (uint32_t x = 0; x < GetPlaneRowBytes(format, plane, width); ++x)
                image.plane[plane][y * image.stride[plane] + x] = uint8_t(down ? y : x / bytes);
    }
    return image;
}

}  // namespace

TEST(Scalers, InterpolateFromCornerToCorner) {
    const auto ramp = Picture(kRgb24, 4, 4, {Times(kRamp, 3)});
    const auto two = AllocImage(kRgb24, 2, 2), three = AllocImage(kRgb24, 3, 3);
    // Corners fall on corners, so the ideal result is 0, 120, 30, 150. ScaleBilinear may end one
    // below the exact value.
    EXPECT_TRUE(ScaleBilinear(ramp.View(), two, true));
    EXPECT_EQ(Plane(two), Times({0, 119, 29, 149}, 3));
    // Three samples over four columns are 1.5 columns apart: the middle one lies between 40 and 80
    // and gives 60.
    EXPECT_TRUE(ScaleBilinear(ramp.View(), three, false));
    EXPECT_EQ(Plane(three), Times({0, 60, 119, 15, 75, 134, 29, 89, 149}, 3));
    // This one hits the exact values, such as 120 where ScaleBilinear gives 119.
    EXPECT_TRUE(ResizeRGBBilinear(ramp.View(), three, false));
    EXPECT_EQ(Plane(three), Times({0, 60, 120, 15, 75, 135, 30, 90, 150}, 3));
    // The last argument mirrors each row from left to right.
    EXPECT_TRUE(ResizeRGBBilinear(ramp.View(), three, true));
    EXPECT_EQ(Plane(three), Times({120, 60, 0, 135, 75, 15, 150, 90, 30}, 3));
}

TEST(Scalers, KeepAnEvenPictureEven) {
    struct Size {
        uint32_t width, height;
    };
    for (const uint32_t format : {kI420, kRgb24, kRgb32, kRgb565, kRgb555, kYuy2}) {
        // Sizes below and above the source's 61 x 47, several of them odd.
        for (const auto& [width, height] : std::vector<Size>{
                 {4, 4}, {5, 7}, {33, 9}, {640, 480}, {1500, 60}, {5000, 100}, {97, 301}}) {
            // All planes at once: what is skipped or read from beside shows.
            const auto source = AllocImage(format, 61, 47);
            const uint32_t size = GetImageBufferSize(format, 61, 47);
            std::fill_n(source.plane[0], size, uint8_t{0xFF});
            const auto scaled = AllocImage(format, width, height);
            ASSERT_TRUE(ScaleBilinear(source.View(), scaled, true)) << format;
            for (uint32_t plane = 0; plane < 3 && scaled.plane[plane]; ++plane) {
                // Taken from the result only for its length; the loop overwrites each value.
                auto expected = Plane(scaled, plane);
                // Short colours lose their low bits, the highest of RGB555 has none.
                for (size_t i = 0; i < expected.size(); ++i)
                    expected[i] = format == kRgb555 && i % 2 ? 0x7F : 0xFF;
                ASSERT_EQ(Plane(scaled, plane), expected) << format << ' ' << width;
            }
        }
    }
}

TEST(Scalers, TakeAllSamplesIntoAccountWhenShrinking) {
    // Black and white columns: any that are skipped leave a flat picture black or white.
    auto stripes = AllocImage(kRgb24, 64, 64);
    // Counts through the picture as one run, which needs rows without padding. As 64 is even, the
    // parity of i is that of the column.
    for (uint32_t i = 0; i < 64 * 64; ++i)
        std::fill_n(stripes.plane[0] + i * 3, 3, i % 2 ? 255 : 0);
    const auto small = AllocImage(kRgb24, 8, 8);
    ASSERT_TRUE(ScaleBilinear(stripes.View(), small, false));
    // Each target pixel covers 8 columns, half black and half white, so the mean is 127.5.
    for (const int sample : Plane(small)) EXPECT_NEAR(sample, 128, 1);
    ASSERT_TRUE(ResizeRGBBilinear(stripes.View(), small, false));
    for (const int sample : Plane(small)) EXPECT_NEAR(sample, 128, 1);
}

TEST(Scalers, CutToShapeAroundTheCentre) {
    // 160x120 into 88x72: 146 of 160 columns from 7 on, which chroma can't follow.
    const auto across = Slope(kI420, 160, 120, false);
    const auto cif = AllocImage(kI420, 88, 72);
    ASSERT_TRUE(ScaleBilinear(across.View(), cif, true));
    // The width is 120 * 88 / 72 = 146, rounded down. The cut starts at 6 rather than 7, because
    // column 6 of luma matches column 3 of chroma.
    EXPECT_EQ(Plane(cif)[0], 6);
    // The last column is 6 + 145 = 151, and interpolation ends one below it.
    EXPECT_EQ(Plane(cif)[87], 6 + 145 - 1);
    EXPECT_EQ(Plane(cif, 1)[0], 3);
    EXPECT_EQ(Plane(cif, 1)[43], 3 + 72 - 1);

    const auto down = Slope(kRgb24, 64, 48, true);
    const auto wide = AllocImage(kRgb24, 32, 18);
    ASSERT_TRUE(ScaleBilinear(down.View(), wide, true));
    // 64 * 18 / 32 = 36 rows are kept, and (48 - 36) / 2 = 6 are cut off above them.
    EXPECT_EQ(Plane(wide)[0], 6);  // 36 of 48 rows

    const auto frame = AllocImage(kRgb24, 88, 72);
    ASSERT_TRUE(ResizeRGBBilinear(Slope(kRgb24, 160, 120, false).View(), frame, false));
    // Without chroma planes the cut can start at the odd column 7.
    EXPECT_EQ(Plane(frame)[0], 7);
    EXPECT_EQ(Plane(frame)[87 * 3], 7 + 145);
}

TEST(Scalers, CropAndPaste) {
    const auto across = Slope(kI420, 88, 72, false);
    const auto cut = AllocImage(kI420, 80, 60);
    ASSERT_TRUE(ScaleCrop(across.View(), cut, false));
    // No scaling here: (88 - 80) / 2 = 4 columns go on the left, 2 in chroma.
    EXPECT_EQ(Plane(cut)[0], 4);
    EXPECT_EQ(Plane(cut, 2)[0], 2);

    const auto large = Picture(kGrey8, 3, 2, {tBytes(6, 9)});
    // A smaller source covers only its own samples; the rest of the target keeps its 9s.
    ASSERT_TRUE(ScaleCrop(Picture(kGrey8, 2, 1, {{1, 2}}).View(), large, false));
    EXPECT_EQ(Plane(large), (tBytes{1, 2, 9, 9, 9, 9}));
}

TEST(Scalers, DecimateByWholeFactors) {
    const auto ramp = Picture(kGrey8, 4, 4, {kRamp});
    const auto two = AllocImage(kGrey8, 2, 2);
    ASSERT_TRUE(ScaleDecimate(ramp.View(), two, false));
    // Takes columns 0 and 2 of rows 0 and 2 as they are, without a mean.
    EXPECT_EQ(Plane(two), (tBytes{0, 80, 20, 100}));
    // Refused because the factors differ, 2 across and 4 down; 3 x 3 because 4 / 3 isn't whole.
    EXPECT_FALSE(ScaleDecimate(ramp.View(), AllocImage(kGrey8, 2, 1), false));
    EXPECT_FALSE(ScaleDecimate(ramp.View(), AllocImage(kGrey8, 3, 3), false));
}

TEST(Scalers, AreChosenByModeFormatAndArea) {
    struct Case {
        uint32_t mode, format, width, height;
        tScaleStage scaler;
    };
    for (const auto& [mode, format, width, height, scaler] : std::vector<Case>{
             {kScaleBilinear, kRgb24, 352, 288, nullptr},
             {kScaleBilinear, kRgb24, 320, 240, ScaleBilinear},
             {kScaleBilinear, kGrey8, 320, 240, ScaleCrop},
             {kScaleAutoToo, kRgb24, 320, 240, ScaleCrop},  // 75 % of the area
             {kScaleAutoToo, kRgb24, 320, 230, ScaleBilinear},
             {kScaleAuto, kI420, 360, 280, ScaleBilinear},
             {kScaleDecimate, kI420, 176, 144, ScaleDecimate},
             {6, kI420, 176, 144, nullptr},
         }) {
        // A null result has two meanings: the size is the same already, or the mode is unknown.
        // The area limit lies between 320 x 240, 76 % of the source, and 320 x 230, 73 %.
        EXPECT_EQ(FindScaler(mode, format, 352, 288, width, height), scaler) << width;
    }
    EXPECT_FALSE(ScaleBilinear(Slope(kYuy2, 8, 8, false).View(), AllocImage(kYuy2, 2, 8), false));
}
