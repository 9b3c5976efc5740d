/*
 * Plugs in one fake camera per pixel format, MJPG included, each with a single 640x480 mode, and
 * checks that the modes read from the opened capture come out as one size with one rate.
 */
#include "engine/camera_modes.h"

#include <gtest/gtest.h>

#include "video/capture/fake_cameras.h"

TEST(CameraModes, HaveASizeWhateverTheCamerasFormat) {
    for (const uint32_t format : {kI420, kYv12, kYuy2, kRgb24, kRgb32, kRgb565, kRgb555, kMjpg}) {
        SCOPED_TRACE(format);
        auto cameras = std::make_unique<FakeCameras>();
        cameras->Plug("port 1", "Cam", {{format, 640, 480, {333333}}});
        tCaptureImpl capture(std::move(cameras), [] {});
        capture.EnumDevices();
        ASSERT_EQ(capture.Open("Cam"), 0u);
        tCameraModes modes;
        modes.Update(capture);
        ASSERT_EQ(modes.Sizes().size(), 1u);
        EXPECT_EQ(modes.GetRates(capture, modes.Sizes()[0]).size(), 1u);
    }
}
