/*
 * Describes each picture of a source in the client's record and shows it to the listeners. The
 * record carries the plane pointers and strides, not a copy of the pixels, so it depends on the
 * frame staying alive during Notify().
 */
#include "engine/video_data_hook.h"

#include <algorithm>

#include "video/client_video.h"

void tVideoDataHook::OnFrameSourceParamsChanged(uint32_t changed,
                                                const tFrameSourceParams& params) {
    // A change to a format of width 0 isn't passed on.
    if ((changed & kFormatChanged) && params.format.width != 0 && formatChanged_) formatChanged_();
}

void tVideoDataHook::OnFrameReady(const tSourceFrame& frame) {
    if (!clients_.HasAny()) return;
    const tPictureView& picture = frame.picture;
    tZelVideoHookFrame record{};
    record.participant = participant_;
    record.picture.width = picture.width;
    record.picture.height = picture.height;
    record.picture.pixels = ToClientPixels(picture.format).value_or(ZEL_PIXELS_I420);
    std::copy_n(picture.plane.begin(), 3, record.picture.planes);
    std::copy_n(picture.stride.begin(), 3, record.picture.strides);
    record.picture.time = frame.timeMs;
    clients_.Notify(record);
}
