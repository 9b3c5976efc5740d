#include <gtest/gtest.h>

#include <cstdlib>

#include "video/render/canvas_image.h"
#include "video/render/graphics_tile_painter.h"
#include "video/render/plain_tile_painter.h"

namespace {

// Both painters must give the same picture: colours, place and size, not each rounding, of which a
// shrunk I420 picture sees many.
class TilePainters : public testing::TestWithParam<bool> {
protected:
    static constexpr uint32_t kWidth = 200, kHeight = 100;

    void SetUp() override {
        // The software driver starts a thread for each processor.
        setenv("LP_NUM_THREADS", "2", 0);
        graphics_ = tGraphicsTilePainter::Create(GetParam());
        ASSERT_NE(graphics_, nullptr);
    }

    // Slopes of brightness and colour.
    tVideoFrameRef Picture(uint32_t format, uint32_t width, uint32_t height) {
        tVideoFrameRef frame = pool_.Take(format, width, height);
        const tImage& image = frame->image;
        for (uint32_t plane = 0; plane < 3 && image.plane[plane]; ++plane) {
            const uint32_t bytes = GetPlaneRowBytes(format, plane, width);
            const uint32_t rows = GetPlaneRows(format, plane, height);
            for (uint32_t y = 0; y < rows; ++y) {
                for (uint32_t x = 0; x < bytes; ++x) {
                    image.plane[plane][y * image.stride[plane] + x] =
                        uint8_t(60 + x * 60 / bytes + y * 60 / rows + plane * 20);
                }
            }
        }
        return frame;
    }

    static std::vector<uint8_t> Paint(tiTilePainter& painter, std::span<const tTile> tiles) {
        std::vector<uint8_t> pixels(kWidth * kHeight * 4, 200);
        painter.Draw({pixels.data(), kWidth, kHeight, kWidth * 4}, tiles);
        return pixels;
    }

    tVideoFramePool pool_;
    tPlainTilePainter plain_;
    std::unique_ptr<tGraphicsTilePainter> graphics_;
};

INSTANTIATE_TEST_SUITE_P(ByBothShaders, TilePainters, testing::Bool());

TEST_P(TilePainters, Agree) {
    for (const auto format : {kI420, kRgb24}) {
        const tTile tiles[] = {
            {Picture(format, 64, 48), {0, 0, 64, 48}},       // as it is
            {Picture(format, 33, 25), {70, 2, 134, 50}},     // larger, of odd size
            {Picture(format, 320, 240), {140, 5, 180, 35}},  // much smaller
            {Picture(format, 64, 48), {180, 60, 244, 108}},  // partly outside
            {Picture(format, 64, 48), {-40, 60, 24, 108}},   // on the other side
            {Picture(format, 64, 48), {0, 0, 0, 0}},         // hidden
            {{}, {100, 60, 120, 80}},                        // no picture yet
        };
        for (int round = 0; round < 2; ++round) {  // the second one uses what was kept
            const auto plain = Paint(plain_, tiles), graphics = Paint(*graphics_, tiles);
            int worst = 0;
            for (size_t i = 0; i < plain.size(); ++i)
                worst = std::max(worst, std::abs(plain[i] - graphics[i]));
            EXPECT_LE(worst, 16) << format;
        }
    }
}

// The client may place a picture anywhere; the others are drawn all the same.
TEST_P(TilePainters, TakeAnyPlace) {
    const tTile other{Picture(kRgb24, 64, 48), {100, 40, 164, 88}};
    constexpr size_t kInOther = (60 * kWidth + 130) * 4;
    const uint8_t plain = Paint(plain_, {&other, 1})[kInOther];
    const uint8_t graphics = Paint(*graphics_, {&other, 1})[kInOther];
    ASSERT_NE(plain, 200);
    ASSERT_NE(graphics, 200);
    constexpr int32_t kLeast = INT32_MIN, kMost = INT32_MAX;
    const tVideoRenderRect places[] = {
        {kLeast, kLeast, kMost, kMost}, {0, 0, kMost, kMost},
        {kLeast, kLeast, 1, 1},         {kLeast, 0, kMost, 1},
        {-70000, -70000, 70000, 70000}, {kMost, kMost, kLeast, kLeast},
        {-20000, 0, 20000, 100},
    };
    for (const auto& place : places) {
        for (const auto format : {kI420, kRgb24}) {
            const tTile tiles[] = {{Picture(format, 64, 48), place}, other};
            EXPECT_EQ(Paint(plain_, tiles)[kInOther], plain) << place.left;
            EXPECT_EQ(Paint(*graphics_, tiles)[kInOther], graphics) << place.left;
        }
    }
}

}  // namespace
