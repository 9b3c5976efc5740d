/*
 * Checks how picture layouts are computed and refused, and that tVcConverter turns I420 into other
 * formats and back, keeps its output memory while its settings stay the same and runs only after a
 * successful Init.
 */
#include "vcodec/lib/converter.h"

#include <gtest/gtest.h>

TEST(PictureLayout, PutsPlanesBehindEachOther) {
    // The luma takes 352 x 288 = 101376 bytes and each chroma plane 176 x 144 = 25344, so the
    // third plane starts at 126720 and all ends at 152064.
    const auto planar = vc_picture_layout({352, 288, kI420, {352, 176, 176}});
    ASSERT_TRUE(planar);
    const std::vector<uint8_t> samples(152064);
    const tPictureView picture = vc_picture_fill(samples.data(), *planar);
    EXPECT_EQ(picture.plane[1], samples.data() + 101376);
    EXPECT_EQ(picture.plane[2], samples.data() + 126720);

    // A row of 352 pixels needs 3 x 352 = 1056 bytes, so a stride of 1000 is refused.
    EXPECT_TRUE(vc_picture_layout({352, 288, kRgb24, {1056}}));
    EXPECT_FALSE(vc_picture_layout({352, 288, kRgb24, {1000}}));
    EXPECT_FALSE(vc_picture_layout({352, 288, kMjpg, {}}));
    EXPECT_FALSE(vc_picture_layout({352, 288, kYv12, {}}));
    EXPECT_FALSE(vc_picture_layout({0, 288, kGrey8, {}}));
    // 2^40 bytes don't fit into 32 bits.
    EXPECT_FALSE(vc_picture_layout({1 << 20, 1 << 20, kGrey8, {}}));
    // Strides left out are filled in; an odd width rounds up for chroma, 5 to 3.
    EXPECT_EQ(vc_picture_layout({5, 3, kI420, {}})->stride, (std::array{5u, 3u, 3u}));
}

// One grey in every format and back, with and without another size.
TEST(Converter, KnowsAWayFromAndToI420) {
    for (const uint32_t format : {kI420, kYuv422P, kYuv444P, kYuv410P, kYuv411P, kRgb24X, kRgb24,
                                  kRgb32, kRgb565, kRgb555, kGrey8, kUyyvyy, kYuy2, kUyvy}) {
        for (const auto& [size, width] :
             {std::pair(64u, 64u), {64u, 90u}, {63u, 63u}, {63u, 89u}}) {
            const tImageFormat planar{size, size - 16, kI420, {}};
            const tImageFormat other{width, size - 16, format, {}};
            const tVcOwnedPicture grey = vc_picture_alloc(*vc_picture_layout(planar));
            for (uint32_t plane = 0; plane < 3; ++plane) {
                std::fill_n(grey.plane[plane],
                            grey.stride[plane] * GetPlaneRows(kI420, plane, size - 16),
                            uint8_t(128));
            }
            tVcConverter there, back;
            ASSERT_TRUE(there.Init(other, planar)) << format;
            ASSERT_TRUE(back.Init(planar, other)) << format;
            const auto in_between = there.Run(grey.View());
            ASSERT_TRUE(in_between) << format;
            const auto result = back.Run(*in_between);
            ASSERT_TRUE(result) << format;
            // Five bits for a colour leave steps of 8 between its values.
            const int tolerance = format == kRgb565 || format == kRgb555 ? 8 : 2;
            for (size_t plane = 0; plane < 3; ++plane) {
                // Chroma of 64 x 48, as of 63 x 47, has 32 x 24 samples, so column 31 is its last
                // and row 20 is inside.
                EXPECT_NEAR(result->plane[plane][20 * result->stride[plane] + 31], 128, tolerance)
                    << "format " << format << ", plane " << plane;
            }
        }
    }
}

TEST(Converter, KeepsItsPictureWhenNothingChanges) {
    const tImageFormat from{64, 48, kRgb24, {}}, to{32, 24, kI420, {}};
    const tVcOwnedPicture source = vc_picture_alloc(*vc_picture_layout(from));
    tVcConverter converter;
    EXPECT_FALSE(converter.Run(source.View()));
    ASSERT_TRUE(converter.Init(to, from));
    const uint8_t* samples = converter.Run(source.View())->plane[0];
    ASSERT_TRUE(converter.Init(to, from));
    // The same address shows that the second Init left the output memory in place.
    EXPECT_EQ(converter.Run(source.View())->plane[0], samples);
    EXPECT_FALSE(converter.Init({32, 24, kRgb24X, {}}, from)) << "neither is I420";
    EXPECT_FALSE(converter.Run(source.View()));
}
