/*
 * Checks the conversions between pixel formats on pictures small enough to work out by hand. Most
 * go through Convert(), which looks up the function for a pair of formats and runs it into a new
 * image of the same size; variants with swapped bytes or grouped pixels are called directly.
 * Expected bytes are in memory order, so RGB pixels read blue, green, red.
 */
#include "image/colour_converters.h"

#include <gtest/gtest.h>

#include <vector>

#include "image/pictures.h"

namespace {

// A missing or failing converter is reported with both format numbers, and the result is returned
// all the same so that the test goes on.
tOwnedImage Convert(const tImage& source, uint32_t format) {
    tOwnedImage result = AllocImage(format, source.width, source.height);
    const auto stage = FindColorConverter(source.format, format);
    EXPECT_TRUE(stage && stage(source.View(), result)) << source.format << " to " << format;
    return result;
}

tOwnedImage YuvPixel(int y, int u, int v) {
    return Picture(kI420, 1, 1, {{y}, {u}, {v}});
}

}  // namespace

TEST(ColourConverters, TurnYuvIntoRgb) {
    struct Case {
        tBytes yuv, bgr;
    };
    // Luma runs from 16 for black to 235 for white, and results are cut to 0..255. For {255, 255,
    // 255}, blue and red overflow and stay 255, while green is about 278 - 50 - 103 = 125.
    for (const auto& [yuv, bgr] : std::vector<Case>{
             {{16, 128, 128}, {0, 0, 0}},
             {{235, 128, 128}, {255, 255, 255}},
             {{255, 255, 255}, {255, 125, 255}},
             {{81, 90, 240}, {0, 0, 254}},
             {{145, 54, 34}, {1, 255, 0}},
             {{41, 240, 110}, {255, 0, 0}},
             {{120, 100, 160}, {65, 106, 172}},
             {{0, 0, 0}, {0, 136, 0}},
         }) {
        const auto pixel = YuvPixel(yuv[0], yuv[1], yuv[2]);
        EXPECT_EQ(Plane(Convert(pixel, kRgb24)), bgr);
        auto rgb = AllocImage(kRgb24, 1, 1);
        EXPECT_TRUE(ConvertI420ToRGB24Swap(pixel.View(), rgb));
        // The swapped variant has to give the same colours in the opposite byte order.
        EXPECT_EQ(Plane(rgb), tBytes(bgr.rbegin(), bgr.rend()));
    }
    const auto pixel = YuvPixel(120, 100, 160);
    EXPECT_EQ(Plane(Convert(pixel, kRgb32)), (tBytes{65, 106, 172, 255}));
    // Low bits are cut off and the value is stored low byte first. 65, 106, 172 become 8, 26, 21,
    // and 21 << 11 | 26 << 5 | 8 is 0xAB48.
    EXPECT_EQ(Plane(Convert(pixel, kRgb565)), (tBytes{0x48, 0xAB}));
    // Green has five bits here: 21 << 10 | 13 << 5 | 8 is 0x55A8.
    EXPECT_EQ(Plane(Convert(pixel, kRgb555)), (tBytes{0xA8, 0x55}));
}

TEST(ColourConverters, TurnRgbIntoYuv) {
    struct Case {
        tBytes bgr, yuv;
    };
    for (const auto& [bgr, yuv] : std::vector<Case>{
             {{0, 0, 0}, {16, 128, 128}},
             {{255, 255, 255}, {235, 128, 128}},
             {{0, 0, 255}, {81, 90, 240}},
             {{255, 0, 0}, {41, 240, 110}},
             {{50, 100, 200}, {123, 91, 176}},
             {{0, 255, 255}, {210, 16, 146}},
             {{30, 200, 10}, {122, 81, 57}},
         }) {
        const auto i420 = Convert(Picture(kRgb24, 1, 1, {bgr}), kI420);
        EXPECT_EQ((tBytes{i420.plane[0][0], i420.plane[1][0], i420.plane[2][0]}), yuv);
        auto swapped = AllocImage(kI420, 1, 1);
        const auto rgb = Picture(kRgb24, 1, 1, {{bgr[2], bgr[1], bgr[0]}});
        EXPECT_TRUE(ConvertRGB24SwapToI420(rgb.View(), swapped));
        EXPECT_EQ((tBytes{swapped.plane[0][0], swapped.plane[1][0], swapped.plane[2][0]}), yuv);
    }

    tBytes ramp(27);
    // In each pixel green is 9 and red 18 above blue, so luma climbs steadily while the chroma is
    // the same everywhere.
    for (int i = 0; i < 27; ++i) ramp[i] = i * 9;
    const auto odd = Convert(Picture(kRgb24, 3, 3, {ramp}), kI420);
    EXPECT_EQ(Plane(odd), (tBytes{25, 48, 72, 95, 118, 141, 164, 187, 211}));
    // Three pixels need two chroma samples each way, hence four bytes of 123.
    EXPECT_EQ(Plane(odd, 1), tBytes(4, 123));
    EXPECT_EQ(Plane(odd, 2), tBytes(4, 133));
}

TEST(ColourConverters, RepackYuv) {
    const auto i420 =
        Picture(kI420, 3, 3, {{1, 2, 3, 4, 5, 6, 7, 8, 9}, {10, 11, 12, 13}, {20, 21, 22, 23}});
    const auto yuy2 = Convert(i420, kYuy2);
    // An odd width repeats the last luma to fill its group, as in 3, 11, 3, 21. Rows 0 and 1 use
    // the first chroma row, row 2 the second.
    EXPECT_EQ(Plane(yuy2), (tBytes{1, 10, 2, 20, 3, 11, 3, 21,  //
                                   4, 10, 5, 20, 6, 11, 6, 21,  //
                                   7, 12, 8, 22, 9, 13, 9, 23}));
    const auto back = Convert(yuy2, kI420);
    for (uint32_t plane = 0; plane < 3; ++plane) EXPECT_EQ(Plane(back, plane), Plane(i420, plane));
    EXPECT_EQ(Plane(Convert(yuy2, kRgb24)), Plane(Convert(i420, kRgb24)));

    std::array<uint8_t, 18> bytes;  // four pixels share their chroma
    const tImage groups{{3, 3, kUyyvyy, {6}}, {bytes.data()}};
    ASSERT_TRUE(ConvertI420ToUyyvyy(i420.View(), groups));
    // Two chroma samples become one, and halves round up: 10 and 11 give 11, 12 and 13 give 13.
    EXPECT_EQ(Plane(groups), (tBytes{11, 1, 2, 21, 3, 3,  //
                                     11, 4, 5, 21, 6, 6,  //
                                     13, 7, 8, 23, 9, 9}));
    ASSERT_TRUE(ConvertUyyvyyToI420(groups.View(), back));
    EXPECT_EQ(Plane(back), Plane(i420));
    // The finer chroma is lost on the way, so each merged value comes back twice.
    EXPECT_EQ(Plane(back, 2), (tBytes{21, 21, 23, 23}));

    const auto yv12 = Picture(kYv12, 2, 2, {{1, 2, 3, 4}, {20}, {10}});
    const auto swapped = Convert(yv12, kI420);
    // YV12 stores V before U, so the planes change places.
    EXPECT_EQ(Plane(swapped, 1), tBytes{10});
    EXPECT_EQ(Plane(swapped, 2), tBytes{20});
    EXPECT_EQ(Plane(Convert(yv12, kRgb24)), Plane(Convert(swapped, kRgb24)));

    // Two rows of a pair share the mean of their chroma.
    const auto mixed = Convert(Picture(kYuy2, 2, 2, {{1, 10, 2, 20, 3, 13, 4, 24}}), kI420);
    // Halves round up: 10 and 13 give 12, and 20 and 24 give 22.
    EXPECT_EQ(Plane(mixed, 1), tBytes{12});
    EXPECT_EQ(Plane(mixed, 2), tBytes{22});
}

TEST(ColourConverters, RepackRgbAndGrey) {
    const auto bgr = Picture(kRgb24, 1, 1, {{0x4F, 0xA7, 0xFF}});
    // The lost low bits come back as zeros: 0x4F keeps five bits and becomes 0x48, 0xA7 keeps six
    // and becomes 0xA4.
    EXPECT_EQ(Plane(Convert(Convert(bgr, kRgb565), kRgb24)), (tBytes{0x48, 0xA4, 0xF8}));
    EXPECT_EQ(Plane(Convert(Convert(bgr, kRgb555), kRgb32)), (tBytes{0x48, 0xA0, 0xF8, 255}));
    EXPECT_EQ(Plane(Convert(Convert(bgr, kRgb565), kRgb555)), Plane(Convert(bgr, kRgb555)));
    // The weights add up to 1024, and 512 rounds to the nearest. Here 188152 >> 10 is 183.
    EXPECT_EQ(Plane(Convert(bgr, kGrey8)),
              tBytes{(117 * 0x4F + 601 * 0xA7 + 306 * 0xFF + 512) >> 10});
    EXPECT_EQ(Plane(Convert(Picture(kGrey8, 1, 1, {{0x7F}}), kRgb565)), (tBytes{0xEF, 0x7B}));
    // Grey is the luma as it stands, without stretching its range or looking at the chroma.
    EXPECT_EQ(Plane(Convert(YuvPixel(40, 1, 2), kGrey8)), tBytes{40});
}

TEST(ColourConverters, KnowWhatTheyCanDo) {
    EXPECT_FALSE(FindColorConverter(kUyvy, kI420));
    EXPECT_FALSE(FindColorConverter(kRgb24, kRgb24));
    EXPECT_FALSE(FindColorConverter(kGrey8, kI420));
    EXPECT_FALSE(FindColorConverter(kRgb32, kYuy2));
    EXPECT_FALSE(FindColorConverter(kInvalidImageFormat, kI420));

    const auto source = AllocImage(kI420, 16, 16);
    auto narrow = AllocImage(kRgb24, 16, 16);
    // One byte less than the 16 * 3 = 48 that a row needs.
    narrow.stride[0] = 47;
    EXPECT_FALSE(ConvertI420ToRGB24(source.View(), narrow));
    EXPECT_FALSE(ConvertI420ToRGB24(source.View(), AllocImage(kRgb24, 16, 14)));
    tPictureView headless = source.View();
    headless.plane[2] = nullptr;
    EXPECT_FALSE(ConvertI420ToRGB24(headless, AllocImage(kRgb24, 16, 16)));
}
