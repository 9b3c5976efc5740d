/*
 * Runs a tVideoRender against a MemoryWindow, a clock moved by hand and a map of test sources. A
 * test joins sources, gives the render entries or a layout, and shows pictures; then Turn() on the
 * window does one step and tells whether it painted, and At() reads the pixels. Order matters: a
 * picture shown before its participant is attached isn't drawn, so tests show it again afterwards.
 * The grid test goes through CreateVideoRender and an X server instead, and is skipped where there
 * is none.
 */
#include "video/render/video_render.h"

#include <gtest/gtest.h>

#include <array>
#include <map>

#include "support/allocation_counter.h"
#include "support/memory_window.h"
#include "support/test_frame_source.h"
#include "support/x11_client.h"
#include "video/render/create_video_render.h"
#include "video/render/plain_tile_painter.h"

namespace {

// The one channel where ids other than 0 can be found and listed.
constexpr uint32_t kChannel = 5;

// What the render asks for people. Tests change the map and the silent id directly, and nothing
// here tells the render of it.
class Sources final : public tiRenderSources {
public:
    // Id 0 is found on whatever channel is asked for, the others on kChannel alone. The result
    // shares ownership, so a source erased from the map lives on while somebody holds it.
    std::shared_ptr<tiFrameSource> FindRenderSource(uint32_t channel, uint32_t id) override {
        const auto found = people.find(id);
        return found != people.end() && (channel == kChannel || id == 0) ? found->second : nullptr;
    }
    // No list and an empty list differ: channel 1 gives nullopt, which makes SetLayout fail, while
    // other channels without people give an empty vector.
    std::optional<std::vector<tRenderParticipant>> ListRenderParticipants(
        uint32_t channel) override {
        if (channel == 1) return std::nullopt;  // one of sound
        std::vector<tRenderParticipant> list;
        for (const auto& [id, source] : people) {
            // Id 0 is left out of the list, so a layout that shows it has to add it on its own.
            // The silent one is listed, but with false as its second field.
            if (id != 0 && channel == kChannel) list.push_back({id, id != silent});
        }
        return list;
    }
    // Joining an id again replaces its source. The reference holds while the map or somebody else
    // keeps that source.
    TestFrameSource& Join(uint32_t id) {
        return *(people[id] = std::make_shared<TestFrameSource>());
    }

    // Ordered by id, so lists come out ascending; the expected orders such as 0, 7, 8 rest on
    // this.
    std::map<uint32_t, std::shared_ptr<TestFrameSource>> people;
    // 0 means nobody is silent, since id 0 is never listed.
    uint32_t silent = 0;
};

// The render keeps using the sources, pool and clock it is given, so they are declared before it
// and destroyed after it.
class VideoRender : public testing::Test {
protected:
    // With idleRate 0 a still window isn't repainted. This type at 30 pictures a second gives a
    // timer of 50 ms, which is why the tests advance the clock by 50 for each turn.
    void Open(float idleRate = 0) {
        tVideoRenderCreateParams params{};
        params.window = 1;
        params.idle_rate = idleRate;
        params.frame_rate = 30;
        params.type = RENDER_TYPE_GDI;
        ASSERT_EQ(render_.Open(params), tWindowSurface::Result::Ok);
        // The id by which the draw callbacks find the surface; FindDrawSurface(9) in a later test
        // relies on it.
        render_.SetId(9);
    }
    // Right and bottom are exclusive: an entry from 10 to 110 covers pixels 10 to 109.
    static tVideoRenderEntry Entry(uint32_t id, int32_t left, int32_t top, int32_t right,
                                   int32_t bottom) {
        tVideoRenderEntry entry{};
        entry.channel = kChannel;
        entry.participant = id;
        entry.left = left;
        entry.top = top;
        entry.right = right;
        entry.bottom = bottom;
        return entry;
    }
    std::vector<uint32_t> Ids() const {
        std::vector<uint32_t> ids;
        for (const auto& entry : render_.GetParticipants()) ids.push_back(entry.participant);
        return ids;
    }

    Sources sources_;
    tVideoFramePool pool_;
    ManualClock clock_;
    // Owned by render_ through the unique_ptr below; this pointer only lets tests look inside and
    // must not be deleted.
    MemoryWindow* window_ = new MemoryWindow({640, 240});
    tVideoRender render_{sources_,
                         pool_,
                         std::unique_ptr<tWindowSurface>(window_),
                         std::make_unique<tPlainTilePainter>(),
                         false,
                         clock_};
};

TEST_F(VideoRender, DrawsEachParticipantWhereTheClientPutsIt) {
    Open();
    tVideoRenderCallbacks callbacks{};
    // The client's colour has red in its lowest byte while At() has it in the highest, so 0x0000FF
    // is read back as 0xFF0000.
    callbacks.background = 0x0000FF;  // red
    render_.SetCallbacks(callbacks);
    sources_.Join(1).Show(kRgb24, 32, 24, 0x11);
    sources_.Join(2).Show(kRgb32, 320, 240, 0x22);
    ASSERT_TRUE(render_.AddParticipant(Entry(1, 10, 10, 110, 110)));
    // In a window of 640 by 240 only x 600 to 639 and y 0 to 99 of this entry can be seen.
    ASSERT_TRUE(render_.AddParticipant(Entry(2, 600, -20, 700, 100)));  // partly outside
    // Nobody joined as 3, so there is no source to attach and the entry is refused.
    EXPECT_FALSE(render_.AddParticipant(Entry(3, 0, 0, 9, 9)));
    ASSERT_TRUE(window_->Turn());
    EXPECT_EQ(window_->At(50, 50), 0u);  // the background, until a picture comes

    sources_.people[1]->Show(kRgb24, 32, 24, 0x11);
    sources_.people[2]->Show(kRgb32, 320, 240, 0x22);
    ASSERT_TRUE(window_->Turn());
    // Corner pixels just inside each entry and their neighbours just outside: 109 is still
    // picture, 110 is background; row 99 belongs to the second entry, row 100 doesn't.
    const struct {
        uint32_t x, y, colour;
    } pixels[] = {{10, 10, 0x111111},   {109, 109, 0x111111}, {9, 10, 0xFF0000},
                  {110, 109, 0xFF0000}, {600, 0, 0x222222},   {639, 99, 0x222222},
                  {639, 100, 0xFF0000}, {599, 50, 0xFF0000}};
    for (const auto& p : pixels) EXPECT_EQ(window_->At(p.x, p.y), p.colour) << p.x << ' ' << p.y;

    ASSERT_TRUE(render_.RemoveParticipant(kChannel, 1));
    EXPECT_FALSE(render_.RemoveParticipant(kChannel, 1));
    ASSERT_TRUE(window_->Turn());
    EXPECT_EQ(window_->At(50, 50), 0xFF0000u);
}

TEST_F(VideoRender, PaintsOnlyWhenSomethingChanged) {
    Open();
    auto& source = sources_.Join(1);
    source.Show(kI420, 320, 240, 0);
    ASSERT_TRUE(render_.SetLayout(kChannel, 1));
    EXPECT_TRUE(window_->Turn());
    // Turns 100 times over 5 seconds of the clock and counts the turns that painted. Each change
    // below must cost exactly one paint, however many turns follow.
    const auto countPaints = [&] {
        int paints = 0;
        for (int i = 0; i < 100; ++i, clock_.Advance(50)) paints += window_->Turn();
        return paints;
    };
    EXPECT_EQ(countPaints(), 0);
    source.Show(kI420, 320, 240, 1);
    EXPECT_EQ(countPaints(), 1);
    render_.RequestRelayout();
    EXPECT_EQ(countPaints(), 1);
    render_.SetCallbacks({});
    EXPECT_EQ(countPaints(), 1);
}

TEST_F(VideoRender, LooksForPicturesAsOftenAsAsked) {
    // Periods are in milliseconds. 1000 / 30 gives 33, but 1000 / 100 would give 10 and 20 is
    // expected, so there is a lower limit. GDI at 30 gets 50 instead of 33, and no rate at all
    // gives 200.
    const struct {
        uint32_t type;
        float rate;
        uint32_t period;
    } cases[] = {{RENDER_TYPE_AUTOMATIC, 0, 200},
                 {RENDER_TYPE_AUTOMATIC, 30, 33},
                 {RENDER_TYPE_AUTOMATIC, 100, 20},
                 {RENDER_TYPE_GDI, 30, 50},
                 {RENDER_TYPE_D3D_SHADER2, 100, 20}};
    for (const auto& c : cases) {
        tVideoRenderCreateParams params{};
        params.window = 1;
        params.frame_rate = c.rate;
        params.type = c.type;
        auto* const window = new MemoryWindow({640, 240});
        tVideoRender render(sources_, pool_, std::unique_ptr<tWindowSurface>(window),
                            std::make_unique<tPlainTilePainter>(), false, clock_);
        ASSERT_EQ(render.Open(params), tWindowSurface::Result::Ok);
        EXPECT_EQ(window->timer, c.period);
    }
}

TEST_F(VideoRender, RepaintsAStillWindowAsOftenAsAsked) {
    Open(1.0f);
    // Takes the paint that opening causes, so that only idle repaints are counted.
    window_->Turn();
    int paints = 0;
    // 200 turns of 50 ms are 10 seconds, so one repaint a second makes about 10; one more or less
    // depends on where the first falls.
    for (int i = 0; i < 10 * 20; ++i, clock_.Advance(50)) paints += window_->Turn();
    EXPECT_NEAR(paints, 10, 1);
}

TEST_F(VideoRender, FollowsTheParticipantsOfAChannel) {
    Open();
    sources_.Join(0).Show(kI420, 320, 240, 16);
    sources_.Join(7).Show(kI420, 320, 240, 16);
    sources_.Join(8).Show(kI420, 320, 240, 16);
    sources_.silent = 8;
    // The 0x8000 bit adds id 0 to layout 1: the list is 0 and 7 here, and 0 is gone once plain
    // layout 1 is set below. Participant 8 is silent and left out.
    ASSERT_TRUE(render_.SetLayout(kChannel, 0x8001));
    EXPECT_TRUE(render_.IsAutomatic());
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{0, 7}));
    // Two tiles stand side by side in a window 640 wide, so the second begins at 320.
    EXPECT_EQ(render_.GetParticipants()[1].left, 320);
    // While the list follows the channel, single entries are refused, even for a participant who
    // exists.
    EXPECT_FALSE(render_.AddParticipant(Entry(8, 0, 0, 9, 9)));

    sources_.silent = 0;
    // Sources tells nobody that 8 is no longer silent, so the layout has to be asked for again.
    render_.RequestRelayout();
    window_->Turn();
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{0, 7, 8}));
    // No relayout is requested this time: once the listeners are taken off and the source is gone,
    // the next turn drops 7 by itself.
    sources_.people[7]->RemoveAllListeners();
    sources_.people.erase(7);
    window_->Turn();
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{0, 8}));

    // Now the window is taller than wide, so the two tiles are stacked and the second begins at
    // 480 / 2 = 240.
    window_->Resize({320, 480});
    window_->Turn();
    EXPECT_EQ(render_.GetParticipants()[1].top, 240);
    ASSERT_TRUE(render_.SetLayout(kChannel, 1));
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{8}));
    EXPECT_FALSE(render_.SetLayout(1, 1));
    // Layout 0 keeps the list as it stood, and so did the refused call before it.
    ASSERT_TRUE(render_.SetLayout(0, 0));
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{8}));
}

TEST_F(VideoRender, ReordersWithoutAttachingAgain) {
    Open();
    for (const uint32_t id : {1, 2, 3}) sources_.Join(id);
    const auto entry = [](uint32_t id) { return Entry(id, 0, 0, 9, 9); };
    // Nobody joined as 4: that entry is skipped without failing the call, unlike AddParticipant,
    // which returns false.
    ASSERT_TRUE(render_.SetParticipants(std::array{entry(1), entry(2), entry(4)}));
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{1, 2}));
    sources_.people[2]->Show(kI420, 176, 144, 16);
    ASSERT_TRUE(render_.SetParticipants(std::array{entry(3), entry(2)}));
    EXPECT_EQ(Ids(), (std::vector<uint32_t>{3, 2}));
    // 2 has shown nothing since the new list was set, so a width of 176 means its entry and
    // picture were carried over. 1 is no longer listed and must have lost its listener.
    EXPECT_EQ(render_.GetParticipants()[1].picture_width, 176u);
    EXPECT_EQ(sources_.people[1]->GetListenerCount(), 0u);
    render_.Close();
    EXPECT_EQ(sources_.people[2]->GetListenerCount(), 0u);
}

// Draws a mark in each callback.
TEST_F(VideoRender, LetsTheClientDrawOverThePictures) {
    Open();
    sources_.Join(1).Show(kRgb24, 32, 24, 0x11);
    ASSERT_TRUE(render_.AddParticipant(Entry(1, 100, 0, 200, 100)));
    sources_.people[1]->Show(kRgb24, 32, 24, 0x11);
    // Lets the picture grow 70 ms old before it is painted; the callbacks check this age.
    clock_.Advance(70);

    // Static, because the callbacks must be plain function pointers and so can't capture; a static
    // variable can be used without capturing. It writes the three colour bytes of one pixel in row
    // 5.
    static const auto mark = [](uint32_t id, uint32_t x, uint8_t value) {
        const tVideoRenderSurface* const surface = tVideoRender::FindDrawSurface(id);
        ASSERT_NE(surface, nullptr);
        std::fill_n(surface->pixels + 5 * surface->stride + x * 4, 3, value);
    };
    tVideoRenderCallbacks callbacks{};
    // The marks show the order: before_draw comes before the pictures, so its mark at 150 is
    // painted over while the one at 50, left of the entry, stays. The participant and after_draw
    // marks lie on top of the picture.
    callbacks.before_draw = [](void*, uint32_t id, const tVideoRenderTiming*,
                               const tVideoRenderRect* window) {
        EXPECT_EQ(window->right, 640);
        mark(id, 50, 1);
        mark(id, 150, 1);  // the picture covers it
    };
    callbacks.participant = [](void*, uint32_t id, const tVideoRenderTiming*, uint32_t channel,
                               uint32_t participant, const tVideoRenderRect*,
                               const tVideoRenderRect* tile, uint32_t age) {
        EXPECT_EQ(channel, kChannel);
        EXPECT_EQ(participant, 1u);
        EXPECT_EQ(age, 70u);
        mark(id, static_cast<uint32_t>(tile->left), 2);
    };
    callbacks.after_draw = [](void*, uint32_t id, const tVideoRenderTiming* timing,
                              const tVideoRenderRect*) {
        EXPECT_EQ(timing->paint - timing->last_frame, 70u);
        mark(id, 160, 3);
    };
    render_.SetCallbacks(callbacks);
    ASSERT_TRUE(window_->Turn());
    EXPECT_EQ(window_->At(50, 5), 0x010101u);
    EXPECT_EQ(window_->At(150, 5), 0x111111u);
    EXPECT_EQ(window_->At(100, 5), 0x020202u);
    EXPECT_EQ(window_->At(160, 5), 0x030303u);
    // The surface can be found only while a paint is going on.
    EXPECT_EQ(tVideoRender::FindDrawSurface(9), nullptr);
}

TEST_F(VideoRender, TakesNothingFromTheHeapOnceWarm) {
    Open();
    for (const uint32_t id : {1, 2, 3}) sources_.Join(id).Show(kI420, 176, 144, 16);
    ASSERT_TRUE(render_.SetLayout(kChannel, 1));
    const auto run = [&] {
        for (int i = 0; i < 10; ++i, clock_.Advance(50)) {
            for (const auto& [id, source] : sources_.people) source->Show(kI420, 176, 144, 16);
            window_->Turn();
        }
    };
    // The first run lets pools and buffers grow to their working size; the counter is made after
    // it, so only the second run has to do without the heap.
    run();
    const AllocationCounter counter;
    run();
    EXPECT_EQ(counter.Count(), 0u);
}

TEST_F(VideoRender, FillsAClientsWindowWithAGrid) {
    if (!X11Client::IsWanted()) GTEST_SKIP() << "no X server";
    X11Client client;
    const xcb_window_t window = client.Open(640, 480);
    tVideoRenderCreateParams params{};
    params.window = window;
    const auto render = CreateVideoRender(params, sources_, pool_);
    ASSERT_NE(render, nullptr);
    tVideoRenderCallbacks callbacks{};
    callbacks.background = 0x00FF00;
    render->SetCallbacks(callbacks);
    // Each person gets a grey of their own, for example 9 gives 180, or 0xB4B4B4. The value must
    // fit in a byte, so ids up to 12 would work.
    const auto colourOf = [](uint32_t id) { return id * 20 * 0x010101; };
    uint32_t id = 0;
    for (const uint32_t count : {1, 2, 5, 9}) {
        while (id < count) {
            ++id;
            sources_.Join(id).Show(kRgb24, 352, 288, 0);
        }
        // Set again in each round to take in those who just joined. Pictures are shown after it,
        // as earlier ones don't reach a newly attached participant.
        ASSERT_TRUE(render->SetLayout(kChannel, 1));
        for (const auto& [person, source] : sources_.people)
            source->Show(kRgb24, 352, 288, static_cast<uint8_t>(person * 20));
        const auto entries = render->GetParticipants();
        ASSERT_EQ(entries.size(), count);
        for (const auto& entry : entries) {
            const uint32_t colour = colourOf(entry.participant);
            // The window is painted in its own time, so the test waits for the pixels. First and
            // last pixel of the entry together prove that the picture fills it.
            EXPECT_TRUE(client.AwaitPixel(window, entry.left, entry.top, colour));
            EXPECT_TRUE(client.AwaitPixel(window, entry.right - 1, entry.bottom - 1, colour));
        }
        EXPECT_EQ(client.GetPixel(window, 639, 479), 0x00FF00u);  // a border or an empty cell
    }
}

}  // namespace
