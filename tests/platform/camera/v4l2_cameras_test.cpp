/*
 * Runs V4l2Cameras and V4l2Camera against a FakeDriver and a temporary folder that takes the place
 * of the device folder. Use() builds a new driver with the given formats and opens its camera;
 * Start() sets a mode and sends the pictures to Pictures. The test then lets the driver take a
 * picture and waits until the sink has counted it, since delivery happens on another thread.
 * Changes to the driver's public fields after Use() affect later requests, so what is read on
 * opening needs the camera opened again.
 */
#include "platform/camera/v4l2_cameras.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fake_driver.h"
#include "platform/camera/v4l2_camera.h"
#include "platform/clock.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;

// What a camera delivered: the first byte of each plane, and the announced length.
struct Pictures {
    Camera::Sink Sink() {
        return [this](const tPictureView& picture, uint32_t timeMs) {
            const std::lock_guard guard(lock);
            // Copies the view but not the pixels, which may be overwritten once the sink returns,
            // so the first bytes are read right here.
            last = picture;
            firstBytes.clear();
            for (const uint8_t* plane : picture.plane) {
                if (plane) firstBytes.push_back(*plane);
            }
            time = timeMs;
            // Counted last, so that a test that has seen the count finds the other fields filled
            // in.
            ++count;
        };
    }
    bool Wait(int expected) {
        for (int i = 0; i < 5000 && count < expected; ++i) usleep(1000);
        // Fails for a picture too many as well as for one too few.
        return count == expected;
    }

    std::mutex lock;
    tPictureView last;
    std::vector<int> firstBytes;
    uint32_t time = 0;
    std::atomic<int> count{0};
};

struct V4l2 : testing::Test {
    void Use(std::vector<FakeDriver::Format> formats) {
        // The old camera goes first, because its calls end in the driver that is replaced next.
        camera.reset();
        driver = std::make_unique<FakeDriver>(std::move(formats));
        calls = driver->Calls();
        folder.Write("video0", "");
        cameras = std::make_unique<V4l2Cameras>(folder.Path(), calls);
        camera = cameras->Open(folder / "video0");
        ASSERT_TRUE(camera);
    }
    CameraError Start(size_t mode) {
        uint32_t interval = camera->Modes()[mode].intervals[0];
        const CameraError error = camera->SetMode(mode, interval);
        return error == CameraError::None ? camera->Start(pictures.Sink()) : error;
    }

    TemporaryFolder folder;
    std::unique_ptr<FakeDriver> driver;
    V4l2Calls calls;
    std::unique_ptr<V4l2Cameras> cameras;
    std::unique_ptr<Camera> camera;
    Pictures pictures;
};

constexpr uint32_t kYuyvSize = 64 * 2 * 48;

}  // namespace

TEST_F(V4l2, ListsCamerasByTheirSocketAndAsksEachOnce) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    std::filesystem::create_directories(folder / "v4l/by-path");
    std::filesystem::create_symlink("../../video0", folder / "v4l/by-path/usb-1");
    // Use() has opened the camera already. From here on, three listings may open the device once
    // in all.
    driver->opened = 0;
    for (int i = 0; i < 3; ++i) {
        const std::vector<CameraInfo> found = cameras->Enumerate();
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(found[0].id, folder / "v4l/by-path/usb-1");
        EXPECT_EQ(found[0].name, "Cam");
    }
    EXPECT_EQ(driver->opened, 1u);

    // video1 can capture only metadata, so it isn't listed, while video0 stays in the list by its
    // earlier answer.
    driver->abilities = V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING;
    folder.Write("video1", "");
    EXPECT_EQ(cameras->Enumerate().size(), 1u);
}

TEST_F(V4l2, LeavesOutCamerasWhosePicturesNobodyCanSee) {
    const FakeDriver::Format infrared{V4L2_PIX_FMT_GREY, 64, 48, 30, 64, 64 * 48};
    Use({infrared});
    EXPECT_EQ(cameras->Enumerate().size(), 0u);
    // Now video1's formats can't be read, so it is listed in spite of the doubt. video0 has
    // already shown that it has only infrared.
    driver->busyCall = VIDIOC_ENUM_FMT;
    folder.Write("video1", "");
    EXPECT_EQ(cameras->Enumerate().size(), 1u) << "who doesn't tell may be a camera";
    Use({infrared, {V4L2_PIX_FMT_MJPEG, 64, 48, 30, 0, 64 * 48}});
    EXPECT_EQ(cameras->Enumerate().size(), 2u);
}

TEST_F(V4l2, AVirtualCameraAppearsWhenItsProgramStarts) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    // The second round shows that neither answer may be kept for good: the same node loses its
    // ability to capture and gets it back, with no change in the folder.
    for (int i = 0; i < 2; ++i) {
        driver->abilities = V4L2_CAP_VIDEO_OUTPUT | V4L2_CAP_STREAMING;
        EXPECT_EQ(cameras->Enumerate().size(), 0u);
        driver->abilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
        EXPECT_EQ(cameras->Enumerate().size(), 1u);
    }
    EXPECT_EQ(driver->openFlags & O_ACCMODE, O_RDONLY) << "else the folder's watch hears it close";
}

TEST_F(V4l2, ACameraMayHaveASizeOfItsOwn) {
    Use({{V4L2_PIX_FMT_YUYV, 0, 0, 0, 0, 0}, {V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    driver->answer = driver->formats[1];
    ASSERT_EQ(Start(0), CameraError::None) << "whatever was asked for";
    ASSERT_TRUE(driver->TakePicture(1, kYuyvSize));
    ASSERT_TRUE(pictures.Wait(1));
    EXPECT_EQ(pictures.last.width, 64u);
    EXPECT_EQ(camera->Modes()[0].width, 64u);

    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    // The sizes are read on opening, hence the second Open(). Without a list the camera has to
    // take the size that VIDIOC_G_FMT reports.
    driver->listsSizes = false;
    camera = cameras->Open(folder / "video0");
    ASSERT_EQ(camera->Modes().size(), 1u);
    EXPECT_EQ(camera->Modes()[0].height, 48u);
}

TEST_F(V4l2, ShowsEveryFormatThatTheEngineCanRead) {
    struct {
        uint32_t pixelFormat, format;
        std::vector<int> firstBytes;  // of a picture full of sevens
    } const cases[] = {
        {V4L2_PIX_FMT_YUV420, kI420, {7, 7, 7}}, {V4L2_PIX_FMT_BGR24, kRgb24, {7}},
        {V4L2_PIX_FMT_YUYV, kYuy2, {7}},         {V4L2_PIX_FMT_MJPEG, kMjpg, {7}},
        {V4L2_PIX_FMT_UYVY, kYuy2, {7}},         {V4L2_PIX_FMT_NV12, kI420, {7, 7, 7}},
    };
    // Grey pictures come first but get no mode, so mode i belongs to cases[i].
    std::vector<FakeDriver::Format> offered{{V4L2_PIX_FMT_GREY, 64, 48, 30, 64, 64 * 48}};
    for (const auto& each : cases) {
        // Rows with a gap, as some drivers have them.
        const uint32_t bytesPerLine =
            GetImageStride(each.format, 64, 0) + (each.format == kMjpg ? 0 : 32);
        offered.push_back({each.pixelFormat, 64, 48, 30, bytesPerLine, 64 * 4 * 48});
    }
    Use(offered);
    ASSERT_EQ(camera->Modes().size(), std::size(cases));
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(camera->Modes()[i].format, cases[i].format);
        // Intervals are in units of 100 ns: 10,000,000 / 30 = 333333.
        EXPECT_THAT(camera->Modes()[i].intervals, ElementsAre(333333));
        ASSERT_EQ(Start(i), CameraError::None);
        ASSERT_TRUE(driver->TakePicture(7, 64 * 48));
        ASSERT_TRUE(pictures.Wait(static_cast<int>(i) + 1));
        camera->Stop();
        EXPECT_EQ(pictures.firstBytes, cases[i].firstBytes);
        EXPECT_TRUE(IsWholePicture(pictures.last));
        EXPECT_LT(Clock::System().TickMs() - pictures.time, 5000u);
    }
}

TEST_F(V4l2, OffersTheUsualModesWithinARange) {
    Use({{V4L2_PIX_FMT_YUYV, 0, 0, 0, 0, 0}});
    std::string sizes;
    for (const CameraMode& mode : camera->Modes()) {
        sizes += std::to_string(mode.width) + "x" + std::to_string(mode.height) + " ";
        EXPECT_THAT(mode.intervals, ElementsAre(333333, 400000, 500000, 666666));
    }
    // These sizes fit the driver's grid of 32 to 640 by 32 and 24 to 480 by 8: 352 is 32 + 10 *
    // 32, and 288 is 24 + 33 * 8. The intervals are 30, 25, 20 and 15 pictures a second, within
    // its 12 to 30.
    EXPECT_EQ(sizes, "160x120 320x240 352x288 640x360 640x480 ");
}

TEST_F(V4l2, SwapsAndSplitsWhatTheEngineLacks) {
    Use({{V4L2_PIX_FMT_UYVY, 64, 48, 30, 128, kYuyvSize},
         {V4L2_PIX_FMT_NV12, 64, 48, 30, 64, 64 * 48 * 3 / 2}});
    // The first two bytes of a plane tell the order. UYVY's 0, 1 must come out swapped as 1, 0.
    // NV12 keeps its luma, and its mixed chroma 0, 1, 2, 3 is split into 0, 2 and 1, 3.
    const auto bytes = [](const uint8_t* plane) { return std::vector<int>(plane, plane + 2); };
    std::vector<std::vector<int>> seen;
    for (size_t mode : {0, 1}) {
        uint32_t interval = 333333;
        ASSERT_EQ(camera->SetMode(mode, interval), CameraError::None);
        std::atomic<bool> done = false;
        ASSERT_EQ(camera->Start([&](const tPictureView& picture, uint32_t) {
            for (const uint8_t* plane : picture.plane) {
                if (plane) seen.push_back(bytes(plane));
            }
            done = true;
        }),
                  CameraError::None);
        driver->TakeCountingPicture();
        while (!done) usleep(1000);
        camera->Stop();
    }
    // Bytes counted from 0 in each picture: 64 x 48 of luma are a multiple of 256.
    EXPECT_THAT(seen, ElementsAre(ElementsAre(1, 0), ElementsAre(0, 1), ElementsAre(0, 2),
                                  ElementsAre(1, 3)));
}

TEST_F(V4l2, APictureKeepsItsAnnouncedLengthAndDamagedOnesAreLeftOut) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    ASSERT_EQ(Start(0), CameraError::None);
    // Has its full length but is marked as damaged, so it is dropped. The next one, a byte short,
    // is delivered; its length shows which of the two arrived.
    driver->TakePicture(1, kYuyvSize, V4L2_BUF_FLAG_ERROR);
    driver->TakePicture(2, kYuyvSize - 1);
    ASSERT_TRUE(pictures.Wait(1));
    EXPECT_EQ(pictures.last.bytes, kYuyvSize - 1);
    for (int i = 2; i <= 20; ++i) {  // the buffers go round
        ASSERT_TRUE(driver->TakePicture(3, kYuyvSize));
        ASSERT_TRUE(pictures.Wait(i));
    }
}

TEST_F(V4l2, AnotherProgramsCameraIsBusy) {
    for (const unsigned long call : {VIDIOC_S_FMT, VIDIOC_REQBUFS, VIDIOC_STREAMON}) {
        Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
        driver->busyCall = call;
        EXPECT_EQ(Start(0), CameraError::Busy);
        driver->busyCall = 0;
        // A failed Start() has to give back what it took. If VIDIOC_STREAMON is refused, the
        // buffers exist already, and left in place they would make the driver answer EBUSY to the
        // next VIDIOC_S_FMT.
        EXPECT_EQ(Start(0), CameraError::None);
        camera->Stop();
    }
}

TEST_F(V4l2, LeavesTheCameraToOtherProgramsWhileItIsStoppedAndKeepsItsMode) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize},
         {V4L2_PIX_FMT_MJPEG, 32, 24, 10, 0, 4 * kYuyvSize}});
    uint32_t interval = 333333;
    ASSERT_EQ(camera->SetMode(0, interval), CameraError::None);
    EXPECT_TRUE(driver->IsFree());
    v4l2_format other{};
    other.fmt.pix.width = 32;
    other.fmt.pix.height = 24;
    other.fmt.pix.pixelformat = V4L2_PIX_FMT_MJPEG;
    v4l2_streamparm slow{};
    slow.parm.capture.timeperframe = {1, 10};
    // Another program sets its own format and rate in the meantime. Start() must set both again,
    // or the camera would deliver MJPEG at 10 pictures a second.
    ASSERT_TRUE(calls.Ask(0, VIDIOC_S_FMT, &other) && calls.Ask(0, VIDIOC_S_PARM, &slow));

    ASSERT_EQ(camera->Start(pictures.Sink()), CameraError::None);
    driver->TakePicture(1, kYuyvSize);
    ASSERT_TRUE(pictures.Wait(1));
    EXPECT_EQ(driver->Present().pixelFormat, uint32_t{V4L2_PIX_FMT_YUYV});
    EXPECT_EQ(driver->interval.denominator, 30u);
}

TEST_F(V4l2, AnUnpluggedCameraIsLost) {
    for (const bool running : {false, true}) {
        Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
        if (running) {
            ASSERT_EQ(Start(0), CameraError::None);
            driver->TakePicture(1, kYuyvSize);
            ASSERT_TRUE(pictures.Wait(1));
        }
        EXPECT_FALSE(camera->IsLost());
        driver->Unplug();
        // There is no wait before this check. A stopped camera gets no pictures that could fail,
        // so the loss must show without a stream.
        EXPECT_TRUE(camera->IsLost());
        camera->Stop();
        EXPECT_EQ(Start(0), CameraError::Failed);
    }
}

TEST_F(V4l2, ABrokenStreamBeginsAnew) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    ASSERT_EQ(Start(0), CameraError::None);
    for (int i = 1; i <= 3; ++i) {
        driver->Break();
        // TakePicture() returns false while the stream is broken or has no queued buffer. Trying
        // every millisecond finds the moment when the engine has restarted it and queued its
        // buffers again.
        for (int ms = 0; ms < 5000 && !driver->TakePicture(1, kYuyvSize); ++ms) usleep(1000);
        ASSERT_TRUE(pictures.Wait(i));
    }
}

TEST_F(V4l2, ACameraThatStopsDeliveringBeginsAnewAndIsLostWhenThatDoesNotHelp) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    camera = std::make_unique<V4l2Camera>(calls, calls.open("", 0), 100);
    ASSERT_EQ(Start(0), CameraError::None);
    // No picture is ever taken here. The first silence leads to a second start, and the silence
    // after that to the loss; a later Start() clears it.
    for (int ms = 0; ms < 5000 && driver->streamsBegun < 2; ++ms) usleep(1000);
    EXPECT_EQ(driver->streamsBegun, 2u);
    for (int ms = 0; ms < 5000 && !camera->IsLost(); ++ms) usleep(1000);
    EXPECT_TRUE(camera->IsLost());
    camera->Stop();
    ASSERT_EQ(Start(0), CameraError::None);
    EXPECT_FALSE(camera->IsLost());
}

TEST_F(V4l2, AControlMayHaveAnAutomaticSwitch) {
    Use({{V4L2_PIX_FMT_YUYV, 64, 48, 30, 128, kYuyvSize}});
    driver->controls = {{V4L2_CID_CONTRAST, 3},
                        {V4L2_CID_EXPOSURE_ABSOLUTE, 5},
                        {V4L2_CID_EXPOSURE_AUTO, V4L2_EXPOSURE_APERTURE_PRIORITY}};
    EXPECT_FALSE(camera->GetControl(CameraProperty::Gain));
    EXPECT_EQ(camera->GetControl(CameraProperty::Contrast)->value, 3);
    EXPECT_TRUE(camera->GetControl(CameraProperty::Exposure)->automatic);

    EXPECT_TRUE(camera->SetControl(CameraProperty::Exposure, 7, false));
    EXPECT_EQ(camera->GetControl(CameraProperty::Exposure)->value, 7);
    EXPECT_FALSE(camera->GetControl(CameraProperty::Exposure)->automatic);
    // With the automatic switch on, the given 9 isn't written, so the 7 set by hand remains.
    EXPECT_TRUE(camera->SetControl(CameraProperty::Exposure, 9, true));
    EXPECT_EQ(camera->GetControl(CameraProperty::Exposure)->value, 7);
}
