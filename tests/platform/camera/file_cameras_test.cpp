/*
 * Writes films and test patterns into a temporary folder and uses them as cameras. Watch() runs a
 * camera until enough pictures have come and returns what a reader function made of each, so the
 * tests compare brightness, lengths or frame numbers. The last test changes the folder while a
 * camera runs and waits for the notice.
 */
#include "platform/camera/file_cameras.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "../../image/jpeg.h"
#include "image/image_converter.h"
#include "support/frame_number.h"
#include "support/temporary_folder.h"

namespace {

// The next `count` pictures of a camera: brightness of the first pixel, or the number in it.
template <typename Read>
auto Watch(Camera& camera, size_t count, Read read) {
    std::vector<decltype(read(tPictureView{}, 0u))> seen;
    Event enough(Event::Reset::Manual);
    uint32_t interval = camera.Modes()[0].intervals[0];
    camera.SetMode(0, interval);
    camera.Start([&](const tPictureView& picture, uint32_t timeMs) {
        if (seen.size() < count) seen.push_back(read(picture, timeMs));
        if (seen.size() == count) enough.Set();
    });
    enough.Wait(10000);
    // Stops the camera before the list is returned, because its sink writes to it. If the wait
    // runs out, the list is too short and the caller's comparison fails.
    camera.Stop();
    return seen;
}

}  // namespace

TEST(FileCameras, FilmsAreCamerasThatBeginAgainAtTheirEnd) {
    const TemporaryFolder folder;
    FileCameras cameras(folder.Path());
    EXPECT_TRUE(cameras.Enumerate().empty());

    std::string film = "YUV4MPEG2 W16 H16 F100:1 Ip C420paldv\n", jpegs;
    for (const char brightness : {40, 80}) {
        film += "FRAME\n" + std::string(16 * 16 * 3 / 2, brightness);
        tOwnedImage image = AllocImage(kI420, 16, 16);
        std::memset(image.pixels.get(), brightness, 16 * 16 * 3 / 2);
        const std::vector<uint8_t> jpeg = Jpeg(image);
        jpegs.append(jpeg.begin(), jpeg.end());
    }
    folder.Write("Film.y4m", film);
    folder.Write("Film.mjpeg", jpegs);
    folder.Write("broken.y4m", "YUV4MPEG2 W0 H16\n");
    folder.Write("notes.txt", "");

    const std::vector<CameraInfo> found = cameras.Enumerate();
    // The two films and broken.y4m, whose width of 0 is noticed only when it is opened; notes.txt
    // isn't listed.
    ASSERT_EQ(found.size(), 3u);
    EXPECT_EQ(found[0].name, "Film");
    EXPECT_EQ(found[1].name, "Film");
    EXPECT_EQ(cameras.Open("broken.y4m"), nullptr);

    const auto first = [](const tPictureView& picture, uint32_t) { return int{*picture.plane[0]}; };
    const auto y4m = cameras.Open("Film.y4m");
    ASSERT_TRUE(y4m);
    EXPECT_EQ(Watch(*y4m, 3, first), std::vector({40, 80, 40}));

    const auto mjpeg = cameras.Open("Film.mjpeg");
    ASSERT_TRUE(mjpeg);
    const auto sizes =
        Watch(*mjpeg, 3, [](const tPictureView& picture, uint32_t) { return picture.bytes; });
    // The first two pictures must use up the whole file, so none of its bytes is lost or counted
    // twice where it is split.
    EXPECT_EQ(sizes[0] + sizes[1], jpegs.size());
    EXPECT_EQ(sizes[2], sizes[0]);
}

TEST(FileCameras, ThePatternsNumberSurvivesScalingAndTellsItsAge) {
    const TemporaryFolder folder;
    folder.Write("Pattern.pattern", "YUY2 640x480 50 15\nnonsense\nI420 320x240 30\n");
    // The FileCameras is a temporary, so the camera has to work on after it is gone.
    const auto camera = FileCameras(folder.Path()).Open("Pattern.pattern");
    ASSERT_TRUE(camera);
    ASSERT_EQ(camera->Modes().size(), 2u);

    struct Size {
        uint32_t format, width, height;
    };
    for (const Size to : {Size{kI420, 640, 480},
                          {kI420, 352, 288},
                          {kI420, 600, 440},
                          {kI420, 248, 200},
                          {kRgb24, 320, 240}}) {
        tImageConverter converter;
        converter.Init({640, 480, kYuy2, {}}, {to.width, to.height, to.format, {}},
                       {.scaleMode = kScaleAutoToo, .keepAspect = true});
        const auto numbers = Watch(*camera, 3, [&](const tPictureView& picture, uint32_t timeMs) {
            const auto number = ReadFrameNumber(*converter.Convert(picture), 640, 480);
            EXPECT_TRUE(number) << to.width;
            // The number stands for a time at 50 pictures a second. Asked 7 ms after the picture's
            // own time, the age must be exactly 7.
            EXPECT_EQ(FrameAgeMs(number.value_or(0), 50, timeMs + 7), 7u);
            return number.value_or(0);
        });
        // The difference is taken in 16 bits, so a wrap does no harm: from 0xFFFF to 1 is 2.
        // Skipped pictures may make it larger.
        EXPECT_GE((numbers[2] - numbers[0]) & 0xFFFF, 2u);
    }
}

TEST(FileCameras, AFileThatGoesIsUnplugged) {
    const TemporaryFolder folder;
    folder.Write("Cam.pattern", "I420 160x120 100\n");
    FileCameras cameras(folder.Path());
    Event changed(Event::Reset::Automatic);
    cameras.Watch([&] { changed.Set(); });

    const auto camera = cameras.Open("Cam.pattern");
    uint32_t interval = 100000;
    camera->SetMode(0, interval);
    camera->Start([](const tPictureView&, uint32_t) {});
    folder.Remove("Cam.pattern");
    EXPECT_TRUE(changed.Wait(10000));
    EXPECT_TRUE(camera->IsLost());
    EXPECT_TRUE(cameras.Enumerate().empty());
    folder.Write("Cam.pattern", "I420 160x120 100\n");
    EXPECT_TRUE(changed.Wait(10000));
}
