#pragma once

#include <memory>

#include "platform/window/window_surface.h"
#include "video/render/render_sink.h"

// A sink that fills a window of the client, as the RENDER_FLAG_... say; tVideoRender shows several
// people in one. The window's thread draws; the sink's own only hands it the newest picture.
class tWindowRender final : public tRenderSink, private tiWindowEvents {
public:
    tWindowRender(tVideoFramePool& pool, std::unique_ptr<tWindowSurface> surface)
        : tRenderSink(pool), surface_(std::move(surface)) {}
    ~tWindowRender() override { Close(); }

private:
    uint32_t OpenSurface() override;
    void CloseSurface() override;
    void Render(const tVideoFrameRef& picture, bool newFormat) override;

    void OnPaint(const tCanvas& canvas) override;
    void OnShown() override;

    // A window shows one sink: the last one that was opened for it.
    tWindowSurface::Result ClaimWindow();
    void LeaveWindow();

    tVideoFrameRef ToRgb24(const tVideoFrameRef& frame);
    tVideoRenderRect DrawFrame(const tVideoFrameRef& frame, const tCanvas& canvas);
    tWindowSize FindDrawSize(tWindowSize picture, tWindowSize client) const;
    tVideoFrameRef ScaleTo(tWindowSize size, const tVideoFrameRef& frame);

    const std::unique_ptr<tWindowSurface> surface_;
    tVideoRenderRect drawn_{};  // where the picture lies; of the window's thread

    tLock lock_{LockRank::WindowSink, "window sink"};
    tVideoFrameRef current_;
};
