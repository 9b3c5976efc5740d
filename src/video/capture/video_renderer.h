#pragma once

#include "base/log.h"
#include "image/image_converter.h"
#include "video/capture/capture_source.h"

// Makes what a camera delivers into the pictures that the engine asked for, on the camera's thread.
// It ends the camera's graph, as a renderer does elsewhere, but shows nothing.
class CVideoRenderer {
public:
    CVideoRenderer(tLog& log, tFrameSink sink) : log_(log), sink_(std::move(sink)) {}

    // While no pictures come. False when there is no way from one to the other.
    bool SetFormats(const tImageFormat& camera, const tImageFormat& output);

    // Damaged and cut off pictures are left out.
    void Render(const tPictureView& picture, uint32_t timeMs);

private:
    bool HasExpectedSize(const tPictureView& picture);

    tLog& log_;
    const tFrameSink sink_;
    tImageConverter converter_;
    bool wasWhole_ = true;  // the last picture: a change is logged, not each picture
};
