#pragma once

#include <atomic>
#include <memory>

#include "platform/clock.h"
#include "platform/lock.h"
#include "platform/window/window_surface.h"
#include "video/frame_source.h"
#include "video/video_frame_pool.h"

// What the surfaces of a renderer, and the engine, tell it from under their locks.
struct tRenderSignals {
    std::atomic<bool> newPicture{false};
    std::atomic<bool> relayout{false};
    std::atomic<uint32_t> lastPicture{0};  // its tick
};

// Keeps the latest picture of one participant for a renderer.
class tVideoSurface final : private tiFrameListener {
public:
    struct tState {
        tWindowSize size;      // 0 x 0 until the source has told its own
        tVideoFrameRef frame;  // I420 or RGB24; empty before the first picture
        uint32_t tick = 0;     // when it came
    };

    tVideoSurface(std::shared_ptr<tiFrameSource> source, tVideoFramePool& pool,
                  tRenderSignals& signals, const Clock& clock);
    ~tVideoSurface();
    tVideoSurface(const tVideoSurface&) = delete;
    tVideoSurface& operator=(const tVideoSurface&) = delete;

    tState GetState() const;
    bool HasEnded() const { return ended_; }  // no picture will come any more

private:
    void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) override;
    void OnFrameReady(const tSourceFrame& frame) override;
    void OnFrameSourceClosed() override;

    const std::shared_ptr<tiFrameSource> source_;
    tVideoFramePool& pool_;
    tRenderSignals& signals_;
    const Clock& clock_;
    mutable tLock lock_{LockRank::Tile, "tile"};
    tState state_;
    std::atomic<bool> ended_{false};
};
