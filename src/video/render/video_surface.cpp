/*
 * Listens to one participant's frame source and keeps a copy of its newest picture, with size and
 * arrival tick, for the renderer's paints. The listener calls change state_ under lock_ and then
 * raise the signals shared with the renderer, whose timer acts on them.
 */
#include "video/render/video_surface.h"

#include <utility>

#include "image/colour_converters.h"

tVideoSurface::tVideoSurface(std::shared_ptr<tiFrameSource> source, tVideoFramePool& pool,
                             tRenderSignals& signals, const Clock& clock)
    : source_(std::move(source)), pool_(pool), signals_(signals), clock_(clock) {
    source_->AddListener(this);
}

tVideoSurface::~tVideoSurface() {
    source_->RemoveListener(this);
}

tVideoSurface::tState tVideoSurface::GetState() const {
    const tLockGuard guard(lock_);
    return state_;
}

// The last picture stays until one of the new size comes.
void tVideoSurface::OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) {
    const auto& [width, height, format, strides] = params.format;
    const bool isKnown =
        format == kI420 || format == kYuv422P || format == kRgb24 || format == kRgb32;
    if (!(changed & kFormatChanged) || !isKnown || width == 0 || height == 0) return;
    const tLockGuard guard(lock_);
    state_.size = {width, height};
}

void tVideoSurface::OnFrameReady(const tSourceFrame& source) {
    const tPictureView& picture = source.picture;
    const bool keeps = picture.format == kI420 || picture.format == kRgb24;
    if (!keeps && picture.format != kRgb32) return;
    // Copied or converted before lock_ is taken, so GetState doesn't wait for it.
    tVideoFrameRef frame =
        pool_.Take(keeps ? picture.format : kRgb24, picture.width, picture.height);
    static const tConvertStage narrow = FindColorConverter(kRgb32, kRgb24);
    if (!frame || !(keeps ? CopyImage : narrow)(picture, frame->image)) return;

    const uint32_t now = clock_.TickMs();
    {
        const tLockGuard guard(lock_);
        // Drops pictures that don't have the size announced last, including those that come before
        // any announcement.
        if (state_.size != tWindowSize{picture.width, picture.height}) return;
        // The replaced picture leaves through `frame`, after the lock.
        std::swap(state_.frame, frame);
        state_.tick = now;
    }
    signals_.lastPicture = now;
    // Set last: whoever sees it finds the picture in place.
    signals_.newPicture = true;
}

void tVideoSurface::OnFrameSourceClosed() {
    ended_ = true;
    signals_.relayout = true;
}
