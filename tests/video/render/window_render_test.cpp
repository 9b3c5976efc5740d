/*
 * Tests tWindowRender, a sink that takes pictures from a source and paints them in a window, here
 * mostly a MemoryWindow. Open() attaches the source and the window; Show() gives a picture to the
 * sink, whose own thread passes it on, so a test has to wait with AwaitPaint() before it reads
 * pixels. The last test makes its sink with CreateRenderSink and draws on an X server, if there is
 * one.
 */
#include "video/render/window_render.h"

#include <gtest/gtest.h>

#include "base/owed_calls.h"
#include "support/memory_window.h"
#include "support/test_frame_source.h"
#include "support/x11_client.h"

namespace {

// White is what surrounds a picture, grey what a picture filled with 0x40 looks like.
constexpr uint32_t kWhite = 0xFFFFFF, kGrey = 0x404040;

class WindowRender : public testing::Test {
protected:
    // Fills in params_, which stays as it is afterwards, so that a test can open a second sink on
    // the same window and source.
    void Open(uint32_t flags, uint32_t width = 0, uint32_t height = 0) {
        params_.render.type = RENDER_TYPE_WINDOW;
        params_.render.target.window = 17;
        params_.render.width = width;
        params_.render.height = height;
        params_.render.flags = flags;
        params_.source = source_;
        ASSERT_EQ(sink_.Open(params_), ZEL_OK);
    }
    // The sink's own thread hands pictures to the window.
    bool AwaitPaint() {
        // Turns again and again, since a single turn may come before the thread has handed over
        // the picture.
        return X11Client::Await([&] { return window_->Turn(); });
    }

    const std::shared_ptr<TestFrameSource> source_ = std::make_shared<TestFrameSource>();
    tRenderSinkParams params_;
    tVideoFramePool pool_;
    // Owned by sink_, like the window of the other fixture; wide and low, so that scaling and
    // centring give different places.
    MemoryWindow* window_ = new MemoryWindow({400, 100});
    tWindowRender sink_{pool_, std::unique_ptr<tWindowSurface>(window_)};
};

TEST_F(WindowRender, PlacesThePictureAsTheFlagsSay) {
    using Rect = std::array<int32_t, 4>;
    // Rectangles are left, top, right, bottom for a picture of 352 by 288 in 400 by 100. Centred:
    // (400 - 352) / 2 = 24. Scaled with its shape kept: 352 * 100 / 288 = 122 wide, and centred
    // (400 - 122) / 2 = 139. Without scaling the rows below 100 are cut off.
    const struct {
        uint32_t flags;
        Rect drawn;
        uint32_t format = kRgb24;
    } cases[] = {
        {0, {0, 0, 352, 100}},
        {0, {0, 0, 352, 100}, kRgb32},
        {RENDER_FLAG_CENTER, {24, 0, 376, 100}},
        {RENDER_FLAG_SCALE, {0, 0, 400, 100}},
        {RENDER_FLAG_SCALE | RENDER_FLAG_KEEP_ASPECT, {0, 0, 122, 100}},
        {RENDER_FLAG_SCALE | RENDER_FLAG_KEEP_ASPECT | RENDER_FLAG_CENTER, {139, 0, 261, 100}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.flags);
        Open(c.flags);
        ASSERT_TRUE(window_->Turn());
        EXPECT_EQ(window_->At(200, 50), 0u);  // black without a picture
        // The black paint was the only one due; without a picture or a change there is nothing
        // more to paint.
        EXPECT_FALSE(window_->Turn());
        source_->Show(c.format, 352, 288, 0x40);
        ASSERT_TRUE(AwaitPaint());
        EXPECT_EQ(window_->told.first, "Tavrel::tWindowRender::OnDrawEnd");
        EXPECT_EQ(window_->told.second, c.drawn);
        // The first and last column of the picture must be grey and the columns right beside it
        // white, where the window has any.
        const uint32_t left = c.drawn[0], right = c.drawn[2];
        EXPECT_EQ(window_->At(left, 0), kGrey);
        EXPECT_EQ(window_->At(right - 1, 99), kGrey);
        if (left > 0) {
            EXPECT_EQ(window_->At(left - 1, 50), kWhite);
        }
        if (right < 400) {
            EXPECT_EQ(window_->At(right, 50), kWhite);
        }
        sink_.Close();
    }
}

TEST_F(WindowRender, MirrorsAndFitsTheWindow) {
    Open(RENDER_FLAG_MIRROR | RENDER_FLAG_FIT_WINDOW, 320, 240);
    // The size given to Open holds until a picture comes; then the window takes the picture's
    // size.
    EXPECT_EQ(window_->GetSize(), (tWindowSize{320, 240}));
    window_->Turn();
    tOwnedImage image = AllocImage(kRgb24, 64, 48);
    std::fill_n(image.pixels.get(), size_t{image.stride[0]} * 48, uint8_t{0x40});
    // One white pixel at the left end of the top row. Mirrored, it has to appear at x = 64 - 1 =
    // 63, and the left end turns grey.
    std::fill_n(image.plane[0], 3, uint8_t{0xFF});  // the corner
    source_->SetImageFormat(image);
    source_->NotifyFrameReady({image.View(), 0});
    ASSERT_TRUE(AwaitPaint());
    EXPECT_EQ(window_->GetSize(), (tWindowSize{64, 48}));
    EXPECT_EQ(window_->At(63, 0), kWhite);
    EXPECT_EQ(window_->At(0, 0), kGrey);
}

TEST_F(WindowRender, GivesItsWindowToTheNextSink) {
    Open(0);
    auto* const second = new MemoryWindow({10, 10});
    tWindowRender other(pool_, std::unique_ptr<tWindowSurface>(second));
    // The same params_ name the same window, so opening the second sink detaches the first.
    ASSERT_EQ(other.Open(params_), ZEL_OK);
    EXPECT_FALSE(window_->IsAttached());
    sink_.Close();  // takes nothing from the other one
    EXPECT_TRUE(second->IsAttached());

    params_.render.target.window = 0;
    EXPECT_EQ(other.Open(params_), ZEL_INVALID);
}

TEST_F(WindowRender, DrawsInAClientsWindowUntilItIsDestroyed) {
    if (!X11Client::IsWanted()) GTEST_SKIP() << "no X server";
    X11Client client;
    const xcb_window_t window = client.Open(640, 480);
    // The sink gets a reference to this queue, so it is declared first and destroyed last.
    tOwedCalls events(LockRank::Events, "events");
    const auto sink = CreateRenderSink(RENDER_TYPE_WINDOW, pool_, events);
    params_.render.type = RENDER_TYPE_WINDOW;
    params_.render.target.window = window;
    params_.render.flags = RENDER_FLAG_SCALE | RENDER_FLAG_KEEP_ASPECT | RENDER_FLAG_CENTER;
    params_.source = source_;
    ASSERT_EQ(sink->Open(params_), ZEL_OK);
    // Brightness 71 in video range is (71 - 16) * 255 / 219 = 64, which is kGrey; 16 is black.
    source_->Show(kI420, 352, 288, 71);
    // At full height the picture is 480 * 352 / 288 = 587 wide and begins near x = 27. So 28 and
    // 612 lie inside, and 26 is still white.
    EXPECT_TRUE(client.AwaitPixel(window, 28, 2, kGrey))
        << std::hex << client.GetPixel(window, 28, 2);
    source_->Show(kI420, 352, 288, 16);
    EXPECT_TRUE(client.AwaitPixel(window, 612, 479, 0));
    EXPECT_EQ(client.GetPixel(window, 26, 100), kWhite);

    // The window goes away while the sink is open; further pictures and Close() must still work.
    client.Destroy(window);
    for (int i = 0; i < 50; ++i) source_->Show(kI420, 352, 288, 16);
    sink->Close();
}

}  // namespace
