/*
 * Checks the converter that is set up once by Init() for a source, a target and options, and then
 * used for one picture after another. Convert() returns a view of the result, ConvertTo() writes
 * into an image of the caller, and both refuse pictures that don't fit the setup.
 */
#include "image/image_converter.h"

#include <gtest/gtest.h>

#include "image/pictures.h"
#include "support/allocation_counter.h"

namespace {

tImageFormat Kind(uint32_t format, uint32_t width, uint32_t height) {
    return {width, height, format, {}};
}

}  // namespace

TEST(ImageConverter, HandsBackWhatNeedsNoWork) {
    tImageConverter converter;
    const auto picture = Picture(kRgb24, 1, 1, {{1, 2, 3}});
    // Before Init() there is nothing to convert with.
    EXPECT_FALSE(converter.Convert(picture.View()));
    ASSERT_TRUE(converter.Init(picture, picture, {}));
    // With equal formats the view points at the caller's own pixels, so nothing is copied.
    EXPECT_EQ(converter.Convert(picture.View())->plane[0], picture.plane[0]);
    EXPECT_FALSE(converter.ConvertTo(picture.View(), picture));
    EXPECT_FALSE(converter.Convert(AllocImage(kRgb24, 2, 1).View()));

    EXPECT_FALSE(converter.Init(Kind(kUyvy, 4, 4), Kind(kI420, 4, 4), {}));
    // A failed Init() also ends the earlier setup, under which this picture was accepted.
    EXPECT_FALSE(converter.Convert(picture.View()));
}

TEST(ImageConverter, TurnsCameraPicturesUpright) {
    tImageConverter converter;
    // Black, white and red from top to bottom, each with a fourth byte of 9. After the flip red
    // comes first, with luma 81 and V 240.
    const auto picture = Picture(kRgb32, 1, 3, {{0, 0, 0, 9, 255, 255, 255, 9, 0, 0, 255, 9}});
    ASSERT_TRUE(converter.Init(picture, Kind(kI420, 1, 3), {.flip = true}));
    const auto upright = converter.Convert(picture.View());
    ASSERT_TRUE(upright);
    EXPECT_EQ(Plane(*upright), (tBytes{81, 235, 16}));
    EXPECT_EQ(Plane(*upright, 2), (tBytes{240, 128}));

    const auto own = AllocImage(kI420, 1, 3, 32);
    ASSERT_TRUE(converter.ConvertTo(picture.View(), own));
    EXPECT_EQ(Plane(own), Plane(*upright));
    // The target has to have the height given to Init(), 3 and not 2.
    EXPECT_FALSE(converter.ConvertTo(picture.View(), AllocImage(kI420, 1, 2)));
}

TEST(ImageConverter, ScalesAndConvertsWithoutTakingMemory) {
    struct Case {
        uint32_t from, to;
    };
    for (const auto& [from, to] :
         {Case{kRgb24, kYuy2}, Case{kI420, kRgb24}, Case{kYuy2, kI420}, Case{kRgb565, kI420}}) {
        tImageConverter converter;
        ASSERT_TRUE(converter.Init(Kind(from, 64, 48), Kind(to, 24, 20),
                                   {.keepAspect = true, .flip = true}));
        const auto picture = AllocImage(from, 64, 48);
        std::fill_n(picture.plane[0], GetImageBufferSize(from, 64, 48), uint8_t{128});
        // Starts counting after Init() and the making of the picture, so what Convert() needs must
        // have been allocated by then.
        const AllocationCounter counter;
        const auto result = converter.Convert(picture.View());
        EXPECT_EQ(counter.Count(), 0u);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->format, to);
        EXPECT_EQ(result->width, 24u);
    }
}
