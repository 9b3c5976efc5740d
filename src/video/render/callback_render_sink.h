#pragma once

#include "video/render/render_sink.h"

// Hands the pictures to the client's frame callback, in the size that it asked for.
class tCallbackRenderSink final : public tRenderSink {
public:
    tCallbackRenderSink(tVideoFramePool& pool, tOwedCalls& events)
        : tRenderSink(pool), events_(events) {}
    ~tCallbackRenderSink() override { Close(); }

private:
    uint32_t OpenSurface() override;
    void CloseSurface() override;
    void Render(const tVideoFrameRef& frame, bool newFormat) override;

    tVideoFrameRef Resize(const tVideoFrameRef& frame);

    tOwedCalls& events_;
};
