#include "video/capture/capture_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <mutex>

#include "fake_cameras.h"
#include "platform/camera/file_cameras.h"
#include "support/allocation_counter.h"
#include "support/frame_number.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;

// Keeps what it hears, and sets an event for each picture.
struct Listener : tiFrameListener {
    void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) override {
        if (changed & kFormatChanged) format = params.format;
        heard += std::to_string(changed);
    }
    void OnFrameReady(const tSourceFrame& frame) override {
        const std::lock_guard guard(lock);
        times.push_back(frame.timeMs);
        formats.push_back(frame.picture.format);
        firstBytes.push_back(*frame.picture.plane[0]);
        heard += "p";
    }
    void OnFrameSourceClosed() override {}

    size_t Count() {
        const std::lock_guard guard(lock);
        return times.size();
    }

    std::mutex lock;
    std::string heard;
    tImageFormat format;
    std::vector<uint32_t> times, formats;
    std::vector<int> firstBytes;
};

// A clock that a test turns while the capture thread reads it.
class TurnedClock : public Clock {
public:
    uint32_t TickMs() const override { return tick; }
    uint64_t WallMicros() const override { return 0; }
    std::atomic<uint32_t> tick{0xFFFFFFF0};  // wraps soon
};

struct CaptureImpl : testing::Test {
    FakeCameras& cameras = *new FakeCameras;
    TurnedClock clock;
    tCaptureImpl capture{std::unique_ptr<CameraSystem>(&cameras), [] {}, clock};
    Listener listener;

    void SetUp() override { capture.AddListener(&listener); }
    void TearDown() override { capture.RemoveListener(&listener); }

    void WaitForPictures(size_t count) {
        while (listener.Count() < count) std::this_thread::yield();
    }
};

}  // namespace

TEST_F(CaptureImpl, CamerasKeepTheirNamesWhileTheyArePluggedIn) {
    cameras.Plug("port 1", "Cam");
    cameras.Plug("port 2", "Cam");
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam", "Cam [2]"));

    cameras.plugged.erase("port 1");
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam [2]"));
    capture.SetInputCallback("Film", [](tZelPicture&) {});
    cameras.Plug("port 3", "Cam");
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam [2]", "Cam", "Film"));
}

TEST_F(CaptureImpl, OpensByNameOrTheFirstThatWorks) {
    cameras.Plug("1", "Taken").use = FakeCameras::State::RefusesToStart;
    cameras.Plug("1b", "Taken too").use = FakeCameras::State::RefusesModes;
    cameras.Plug("2", "Infrared", {});
    cameras.Plug("3", "Good");
    capture.EnumDevices();
    EXPECT_EQ(capture.Start(), ZEL_NO_CAPTURE);
    EXPECT_EQ(capture.Open("Taken"), ZEL_NO_CAPTURE);
    EXPECT_EQ(capture.Open("Taken too"), ZEL_NO_CAPTURE);
    EXPECT_EQ(capture.Open("Infrared"), ZEL_NO_CAMERA);
    EXPECT_EQ(capture.Open(""), ZEL_OK);
    EXPECT_EQ(capture.GetDeviceName(), "Good");
    EXPECT_EQ(capture.Open("Nobody"), ZEL_FAILED);
    EXPECT_FALSE(capture.IsOpened());

    cameras.plugged.erase("3");
    capture.EnumDevices();
    EXPECT_EQ(capture.Open(""), ZEL_NO_CAPTURE) << "another program has them";
    cameras.plugged.clear();
    capture.EnumDevices();
    EXPECT_EQ(capture.Open(""), ZEL_FAILED);
    capture.SetInputCallback("Film", [](tZelPicture&) {});
    EXPECT_EQ(capture.Open(""), ZEL_OK);
    EXPECT_TRUE(capture.IsInputCallbackMode());
}

TEST_F(CaptureImpl, ACameraThatWasLostIsGoneUntilItIsClosed) {
    FakeCameras::State& camera = cameras.Plug("port", "Cam");
    capture.EnumDevices();
    capture.Open("Cam");
    capture.Start();
    camera.lost = true;  // out and in again, before anybody looked
    EXPECT_THAT(capture.EnumDevices(), ElementsAre());
    capture.Close();
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam"));

    camera.lost = false;
    capture.Open("Cam");
    capture.Start();
    camera.lost = true;
    camera.sink = nullptr;
    EXPECT_EQ(capture.Open("Cam"), ZEL_OK);
    EXPECT_TRUE(camera.sink) << "choosing it again helps";
}

TEST_F(CaptureImpl, PicturesComeInTheFormatThatWasAskedFor) {
    FakeCameras::State& camera = cameras.Plug("port", "Cam", {{kYuy2, 64, 48, {666666, 333333}}});
    capture.EnumDevices();
    capture.Open("Cam");
    capture.Start();
    EXPECT_EQ(capture.SetParams({.format = MakeImageFormat(kI420, 32, 24), .rate = {}}), ZEL_OK);
    EXPECT_EQ(capture.SetParams({.format = {}, .rate = FrameRate{20000, 1001}}), ZEL_OK);
    EXPECT_EQ(camera.interval, 333333u);
    EXPECT_TRUE(capture.IsStarted());

    tOwnedImage raw = AllocImage(kYuy2, 64, 48);
    std::fill_n(raw.pixels.get(), 64 * 48 * 2, uint8_t{128});
    tPictureView picture = raw.View();
    const uint32_t whole = 64 * 48 * 2;
    for (const uint32_t bytes : {whole, whole - 1, whole + 100, 0u}) {
        picture.bytes = bytes;
        camera.sink(picture, 7);
    }
    // At first format and rate; the camera's own rate; the new format; one picture was cut off.
    EXPECT_EQ(listener.heard, "321ppp");
    EXPECT_EQ(listener.format, MakeImageFormat(kI420, 32, 24));
    EXPECT_EQ(listener.firstBytes, std::vector<int>({128, 128, 128}));

    capture.RemoveListener(&listener);
    const AllocationCounter counter;
    camera.sink(picture, 7);
    EXPECT_EQ(counter.Count(), 0u);
}

TEST_F(CaptureImpl, TakesCompressedPicturesWhenTheBusHasNoRoomForOthers) {
    auto& camera = cameras.Plug("port", "Cam",
                                {{kYuy2, 640, 480, {333333}},
                                 {kMjpg, 640, 480, {333333}},
                                 {kYuy2, 352, 288, {333333}},
                                 {kMjpg, 352, 288, {333333}}});
    camera.modesWithoutRoom = {0, 2};
    capture.EnumDevices();
    ASSERT_EQ(capture.Open("Cam"), ZEL_OK);
    EXPECT_EQ(camera.mode, 3u);
    ASSERT_EQ(capture.Start(), ZEL_OK);
    EXPECT_EQ(capture.SetParams({MakeImageFormat(kI420, 640, 480), {}}), ZEL_OK);
    EXPECT_EQ(camera.mode, 1u);
    EXPECT_TRUE(camera.sink);
}

TEST_F(CaptureImpl, GoesOnAsItWasWhenTheCameraCannotRunWithNewSettings) {
    auto& camera =
        cameras.Plug("port 1", "Cam", {{kI420, 352, 288, {333333}}, {kI420, 1280, 720, {333333}}});
    camera.widestThatStarts = 640;
    capture.EnumDevices();
    ASSERT_EQ(capture.Open("Cam"), ZEL_OK);
    ASSERT_EQ(capture.Start(), ZEL_OK);
    EXPECT_EQ(capture.SetParams({MakeImageFormat(kI420, 1280, 720), {}}), ZEL_NO_CAPTURE);
    EXPECT_EQ(capture.GetParams().format.width, 352u);
    EXPECT_EQ(listener.format.width, 352u);
    EXPECT_TRUE(camera.sink) << "no more pictures for any call";
}

TEST_F(CaptureImpl, PropertiesStayWithinTheCamerasRange) {
    FakeCameras::State& camera = cameras.Plug("port", "Cam");
    camera.controls[CameraProperty::Brightness] = {5, 2, 9, 1, 4, true};
    capture.EnumDevices();
    capture.Open("Cam");

    CameraControl control;
    ASSERT_EQ(capture.GetCameraProperty(1, control), ZEL_OK);
    EXPECT_EQ(control.value, 5);
    EXPECT_EQ(capture.SetCameraProperty(1, -3, false), ZEL_OK);
    EXPECT_EQ(camera.controls[CameraProperty::Brightness].value, 2);
    EXPECT_FALSE(camera.controls[CameraProperty::Brightness].automatic);

    EXPECT_EQ(capture.GetCameraProperty(0, control), ZEL_INVALID);
    EXPECT_EQ(capture.GetCameraProperty(18, control), ZEL_INVALID);
    EXPECT_EQ(capture.GetCameraProperty(2, control), ZEL_FAILED);  // has others of this group
    EXPECT_EQ(capture.GetCameraProperty(11, control), ZEL_NO_SETTINGS);
}

TEST_F(CaptureImpl, TheClientsPicturesKeepTheFrameRate) {
    std::atomic<int> calls = 0;
    const std::vector<uint8_t> pixels(32 * 24 * 4, 200);
    capture.SetInputCallback("Film", [&](tZelPicture& picture) {
        picture.planes[0] = pixels.data();
        if (calls == 1) picture.width = 16;  // refused
        if (calls == 2) picture.pixels = ZEL_PIXELS_RGB32;
        if (calls == 2) picture.strides[0] = 32 * 4;
        if (calls == 3) picture.planes[0] = nullptr;  // the one before once more
        ++calls;
    });
    capture.Open("Film");
    capture.SetParams({.format = MakeImageFormat(kI420, 32, 24), .rate = FrameRate{15, 1}});
    ASSERT_EQ(capture.Start(), ZEL_OK);
    for (int i = 1; i <= 5; ++i) {
        // The thread reads the clock when it begins.
        while (calls < i) {
            clock.tick = clock.tick + 1;
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    }
    WaitForPictures(4);
    capture.Stop();
    // A busy machine lets the thread make several at once, so there may be more.
    listener.formats.resize(4);
    listener.firstBytes.resize(4);
    EXPECT_EQ(listener.formats, std::vector<uint32_t>({kI420, kRgb32, kRgb32, kRgb32}));
    EXPECT_EQ(listener.firstBytes, std::vector<int>({200, 200, 200, 200}));
    EXPECT_EQ(listener.times[1] - listener.times[0], 133u);
    EXPECT_EQ(listener.times[3] - listener.times[0], 266u);
}

TEST_F(CaptureImpl, AfterAPauseTheClientIsAskedForTenPicturesAtMost) {
    std::atomic<int> calls = 0;
    Event called(Event::Reset::Automatic), release(Event::Reset::Automatic);
    capture.SetInputCallback("Film", [&](tZelPicture&) {
        if (calls++ > 0) return;
        called.Set();
        release.Wait();
    });
    capture.Open("Film");
    capture.SetParams({.format = {}, .rate = FrameRate{30, 1}});
    capture.Start();
    while (!called.Wait(1)) clock.tick = clock.tick + 1;
    clock.tick = clock.tick + 1000;
    release.Set();
    WaitForPictures(11);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    capture.Stop();
    EXPECT_LT(calls, 20);  // of 31
}

TEST_F(CaptureImpl, ARemovedCallbackIsNotCalledAgain) {
    auto context = std::make_unique<std::atomic<int>>(0);
    capture.SetInputCallback("Film", [&context](tZelPicture&) { ++*context; });
    capture.Open("Film");
    capture.Start();
    while (*context == 0) clock.tick = clock.tick + 1;
    capture.SetInputCallback("", nullptr);
    context.reset();
    clock.tick = clock.tick + 1000;
    EXPECT_FALSE(capture.IsStarted());
    EXPECT_THAT(capture.EnumDevices(), ElementsAre());
    EXPECT_EQ(capture.Start(), ZEL_NO_ENGINE);
}

TEST(Capture, TheOpenCameraIsPulledOutAndAnotherStays) {
    const TemporaryFolder folder;
    folder.Write("Cam.pattern", "YUY2 640x480 100\n");
    folder.Write("Cam.y4m", "YUV4MPEG2 W16 H16 F100:1\nFRAME\n" + std::string(384, 'x'));
    Event changed(Event::Reset::Automatic);
    tCaptureImpl capture(std::make_unique<FileCameras>(folder.Path()), [&] { changed.Set(); });
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam", "Cam [2]"));

    struct : tiFrameListener {
        void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
        void OnFrameReady(const tSourceFrame& frame) override {
            if (ReadFrameNumber(frame.picture, 640, 480)) numbered.Set();
        }
        void OnFrameSourceClosed() override {}
        Event numbered{Event::Reset::Manual};
    } listener;
    capture.AddListener(&listener);
    ASSERT_EQ(capture.Open(""), ZEL_OK);
    ASSERT_EQ(capture.Start(), ZEL_OK);
    EXPECT_TRUE(listener.numbered.Wait(10000));

    folder.Remove("Cam.pattern");
    ASSERT_TRUE(changed.Wait(10000));
    EXPECT_EQ(capture.GetDeviceName(), "Cam");
    EXPECT_THAT(capture.EnumDevices(), ElementsAre("Cam [2]"));
    capture.Close();
    EXPECT_EQ(capture.Open("Cam [2]"), ZEL_OK);
    capture.RemoveListener(&listener);
}
