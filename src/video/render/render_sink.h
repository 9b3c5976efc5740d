#pragma once

#include <cstdint>
#include <memory>

#include "platform/lock.h"
#include "platform/thread.h"
#include "video/frame_source.h"
#include "video/video_frame_pool.h"
#include "zelaudiolib.h"

class tOwedCalls;

struct tRenderSinkParams {
    tVideoRenderParams render{};            // as the client set it
    std::shared_ptr<tiFrameSource> source;  // the sink keeps it until it is closed
    uint32_t channel = 0;                   // these two are told to the client; 0 for the preview
    uint32_t participant = 0;
    uint32_t events = 0;  // whose owed calls the close callback belongs to
};

// Shows the pictures of one frame source to a client, on a thread of its own: a slow client never
// holds up the source. One picture waits at most; a newer one replaces it.
// Its owner opens and closes it under a lock of its own, of a rank before FrameSource. When the
// source ends, the sink closes by itself; the owner still has to.
class tRenderSink : private tiFrameListener {
public:
    tRenderSink(const tRenderSink&) = delete;
    tRenderSink& operator=(const tRenderSink&) = delete;
    virtual ~tRenderSink() = default;  // derived classes Close in theirs

    // A ZEL_ result. An open sink is closed first; after a failure it stays closed.
    uint32_t Open(const tRenderSinkParams& params);

    // Waits for the client's frame callback. The close callback is owed: finish the queue before
    // the client is told that its context may be freed.
    void Close();

    // With the size of the present pictures where the client asked for none.
    tVideoRenderParams GetParams() const;

protected:
    explicit tRenderSink(tVideoFramePool& pool) : pool_(pool) {}

    const tRenderSinkParams& Params() const { return params_; }  // constant while open
    tVideoFramePool& Pool() { return pool_; }

    virtual uint32_t OpenSurface() = 0;
    virtual void CloseSurface() = 0;
    // On the sink's thread, without locks. The frame is RGB24 or RGB32. `newFormat`: it is the
    // first one since the source announced a format.
    virtual void Render(const tVideoFrameRef& frame, bool newFormat) = 0;

private:
    void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) override;
    void OnFrameReady(const tSourceFrame& frame) override;
    void OnFrameSourceClosed() override { Shut(); }

    void Shut();
    void Run(Event& stop);
    tVideoFrameRef ToRgb(const tPictureView& picture);

    tVideoFramePool& pool_;
    tRenderSinkParams params_;

    mutable tLock lock_{LockRank::RenderSink, "render sink"};  // guards the next four
    bool opened_ = false;
    bool newFormat_ = false;
    tImageFormat format_;     // as the source announced it
    tVideoFrameRef pending_;  // waits for the thread

    Event frameReady_{Event::Reset::Automatic};
    tFunctionThread thread_{"render sink", LockRank::WindowSink,
                            [this](Event& stop) { Run(stop); }};
};

// Null for a type that doesn't exist. The pool and the queue outlive the sink.
std::unique_ptr<tRenderSink> CreateRenderSink(uint32_t type, tVideoFramePool& pool,
                                              tOwedCalls& events);
