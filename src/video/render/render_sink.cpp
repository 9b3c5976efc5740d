/*
 * Takes pictures from a frame source, converts them to RGB on the thread that delivers them and
 * hands them to Render on the sink's own. OnFrameReady leaves the newest picture in pending_ and
 * sets frameReady_; Run takes it from there. Close and the end of the source both lead to Shut,
 * where opened_ lets one caller do the work. lock_ isn't held while converting or rendering.
 */
#include "video/render/render_sink.h"

#include <utility>

#include "image/colour_converters.h"
#include "video/render/callback_render_sink.h"
#include "video/render/window_render.h"

std::unique_ptr<tRenderSink> CreateRenderSink(uint32_t type, tVideoFramePool& pool,
                                              tOwedCalls& events) {
    if (type == RENDER_TYPE_CALLBACK) return std::make_unique<tCallbackRenderSink>(pool, events);
    if (type == RENDER_TYPE_WINDOW)
        return std::make_unique<tWindowRender>(pool, CreateX11Window(LockRank::WindowSink));
    return nullptr;
}

uint32_t tRenderSink::Open(const tRenderSinkParams& params) {
    Close();
    if (!params.source) return ZEL_INVALID;
    params_ = params;
    if (const uint32_t result = OpenSurface(); result != ZEL_OK) {
        params_.source = nullptr;
        return result;
    }
    {
        // Set before AddListener, since OnFrameReady drops pictures while the sink isn't open.
        const tLockGuard guard(lock_);
        opened_ = true;
    }
    // The source may close the sink from here on.
    if (thread_.Start() && params_.source->AddListener(this)) return ZEL_OK;
    Close();
    return ZEL_FAILED;
}

void tRenderSink::Close() {
    // Once this returns, the source can't close the sink at the same time.
    if (params_.source) params_.source->RemoveListener(this);
    Shut();
    params_.source = nullptr;
}

void tRenderSink::Shut() {
    {
        const tLockGuard guard(lock_);
        if (!std::exchange(opened_, false)) return;
    }
    // Without the lock, which Run takes too: waiting for the thread while holding it could last
    // forever. The surface is closed after the thread has stopped, as Render may still be using it
    // until then.
    thread_.Stop();
    CloseSurface();
    const tLockGuard guard(lock_);
    pending_ = {};
    format_ = {};
}

tVideoRenderParams tRenderSink::GetParams() const {
    tVideoRenderParams render = params_.render;
    if (render.width != 0 && render.height != 0) return render;
    const tLockGuard guard(lock_);
    render.width = format_.width;
    render.height = format_.height;
    return render;
}

void tRenderSink::OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) {
    if (!(changed & kFormatChanged)) return;
    const tLockGuard guard(lock_);
    format_ = params.format;
    newFormat_ = true;
    // A waiting picture of the old format must not be shown as the first of the new one.
    pending_ = {};
}

void tRenderSink::OnFrameReady(const tSourceFrame& frame) {
    {
        const tLockGuard guard(lock_);
        const tPictureView& picture = frame.picture;
        if (!opened_ || picture.format != format_.format || picture.width != format_.width ||
            picture.height != format_.height) {
            return;
        }
    }
    tVideoFrameRef taken = ToRgb(frame.picture);
    if (!taken) return;
    taken->timeMs = frame.timeMs;
    {
        const tLockGuard guard(lock_);
        // Asked again, as the sink may have been closed during the conversion.
        if (!opened_) return;
        // The replaced picture ends up in `taken` and is let go after the lock.
        std::swap(pending_, taken);
    }
    frameReady_.Set();
}

// Empty for formats that aren't shown.
tVideoFrameRef tRenderSink::ToRgb(const tPictureView& picture) {
    const bool isRgb = picture.format == kRgb24 || picture.format == kRgb32;
    if (!isRgb && picture.format != kI420) return {};
    tVideoFrameRef frame =
        pool_.Take(isRgb ? picture.format : kRgb24, picture.width, picture.height);
    if (!frame) return {};
    const auto convert = isRgb ? CopyImage : ConvertI420ToRGB24;
    return convert(picture, frame->image) ? frame : tVideoFrameRef{};
}

void tRenderSink::Run(Event& stop) {
    while (WaitAny({&stop, &frameReady_}, Event::kForever) == 2) {
        tVideoFrameRef frame;
        bool newFormat = false;
        {
            const tLockGuard guard(lock_);
            std::swap(frame, pending_);
            // There is no picture when a format change dropped it after the event was set. The
            // mark then stays for the next one.
            if (frame) newFormat = std::exchange(newFormat_, false);
        }
        if (frame) TryStep([&] { Render(frame, newFormat); });
    }
}
