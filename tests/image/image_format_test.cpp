/*
 * Checks the arithmetic of picture layouts: strides, total sizes, the places of planes and pixels,
 * and the comparison of frame rates. A size of 0 means that a format or size has no layout, and
 * then AllocImage gives an empty image with zero strides.
 */
#include "image/image_format.h"

#include <gtest/gtest.h>

#include <vector>

#include "image/image.h"

TEST(ImageFormat, LaysPicturesOut) {
    struct Case {
        uint32_t format, width, height;
        std::array<uint32_t, 3> stride;
        uint32_t size;
    };
    // Strides round up to a multiple of 4. I420 at 350x2 has 352 and 176, so 352 * 2 + 176 * 2 =
    // 1056 bytes.
    for (const auto& [format, width, height, stride, size] : std::vector<Case>{
             {kI420, 352, 288, {352, 176, 176}, 152064},
             {kI420, 350, 2, {352, 176, 176}, 1056},
             {kI420, 5, 5, {8, 4, 4}, 64},  // a third row of chroma
             {kYuv422P, 352, 288, {352, 176, 176}, 202752},
             {kYuv444P, 352, 288, {352, 352, 352}, 304128},
             {kRgb24, 350, 2, {1052, 0, 0}, 2104},
             {kYuy2, 5, 1, {12, 0, 0}, 12},
             {kUyvy, 352, 288, {}, 0},
             {kMjpg, 352, 288, {}, 0},
             {kRgb32, 1u << 30, 4, {}, 0},  // beyond 32 bits
         }) {
        EXPECT_EQ(GetImageBufferSize(format, width, height), size) << format;
        const tOwnedImage image = AllocImage(format, width, height);
        EXPECT_EQ(bool(image), size > 0) << format;
        EXPECT_EQ(image.stride, stride) << format;
    }
    const tOwnedImage image = AllocImage(kI420, 352, 288);
    EXPECT_EQ(image.plane[1] - image.plane[0], 101376);
    EXPECT_EQ(image.plane[2] - image.plane[0], 126720);
    // The position is given in luma pixels, so 16, 24 becomes 8, 12 in the chroma plane.
    EXPECT_EQ(GetImagePlaneOffset(image, 1, 16, 24), 12u * 176 + 8);
    // Pixel 5 shares a group with pixel 4, so the offset is that of the group, 8, and not 10.
    EXPECT_EQ(GetImagePlaneOffset(MakeImageFormat(kYuy2, 352, 288), 0, 5, 1), 704u + 8);
}

TEST(ImageFormat, ComparesRatesInWholePictures) {
    // 29.97 rounds to 30. Below, a denominator of 0 counts as 1, and 14.5 rounds up to 15, which
    // differs from 14.
    EXPECT_TRUE(IsSameFrameRate(30000, 1001, 30, 1));
    EXPECT_TRUE(IsSameFrameRate(25, 0, 25, 1));
    EXPECT_FALSE(IsSameFrameRate(29, 2, 14, 1));
}
