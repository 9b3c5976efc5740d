// Pictures in windows through the public interface alone.
#include <gtest/gtest.h>

#include <cfenv>
#include <optional>

#include "engine/client_kit.h"
#include "engine/video_kit.h"
#include "support/x11_client.h"
#include "support/x11_server.h"

namespace {

// Create() gives this colour to a renderer as its background, so a pixel that is neither this nor
// 0 must come from a picture. The waits below test for exactly that.
constexpr uint32_t kGreen = 0x00FF00;

class Renderer : public testing::Test {
protected:
    void SetUp() override {
        if (!X11Client::IsWanted()) GTEST_SKIP() << "no X server";
        client_.emplace();
        ASSERT_EQ(ZelInit(), 0u);
    }
    // Google Test runs TearDown even when SetUp has skipped, so ZelExit() has to return 0 here
    // without a ZelInit() before it as well.
    void TearDown() override { EXPECT_EQ(ZelExit(), 0u); }

    // Checks with EXPECT, because ASSERT can't be used in a function that returns a value. If
    // creation fails, the caller goes on with id 0 and its own checks fail.
    uint32_t Create(xcb_window_t window, uint32_t type = RENDER_TYPE_AUTOMATIC) {
        tVideoRenderCreateParams params{};
        params.window = window;
        params.frame_rate = 30;
        params.no_frame_timeout = 500;
        params.type = type;
        uint32_t id = 0;
        EXPECT_EQ(ZelRenderCreate(&params, &id), 0u);
        tVideoRenderCallbacks callbacks{};
        callbacks.background = kGreen;
        EXPECT_EQ(ZelRenderSetCallbacks(id, &callbacks), 0u);
        return id;
    }

    // A call of two channels, of which the second one sees the camera of the first.
    void Call(uint32_t (&channels)[2]) {
        // Two loops are needed because each channel sends to the other's port: ports[1 - i] must
        // be known for both before either starts.
        uint16_t ports[2];
        for (int i : {0, 1}) {
            ASSERT_EQ(ZelVideoCreateChannel(&channels[i]), 0u);
            ASSERT_EQ(ZelVideoAllocUDPReceiver(channels[i], "127.0.0.1", 0, 0, 0), 0u);
            ASSERT_EQ(ZelVideoGetUDPReceiver(channels[i], &ports[i], nullptr), 0u);
        }
        ZelVideoSetMute(channels[1], 1);
        // The viewing channel starts first, so it is already receiving when channel 0 sends its
        // first packets.
        for (int i : {1, 0}) {
            tZelVideoStart start{};
            start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
            start.transport.to.udp.remote_host = "127.0.0.1";
            start.transport.to.udp.remote_port = ports[1 - i];
            start.transport.to.udp.local_port = ports[i];
            ASSERT_EQ(ZelVideoStartChannel(channels[i], &start), 0u);
        }
    }

    const VirtualSound sound_;
    // Optional, so that a connection is made only after IsWanted() has agreed, and so that a test
    // can replace it. Members go after TearDown, so window and sound outlive the engine.
    std::optional<X11Client> client_;
};

TEST_F(Renderer, FollowsACallUntilItsWindowAndServerAreGone) {
    // The client from SetUp goes first and the new one comes after the server, as this test needs
    // a server that it may kill.
    client_.reset();
    X11Server server;
    client_.emplace();
    const NumberedPictures camera;
    uint32_t channels[2];
    Call(channels);
    const xcb_window_t window = client_->Open(640, 240);
    const uint32_t id = Create(window);
    // With 0x8001 the renderer gets two participants, the first with number 0 and the second from
    // channels[1]. The second renderer below is given 1 and gets a single one.
    ASSERT_EQ(ZelRenderSetLayout(id, channels[1], 0x8001), 0u);
    uint32_t count = 0;
    EXPECT_TRUE(
        WaitFor([&] { return ZelRenderGetParticipantCount(id, &count) == 0 && count == 2; }));
    tVideoRenderEntry entries[2]{};
    ASSERT_EQ(ZelRenderGetParticipant(id, entries, &count), 0u);
    EXPECT_EQ(entries[0].participant, 0u);
    EXPECT_EQ(entries[1].channel, channels[1]);
    for (const auto& entry : entries) {
        EXPECT_TRUE(WaitFor([&] {
            const uint32_t pixel =
                client_->GetPixel(window, (entry.left + entry.right) / 2, entry.bottom - 20);
            return pixel != kGreen && pixel != 0;
        }));
    }

    Screen screen(camera);
    const tVideoRenderParams target = screen.Target();
    ASSERT_EQ(ZelVideoSetRenderParams(channels[1], 0, &target), 0u);
    // Watches the same channel through a target that needs no window. With 10 pictures so far it
    // waits for the fourteenth, so leftovers of a stopped call are unlikely to be enough.
    const auto callGoesOn = [&] {
        const uint32_t before = screen.Get().pictures;
        return WaitFor([&] { return screen.Get().pictures > before + 3; });
    };
    // The renderer still exists and now draws to a window that is gone. It is deleted only near
    // the end, where the first deletion must still succeed and a repeated one returns 3.
    client_->Destroy(window);
    EXPECT_TRUE(callGoesOn());
    // Who pauses at the moment is shown as soon as he goes on, whatever the counters say.
    ZelVideoSetMute(channels[0], 1);
    ASSERT_EQ(ZelVideoResetIncomingStatistics(channels[1], screen.Get().participant), 0u);
    const uint32_t second = Create(client_->Open(320, 240));
    ASSERT_EQ(ZelRenderSetLayout(second, channels[1], 1), 0u);
    ZelVideoSetMute(channels[0], 0);
    EXPECT_TRUE(
        WaitFor([&] { return ZelRenderGetParticipantCount(second, &count) == 0 && count == 1; }));
    server.Kill();
    EXPECT_TRUE(callGoesOn());

    EXPECT_EQ(ZelRenderDelete(id), 0u);
    EXPECT_EQ(ZelRenderDelete(id), 3u);
    EXPECT_EQ(ZelVideoDeleteChannel(channels[1]), 0u);
    EXPECT_EQ(ZelRenderGetParticipantCount(second, &count), 0u);
}

TEST_F(Renderer, LetsDrawCallbacksHaveTheSurfaceAndNothingElse) {
    const xcb_window_t window = client_->Open(100, 100);
    const uint32_t id = Create(window);
    tVideoRenderCallbacks callbacks{};
    // A lambda without captures, as the field takes a plain function pointer. The surface comes
    // through the timing argument instead: SetExtraA writes its address into the local pointer,
    // and SetExtraB hands it back.
    callbacks.after_draw = [](void*, uint32_t, const tVideoRenderTiming* timing,
                              const tVideoRenderRect*) {
        const tVideoRenderSurface* surface = nullptr;
        ASSERT_EQ(ZelRenderSetExtraA(timing, reinterpret_cast<uintptr_t>(&surface)), 0u);
        std::memset(surface->pixels + 50 * surface->stride, 255, surface->stride);
        EXPECT_EQ(ZelRenderSetExtraB(timing, reinterpret_cast<uintptr_t>(surface)), 0u);
        EXPECT_EQ(ZelRenderDelete(timing->id), ZEL_NOT_ALLOWED);
    };
    ASSERT_EQ(ZelRenderSetCallbacks(id, &callbacks), 0u);
    const uint8_t red[] = {0, 0, 255};
    const tVideoRenderBackground background{1, 1, 3, red};
    ASSERT_EQ(ZelRenderSetBackground(id, 0, &background), 0u);
    EXPECT_TRUE(client_->AwaitPixel(window, 50, 50, 0xFFFFFF));
    EXPECT_EQ(client_->GetPixel(window, 50, 51), 0u);

    // The same id outside a draw callback: the call returns 0 but leaves the pointer null, so
    // there is no surface to write to.
    const tVideoRenderTiming timing{id, 0, 0};
    const tVideoRenderSurface* surface = nullptr;
    EXPECT_EQ(ZelRenderSetExtraA(&timing, reinterpret_cast<uintptr_t>(&surface)), 0u);
    EXPECT_EQ(surface, nullptr);
}

TEST_F(Renderer, DrawsWithTheGraphicsProcessorWhereAsked) {
    setenv("LP_NUM_THREADS", "2", 0);  // the software driver's
    // Programs written in Pascal do so, and drivers make such errors.
    constexpr int kTraps = FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW;
    // A trapped error raises SIGFPE, which ends the process. New threads inherit the setting from
    // their creator, so it can reach drawing threads too. It is taken back at the end because
    // later tests run on this thread.
    feenableexcept(kTraps);
    tVideoRenderCaps caps{};
    ASSERT_EQ(ZelRenderGetCaps(&caps), 0u);
    ASSERT_EQ(caps.types,
              uint32_t{RENDER_TYPE_GDI | RENDER_TYPE_D3D_SHADER1 | RENDER_TYPE_D3D_SHADER2});
    const NumberedPictures camera;
    ASSERT_EQ(ZelVideoSetCaptureState(1), 0u);
    const xcb_window_t window = client_->Open(320, 240);
    const uint32_t id = Create(window, RENDER_TYPE_D3D_SHADER2);
    // The zeroed entry stands for the own camera, so its pictures end with the capture. After the
    // 500 that Create() sets as timeout, the pixel must become 0.
    const tVideoRenderEntry self{};
    ASSERT_EQ(ZelRenderAddParticipant(id, &self), 0u);
    EXPECT_TRUE(WaitFor([&] {
        const uint32_t pixel = client_->GetPixel(window, 160, 120);
        return pixel != kGreen && pixel != 0;
    }));
    ASSERT_EQ(ZelVideoSetCaptureState(0), 0u);
    EXPECT_TRUE(client_->AwaitPixel(window, 160, 120, 0)) << "no picture for half a second";
    EXPECT_EQ(ZelRenderDelete(id), 0u);
    fedisableexcept(kTraps);
}

TEST_F(Renderer, NeedsAWindowAndATypeThatThereIs) {
    tVideoRenderCreateParams params{};
    uint32_t id = 0;
    EXPECT_EQ(ZelRenderCreate(&params, &id), 1u);
    params.window = client_->Open(9, 9);
    params.type = RENDER_TYPE_D3D_STRETCH;
    EXPECT_EQ(ZelRenderCreate(&params, &id), 1u);
    params.type = RENDER_TYPE_AUTOMATIC;
    EXPECT_EQ(ZelRenderCreate(&params, &id), 0u);
    // The call writes the type it has chosen back into the parameters.
    EXPECT_EQ(params.type, uint32_t{RENDER_TYPE_GDI});
}

}  // namespace
