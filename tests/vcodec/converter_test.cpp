#include "vcodec/lib/converter.h"

#include <gtest/gtest.h>

TEST(PictureLayout, PutsPlanesBehindEachOther) {
    const int32_t rows[3] = {352, 176, 176};
    const auto planar = vc_picture_layout(tVcPixelFormat::Yuv420p, 352, 288, &rows);
    ASSERT_TRUE(planar);
    EXPECT_EQ(planar->offset[1], 101376u);
    EXPECT_EQ(planar->offset[2], 126720u);
    EXPECT_EQ(planar->size, 152064u);

    const int32_t exact[3] = {1056}, narrow[3] = {1000};
    EXPECT_EQ(vc_picture_layout(tVcPixelFormat::Rgb24, 352, 288, &exact)->size, 304128u);
    EXPECT_FALSE(vc_picture_layout(tVcPixelFormat::Rgb24, 352, 288, &narrow));
    EXPECT_FALSE(vc_picture_layout(static_cast<tVcPixelFormat>(14), 352, 288));
    EXPECT_FALSE(vc_picture_layout(tVcPixelFormat::Gray, 0, 288));
    EXPECT_FALSE(vc_picture_layout(tVcPixelFormat::Gray, 1 << 20, 1 << 20));
    EXPECT_EQ(vc_picture_layout(tVcPixelFormat::Yuv420p, 5, 3)->size, 15u + 2 * 3 * 2);
}

// One grey in every format and back, with and without another size.
TEST(Converter, KnowsAWayFromAndToYuv420p) {
    using enum tVcPixelFormat;
    for (uint32_t code = 0; code < kVcPixelFormats; ++code) {
        const auto format = tVcPixelFormat(code);
        if (format == Uyyvyy411) continue;
        for (const int32_t width : {64, 90}) {
            const tVcConverter::tSide planar{Yuv420p, 64, 48}, other{format, width, 48};
            tVcOwnedPicture grey = vc_picture_alloc(*vc_picture_layout(Yuv420p, 64, 48));
            std::fill_n(grey.samples.get(), grey.layout.size, uint8_t(128));
            tVcConverter there, back;
            ASSERT_TRUE(there.Init(other, planar)) << code;
            ASSERT_TRUE(back.Init(planar, other)) << code;
            const tVcPicture* in_between = there.Run(grey.View());
            ASSERT_TRUE(in_between) << code;
            const tVcPicture* result = back.Run(*in_between);
            ASSERT_TRUE(result) << code;
            const int tolerance = format == Rgb565 || format == Rgb555 ? 8 : 2;
            for (int plane = 0; plane < 3; ++plane) {
                EXPECT_NEAR(result->data[plane][20 * result->linesize[plane] + 31], 128, tolerance)
                    << "format " << code << ", plane " << plane;
            }
        }
    }
}

TEST(Converter, KeepsItsPictureWhenNothingChanges) {
    tVcOwnedPicture source = vc_picture_alloc(*vc_picture_layout(tVcPixelFormat::Rgb24, 64, 48));
    const tVcConverter::tSide from{tVcPixelFormat::Rgb24, 64, 48},
        to{tVcPixelFormat::Yuv420p, 32, 24};
    tVcConverter converter;
    EXPECT_EQ(converter.Run(source.View()), nullptr);
    ASSERT_TRUE(converter.Init(to, from));
    const uint8_t* samples = converter.Run(source.View())->data[0];
    ASSERT_TRUE(converter.Init(to, from));
    EXPECT_EQ(converter.Run(source.View())->data[0], samples);
    EXPECT_FALSE(converter.Init({tVcPixelFormat::Bgr24, 32, 24}, from)) << "neither is Yuv420p";
    EXPECT_EQ(converter.Run(source.View()), nullptr);
}
