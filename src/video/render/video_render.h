#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "platform/clock.h"
#include "platform/window/window_surface.h"
#include "video/render/render_sources.h"
#include "video/render/tile_painter.h"
#include "video/render/video_surface.h"
#include "zelaudiolib.h"

// Shows several participants in one window of the client: where the client puts them, or all of a
// channel in a grid. Any thread may call, holding no lock above the API lock; only RequestRelayout
// goes under any.
class tVideoRender final : private tiWindowEvents {
public:
    // `byGraphics`: the painter is that of a graphics renderer, which always arranges the grid and
    // knows the client's no-frame timeout.
    tVideoRender(tiRenderSources& sources, tVideoFramePool& pool,
                 std::unique_ptr<tWindowSurface> window, std::unique_ptr<tiTilePainter> painter,
                 bool byGraphics, const Clock& clock = Clock::System());
    ~tVideoRender() { Close(); }
    tVideoRender(const tVideoRender&) = delete;
    tVideoRender& operator=(const tVideoRender&) = delete;

    // Once.
    tWindowSurface::Result Open(const tVideoRenderCreateParams& params);
    void SetId(uint32_t id) { id_ = id; }
    // Leaves the window and the participants. Waits for the client's callbacks. After it, the last
    // reference may go under any lock.
    void Close();

    tVideoRenderCallbacks GetCallbacks() const;
    // Waits for the old ones.
    void SetCallbacks(const tVideoRenderCallbacks& callbacks);
    // What a participant shows before its first picture; black at first.
    bool SetBackground(const tVideoRenderBackground& background);

    // Flags 0: the client arranges. The participants stay then.
    bool SetLayout(uint32_t channel, uint32_t flags);
    bool IsAutomatic() const;

    // In the order in which they are drawn. The changes are refused while a channel is followed.
    std::vector<tVideoRenderEntry> GetParticipants() const;
    bool AddParticipant(const tVideoRenderEntry& entry);
    bool RemoveParticipant(uint32_t channel, uint32_t participant);
    // Those that can't be shown are left out.
    bool SetParticipants(std::span<const tVideoRenderEntry> entries);

    // The participants may have changed. Any thread, under any lock.
    void RequestRelayout() { signals_.relayout = true; }

    // The canvas of the renderer that calls the client on this thread; null for another id.
    static const tVideoRenderSurface* FindDrawSurface(uint32_t id);

private:
    struct tShown {
        tVideoRenderEntry entry{};
        std::unique_ptr<tVideoSurface> surface;
    };
    struct tPainting;

    void OnPaint(const tCanvas& canvas) override;
    void OnTimer() override;

    // Under lock_.
    bool Add(const tVideoRenderEntry& entry);
    bool SyncParticipants();
    void AddMissing(uint32_t channel, uint32_t participant);
    void Arrange(tWindowSize window);
    bool NeedsRedraw() const;
    bool IsStale(uint32_t age) const;
    tTile MakeTile(const tShown& shown, uint32_t now) const;

    // Under paintLock_.
    void TakeSnapshot(tWindowSize window, uint32_t now);
    void TellClient(tVideoRenderDrawCallback callback, const tPainting& painting) const;
    void TellTiles(const tPainting& painting) const;

    tiRenderSources& sources_;
    tVideoFramePool& pool_;
    const std::unique_ptr<tWindowSurface> window_;
    const std::unique_ptr<tiTilePainter> painter_;
    const bool byGraphics_;
    const Clock& clock_;
    tRenderSignals signals_;
    std::atomic<uint32_t> id_{0};
    std::atomic<bool> open_{false};
    uint32_t noFrameMs_ = 0;  // these two: 0 never
    uint32_t idleMs_ = 0;

    // Held while a paint runs, with the client's callbacks.
    mutable tLock paintLock_{LockRank::RendererPaint, "renderer's paint"};
    tVideoRenderCallbacks callbacks_{};
    std::vector<tTile> tiles_;                // these two: what is painted, in the same order, and
    std::vector<tVideoRenderEntry> entries_;  // used again

    mutable tLock lock_{LockRank::Renderer, "renderer"};
    std::vector<tShown> shown_;
    tVideoFrameRef background_;
    uint32_t channel_ = 0;
    uint32_t layoutFlags_ = 0;
    uint32_t lastPaint_ = 0;
    std::vector<tVideoRenderEntry*> cells_;  // these three: of Arrange, and used again
    std::vector<tWindowSize> sizes_;
    std::vector<tVideoRenderRect> places_;
};
