#include "video/capture/capture_format.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t kFps60 = 166666, kFps30 = 333333, kFps25 = 400000, kFps15 = 666666,
                   kFps10 = 1000000;

}  // namespace

TEST(CaptureFormat, TheBestModeServesSizeThenRateThenPixels) {
    struct {
        const char* why;
        tCaptureSettings wanted;
        std::vector<CameraMode> modes;
        int best;
    } const cases[] = {
        {"the exact size wins over better pixels",
         {MakeImageFormat(kI420, 352, 288), {20, 1}},
         {{kYuy2, 640, 480, {kFps30}}, {kRgb24, 352, 288, {kFps30}}},
         1},
        {"also over the wanted format in another size",
         {MakeImageFormat(kI420, 640, 360), {20, 1}},
         {{kI420, 640, 480, {kFps30}}, {kYuy2, 640, 360, {kFps30}}},
         1},
        {"of one size the pixels that cost least",
         {MakeImageFormat(kI420, 352, 288), {20, 1}},
         {{kRgb24, 352, 288, {kFps30}}, {kYuy2, 352, 288, {kFps30}}},
         1},
        {"unless they are too slow",
         {MakeImageFormat(kI420, 1280, 720), {30, 1}},
         {{kYuy2, 1280, 720, {kFps10}}, {kMjpg, 1280, 720, {kFps30}}},
         1},
        {"but speed that nobody asked for doesn't count",
         {MakeImageFormat(kI420, 1280, 720), {10, 1}},
         {{kMjpg, 1280, 720, {kFps30}}, {kYuy2, 1280, 720, {kFps10}}},
         1},
        {"nor does a difference that nobody sees",
         {MakeImageFormat(kI420, 640, 480), {30, 1}},
         {{kMjpg, 640, 480, {kFps30}}, {kYuy2, 640, 480, {333667}}},
         1},
        {"larger is better than smaller",
         {MakeImageFormat(kI420, 352, 288), {20, 1}},
         {{kYuy2, 320, 240, {kFps30}}, {kYuy2, 640, 480, {kFps30}}},
         1},
        {"of equals the first",
         {MakeImageFormat(kI420, 352, 288), {20, 1}},
         {{kYuy2, 640, 480, {kFps30}}, {kYuy2, 640, 480, {kFps60}}},
         0},
        {"what can't be converted is left out",
         {MakeImageFormat(kI420, 352, 288), {20, 1}},
         {{kYuv444P, 352, 288, {kFps30}}, {kMjpg, 160, 120, {kFps30}}},
         1},
        {"nothing fits", {}, {{kYuv444P, 352, 288, {kFps30}}}, -1},
    };
    for (const auto& each : cases) {
        const auto best = SelectCompatibleMode(each.modes, each.wanted);
        EXPECT_EQ(best ? static_cast<int>(*best) : -1, each.best) << each.why;
    }
}

TEST(CaptureFormat, TheCameraRunsJustFastEnough) {
    const struct {
        FrameRate wanted;
        std::vector<uint32_t> offered;
        uint32_t chosen;
    } cases[] = {
        {{20, 1}, {kFps30, kFps15}, kFps30}, {{20, 1}, {kFps60, kFps25, kFps30}, kFps25},
        {{30, 1}, {333667, kFps60}, 333667}, {{30, 1}, {kFps10, kFps15}, kFps15},
        {{15, 1}, {kFps60, kFps15}, kFps15},
    };
    for (const auto& each : cases) {
        const CameraMode mode{kYuy2, 640, 480, each.offered};
        EXPECT_EQ(SelectFrameDuration(mode, each.wanted), each.chosen) << each.wanted.numerator;
    }
}

TEST(CaptureFormat, RatesAndDistances) {
    EXPECT_EQ(FrameDurationToRate(kFps30), (FrameRate{30000, 1000}));
    EXPECT_EQ(FrameDurationToRate(0), (FrameRate{0, 0}));
    EXPECT_EQ(GetSizeDistance(640, 480, MakeImageFormat(kI420, 352, 288)), 119808u);
    EXPECT_EQ(GetSizeDistance(320, 240, MakeImageFormat(kI420, 352, 288)), 210176u);
    tImageFormat huge;
    huge.width = huge.height = 0xFFFFFFFF;
    EXPECT_GT(GetSizeDistance(320, 240, huge), uint64_t{1} << 60);
}
