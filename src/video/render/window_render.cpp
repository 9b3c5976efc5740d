/*
 * Shows the pictures of one sink in a window of the client. Render, on the sink's thread, converts
 * and mirrors a picture, stores it in current_ and asks for a paint; OnPaint, on the window's
 * thread, scales, crops and draws it and fills what is left around it. lock_ guards the handover
 * of current_, while drawn_ stays on the window's thread. A table shared by the sinks records
 * whose surface has which window, so that a new sink can push out the one before it.
 */
#include "video/render/window_render.h"

#include <algorithm>
#include <map>

#include "image/colour_converters.h"
#include "perf/perf_monitor.h"
#include "platform/cpu_time.h"
#include "video/render/canvas_image.h"

namespace {

constexpr uint32_t kBlack = 0, kWhite = 0xFFFFFF;

// The surfaces aren't owned here. A sink takes its entry out before its surface goes, or the next
// claimer would detach a dead one.
struct tOwners {
    tLock lock{LockRank::WindowOwners, "window owners"};
    std::map<uintptr_t, tWindowSurface*> surfaces;
};

tOwners& Owners() {
    static auto* const owners = new tOwners;  // a program may end while its windows are shown
    return *owners;
}

// Where a picture lies on one axis of the window, and which part of it fits.
struct tSpan {
    uint32_t from = 0, to = 0, length = 0;
};

// With centring, a picture of 800 in a window of 600 gives from 100, to 0, length 600; one of 400
// gives from 0, to 100, length 400. Without centring both offsets are 0, and the right or lower
// part is cut off.
tSpan Place(uint32_t picture, uint32_t client, bool centre) {
    tSpan span;
    span.length = std::min(picture, client);
    if (centre) {
        span.from = (picture - span.length) / 2;
        span.to = (client - span.length) / 2;
    }
    return span;
}

// The top and bottom strips run the full width, the side strips between them, so none touches the
// picture. For an empty rectangle at the origin, the bottom strip alone covers the canvas.
void FillBorders(const tCanvas& canvas, const tVideoRenderRect& inner, uint32_t colour) {
    const tVideoRenderRect outer = WholeCanvas(canvas);
    FillCanvas(canvas, {0, 0, outer.right, inner.top}, colour);
    FillCanvas(canvas, {0, inner.bottom, outer.right, outer.bottom}, colour);
    FillCanvas(canvas, {0, inner.top, inner.left, inner.bottom}, colour);
    FillCanvas(canvas, {inner.right, inner.top, outer.right, inner.bottom}, colour);
}

}  // namespace

// Under one lock: the next claimer may come at once, from another thread.
tWindowSurface::Result tWindowRender::ClaimWindow() {
    const uintptr_t window = Params().render.target.window;
    tOwners& owners = Owners();
    const tLockGuard guard(owners.lock);
    tWindowSurface*& owner = owners.surfaces[window];
    // The earlier sink's surface must be off the window before this one attaches. That sink isn't
    // told, and its LeaveWindow later finds that the entry is no longer its own.
    if (owner) owner->Detach();
    owner = surface_.get();
    return surface_->Attach(window, *this);
}

void tWindowRender::LeaveWindow() {
    tOwners& owners = Owners();
    const tLockGuard guard(owners.lock);
    const auto found = owners.surfaces.find(Params().render.target.window);
    // Erased only while it is still ours: a later sink may have claimed the window since.
    if (found != owners.surfaces.end() && found->second == surface_.get())
        owners.surfaces.erase(found);
}

uint32_t tWindowRender::OpenSurface() {
    const tVideoRenderParams& render = Params().render;
    if (render.type != RENDER_TYPE_WINDOW) return ZEL_FAILED;
    const tWindowSurface::Result result = ClaimWindow();
    if (result != tWindowSurface::Result::Ok) {
        // ClaimWindow has entered the surface even though attaching failed.
        LeaveWindow();
        return result == tWindowSurface::Result::NoWindow ? ZEL_INVALID : ZEL_FAILED;
    }
    if ((render.flags & RENDER_FLAG_FIT_WINDOW) && render.width != 0 && render.height != 0)
        surface_->Resize({render.width, render.height});
    return ZEL_OK;
}

void tWindowRender::CloseSurface() {
    // Leaving comes first, so that no claimer can reach the surface while it is closing. Detach
    // runs without lock_, which a paint in progress may need.
    LeaveWindow();
    surface_->Detach();
    const tLockGuard guard(lock_);
    current_ = {};
}

void tWindowRender::Render(const tVideoFrameRef& picture, bool newFormat) {
    const tVideoFrameRef frame = ToRgb24(picture);
    // Without a converted picture the previous one stays on show.
    if (!frame) return;
    const uint32_t flags = Params().render.flags;
    if (flags & RENDER_FLAG_MIRROR) tVideoFramePool::MirrorFrame(*frame);
    {
        const tLockGuard guard(lock_);
        current_ = frame;
    }
    if (newFormat && (flags & RENDER_FLAG_FIT_WINDOW))
        surface_->Resize({frame->image.width, frame->image.height});
    surface_->Invalidate();
}

tVideoFrameRef tWindowRender::ToRgb24(const tVideoFrameRef& frame) {
    const tImage& image = frame->image;
    if (image.format == kRgb24) return frame;
    static const tConvertStage narrow = FindColorConverter(kRgb32, kRgb24);
    tVideoFrameRef converted = Pool().Take(kRgb24, image.width, image.height);
    return converted && narrow(image.View(), converted->image) ? converted : tVideoFrameRef{};
}

void tWindowRender::OnPaint(const tCanvas& canvas) {
    const int64_t before = GetThreadCpuTicks();
    tVideoFrameRef frame;
    {
        const tLockGuard guard(lock_);
        // Copies just the reference, which keeps the picture alive while it is drawn; Render can
        // store the next one meanwhile.
        frame = current_;
    }
    if (frame) {
        drawn_ = DrawFrame(frame, canvas);
        FillBorders(canvas, drawn_, kWhite);
    } else {
        drawn_ = WholeCanvas(canvas);
        FillCanvas(canvas, drawn_, kBlack);
    }
    if (const auto monitor = tPerfMonitor::Instance()) {
        // Ticks of this thread's processor time, so time spent waiting isn't counted.
        monitor->ReportRenderTime(Params().channel, Params().participant,
                                  static_cast<uint64_t>(GetThreadCpuTicks() - before));
    }
}

void tWindowRender::OnShown() {
    // Reports where the last paint put the picture; for a window without one that is the whole
    // canvas, painted black.
    surface_->TellClient("Tavrel::tWindowRender::OnDrawEnd",
                         {drawn_.left, drawn_.top, drawn_.right, drawn_.bottom});
}

// Empty when nothing was drawn.
tVideoRenderRect tWindowRender::DrawFrame(const tVideoFrameRef& frame, const tCanvas& canvas) {
    const tWindowSize size =
        FindDrawSize({frame->image.width, frame->image.height}, {canvas.width, canvas.height});
    const tVideoFrameRef scaled = ScaleTo(size, frame);
    if (!scaled) return {};

    const bool centre = (Params().render.flags & RENDER_FLAG_CENTER) != 0;
    const tSpan x = Place(size.width, canvas.width, centre);
    const tSpan y = Place(size.height, canvas.height, centre);
    const tVideoRenderRect drawn{static_cast<int32_t>(x.to), static_cast<int32_t>(y.to),
                                 static_cast<int32_t>(x.to + x.length),
                                 static_cast<int32_t>(y.to + y.length)};
    static const tConvertStage widen = FindColorConverter(kRgb24, kRgb32);
    // Cuts out the part that fits, which has exactly the size of `drawn`; the last step widens it
    // straight into the canvas.
    const tPictureView visible =
        CropPicture(scaled->image.View(), x.from, y.from, x.length, y.length);
    return widen(visible, PartOfCanvas(canvas, drawn)) ? drawn : tVideoRenderRect{};
}

tWindowSize tWindowRender::FindDrawSize(tWindowSize picture, tWindowSize client) const {
    const uint32_t flags = Params().render.flags;
    if (!(flags & RENDER_FLAG_SCALE)) return picture;
    if (!(flags & RENDER_FLAG_KEEP_ASPECT)) return client;
    // Tries the full height first. A 640x480 picture in a 1000x600 window gives a width of 800,
    // which fits: 800x600. In a 600x600 window 800 is too wide, so the width is 600 and the height
    // 450. The products need 64 bits.
    const uint64_t width = uint64_t{client.height} * picture.width / picture.height;
    if (width < client.width) return {static_cast<uint32_t>(width), client.height};
    return {client.width,
            static_cast<uint32_t>(uint64_t{client.width} * picture.height / picture.width)};
}

tVideoFrameRef tWindowRender::ScaleTo(tWindowSize size, const tVideoFrameRef& frame) {
    if (size == tWindowSize{frame->image.width, frame->image.height}) return frame;
    return Pool().TakeScaled(*frame, size.width, size.height);
}
