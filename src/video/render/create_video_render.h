#pragma once

#include <memory>

#include "video/render/video_render.h"

// Which renderers this machine can do. Asking loads the graphics library.
tVideoRenderCaps GetVideoRenderCaps();

// In the client's window. Null when it isn't one of this process, or for a type that the machine
// lacks. The automatic choice is replaced in the record by the type that was taken.
std::unique_ptr<tVideoRender> CreateVideoRender(tVideoRenderCreateParams& params,
                                                tiRenderSources& sources, tVideoFramePool& pool);
