/*
 * Passes each picture to the client's frame callback, scaled first if the client set another size,
 * and tells the client when the surface closes. Frames are handed over directly within Render,
 * while the close notice is posted to the owed calls and runs from there. Both callbacks run
 * inside a client call scope.
 */
#include "video/render/callback_render_sink.h"

#include <utility>

#include "base/owed_calls.h"
#include "platform/thread.h"

uint32_t tCallbackRenderSink::OpenSurface() {
    return Params().render.type == RENDER_TYPE_CALLBACK ? ZEL_OK : ZEL_FAILED;
}

// The source may end under a session's locks, where the client couldn't answer.
void tCallbackRenderSink::CloseSurface() {
    const tRenderSinkParams& params = Params();
    if (!params.render.close) return;
    // Destructors come here too: without memory the client doesn't hear of it.
    TryStep([&] {
        // The callback and its arguments are captured by value, since the sink may be gone when
        // this runs.
        events_.Post(params.events,
                     [close = params.render.close, context = params.render.target.context,
                      channel = params.channel, participant = params.participant] {
                         const tClientCallScope scope(ClientCall::Event);
                         close(context, channel, participant);
                     });
    });
}

void tCallbackRenderSink::Render(const tVideoFrameRef& frame, bool) {
    const tRenderSinkParams& params = Params();
    if (!params.render.frame) return;
    // Held until the callback returns, because the picture's plane points into this image. If
    // scaling yields no frame, the picture is skipped.
    const tVideoFrameRef shown = Resize(frame);
    if (!shown) return;

    const tImage& image = shown->image;
    tZelPicture picture{};
    picture.width = image.width;
    picture.height = image.height;
    picture.pixels = image.format == kRgb24 ? ZEL_PIXELS_RGB24 : ZEL_PIXELS_RGB32;
    picture.planes[0] = image.plane[0];
    picture.strides[0] = image.stride[0];
    picture.time = frame->timeMs;
    const tClientCallScope scope(ClientCall::Data);
    params.render.frame(params.render.target.context, &picture, params.channel, params.participant);
}

tVideoFrameRef tCallbackRenderSink::Resize(const tVideoFrameRef& frame) {
    const auto [width, height] = std::pair(Params().render.width, Params().render.height);
    const tImage& image = frame->image;
    // A 0 in either dimension keeps the picture's own size: 640 x 0 doesn't scale.
    if (width == 0 || height == 0 || (width == image.width && height == image.height)) return frame;
    return Pool().TakeScaled(*frame, width, height);
}
