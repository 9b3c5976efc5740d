/*
 * Runs the window surface against a real X server, with a second connection that plays the
 * application owning the window. A painter fills the picture with one colour, and the tests look
 * for that colour in the window's pixels from outside. They follow a surface through attaching,
 * resizing, uncovering and detaching, and through the loss of its window or of the whole server.
 * Painting goes on beside the test, so most checks poll until a state is reached.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <optional>
#include <utility>

#include "platform/event.h"
#include "platform/window/window_surface.h"
#include "support/x11_client.h"
#include "support/x11_server.h"

namespace {

// Fills the window with one colour.
class Painter final : public tiWindowEvents {
public:
    // The stride counts bytes, and a row may be longer than width * 4. The top byte is filled in
    // here, so 0x123456 is stored as 0xFF123456.
    void OnPaint(const tCanvas& canvas) override {
        for (uint32_t y = 0; y < canvas.height; ++y) {
            for (uint32_t x = 0; x < canvas.width; ++x) {
                const uint32_t pixel = 0xFF000000 | colour;
                std::memcpy(canvas.pixels + y * canvas.stride + x * 4, &pixel, 4);
            }
        }
        ++paints;
    }
    void OnShown() override {
        ++shows;
        if (surface) surface->TellClient("drawn", {1, 2, 3, -4});
    }
    void OnTimer() override { ++timers; }

    // Atomic because the callbacks run while the test itself sleeps or polls these values.
    std::atomic<uint32_t> colour{0x123456};
    std::atomic<int> paints{0}, shows{0}, timers{0};
    // Must be set before Attach, as OnShown may come as soon as the window is attached.
    tWindowSurface* surface = nullptr;
};

class X11WindowTest : public testing::Test {
protected:
    void SetUp() override {
        // Skipping in SetUp keeps the test's body from running, so client_ is set wherever a body
        // uses it. The surface is made even so, along with the fixture.
        if (!X11Client::IsWanted()) GTEST_SKIP() << "no X server";
        client_.emplace();
        window_ = client_->Open(300, 200);
    }

    Painter painter_;
    std::optional<X11Client> client_;
    xcb_window_t window_ = 0;
    // Declared last and so destroyed first: the painter and the client's connection still exist
    // while the surface goes.
    const std::unique_ptr<tWindowSurface> surface_ = CreateX11Window(LockRank::RenderSink);
};

TEST_F(X11WindowTest, PaintsWhenAskedAndFollowsTheWindowsSize) {
    ASSERT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Ok);
    // The last pixel of 300 x 200, so the picture must reach the far corner.
    EXPECT_TRUE(client_->AwaitPixel(window_, 299, 199, 0x123456));
    painter_.colour = 0x00FF00;
    surface_->Invalidate();
    EXPECT_TRUE(client_->AwaitPixel(window_, 0, 0, 0x00FF00));

    client_->Resize(window_, 900, 700);  // more than one slice, or a larger piece of memory
    EXPECT_TRUE(client_->AwaitPixel(window_, 899, 699, 0x00FF00));
    EXPECT_EQ(surface_->GetSize(), (tWindowSize{900, 700}));
    // Now the other way round: the surface changes the window, and the client sees the new size.
    surface_->Resize({320, 240});
    EXPECT_TRUE(X11Client::Await(
        [&] { return client_->GetSize(window_) == std::array<uint32_t, 2>{320, 240}; }));
}

TEST_F(X11WindowTest, ShowsWhatWasCoveredWithoutPaintingItAgain) {
    ASSERT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Ok);
    ASSERT_TRUE(client_->AwaitPixel(window_, 50, 50, 0x123456));
    // Taken once the first picture is in the window, so that its painting is already counted.
    const int before = painter_.paints;
    const xcb_window_t cover = client_->Open(100, 100);
    client_->Destroy(cover);
    // The first showing came with the first picture. A second one means that the uncovered part
    // was drawn, and the unchanged count of paints below that it came from the kept picture.
    EXPECT_TRUE(X11Client::Await([&] { return painter_.shows > 1; }));
    EXPECT_TRUE(client_->AwaitPixel(window_, 50, 50, 0x123456));
    EXPECT_EQ(painter_.paints, before);
}

TEST_F(X11WindowTest, TellsTheClientAfterThePicture) {
    painter_.surface = surface_.get();
    ASSERT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Ok);
    for (;;) {
        auto* const event = xcb_wait_for_event(client_->Connection());
        ASSERT_NE(event, nullptr);
        // Copied, because the event belongs to the caller and is freed at once. The mask below
        // strips the top bit, which the server sets in events that a client has sent.
        const auto message = *reinterpret_cast<const xcb_client_message_event_t*>(event);
        free(event);
        if ((message.response_type & 0x7F) != XCB_CLIENT_MESSAGE) continue;
        EXPECT_EQ(message.window, window_);
        // The last of the four numbers from OnShown; the cast brings back the sign that the
        // unsigned field has lost.
        EXPECT_EQ(static_cast<int32_t>(message.data.data32[3]), -4);
        break;
    }
    // Read once, without polling: when the message arrives, the picture must already be in the
    // window.
    EXPECT_EQ(client_->GetPixel(window_, 5, 5), 0x123456u);
}

TEST_F(X11WindowTest, RefusesWhatIsNoWindowOfThisProcess) {
    EXPECT_EQ(surface_->Attach(0, painter_), tWindowSurface::Result::NoWindow);
    // A number for which no window has been created.
    EXPECT_EQ(surface_->Attach(window_ + 99, painter_), tWindowSurface::Result::NoWindow);
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    // The child opens a connection of its own and makes a window there, which exists on the server
    // but belongs to another process.
    const pid_t other = fork();
    if (other == 0) {
        auto* const connection = xcb_connect(nullptr, nullptr);
        const auto window = xcb_generate_id(connection);
        const auto* const screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, 9, 9, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, 0, nullptr);
        // Waiting for any reply makes sure that the server has handled the creation before the
        // window's number is passed on.
        free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
        // The pause keeps the connection open, since the server destroys a client's windows when
        // it closes. _exit leaves out the exit handlers inherited from the test program.
        _exit(write(pipes[1], &window, sizeof(window)) == sizeof(window) ? pause() : 1);
    }
    xcb_window_t window = 0;
    ASSERT_EQ(read(pipes[0], &window, sizeof(window)), ssize_t{sizeof(window)});
    EXPECT_EQ(surface_->Attach(window, painter_), tWindowSurface::Result::NoWindow);
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    close(pipes[0]);
    close(pipes[1]);
}

TEST_F(X11WindowTest, LeavesNoPictureBehind) {
    ASSERT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Ok);
    ASSERT_TRUE(client_->AwaitPixel(window_, 5, 5, 0x123456));
    const uint32_t background = 0xABCDEF;
    // A new background does not repaint the window by itself, so the pixel turns to 0xABCDEF only
    // when something clears the window after this.
    xcb_change_window_attributes(client_->Connection(), window_, XCB_CW_BACK_PIXEL, &background);
    client_->GetSize(window_);  // the server has read it
    surface_->Detach();
    EXPECT_TRUE(client_->AwaitPixel(window_, 5, 5, background));
}

TEST_F(X11WindowTest, EndsWithTheWindow) {
    ASSERT_EQ(surface_->Attach(window_, painter_, 5), tWindowSurface::Result::Ok);
    ASSERT_TRUE(X11Client::Await([&] { return painter_.timers > 2; }));
    client_->Destroy(window_);
    int before = -1;
    EXPECT_TRUE(X11Client::Await([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return std::exchange(before, painter_.timers) == before;
    }));
    // Both calls must be harmless when the window is already gone, and the same surface must then
    // take a new one.
    surface_->Invalidate();
    surface_->Detach();

    window_ = client_->Open(10, 10);
    EXPECT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Ok);
    EXPECT_TRUE(client_->AwaitPixel(window_, 5, 5, 0x123456));
}

TEST_F(X11WindowTest, OutlivesItsServer) {
    // The old connection goes first, so that the client made below connects to the new server.
    client_.reset();
    X11Server server("-extension MIT-SHM");  // pictures go in slices there
    client_.emplace();
    window_ = client_->Open(1000, 700);
    ASSERT_EQ(surface_->Attach(window_, painter_, 5), tWindowSurface::Result::Ok);
    EXPECT_TRUE(client_->AwaitPixel(window_, 999, 699, 0x123456));
    server.Kill();
    // With the server dead, asking for pictures and detaching must still return. A new Attach then
    // reports Failed rather than NoWindow, as there is no server to ask about the window.
    for (int i = 0; i < 100; ++i) surface_->Invalidate();
    surface_->Detach();
    EXPECT_EQ(surface_->Attach(window_, painter_), tWindowSurface::Result::Failed);
}

}  // namespace
