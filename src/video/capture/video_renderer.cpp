/*
 * Checks each camera picture for completeness, converts it to the output format and passes it to
 * the sink. SetFormats must have prepared the converter before Render is of use. Render does its
 * work, the sink's included, before it returns to the camera's thread. A picture that is cut short
 * or can't be converted is dropped, and the next one is tried afresh.
 */
#include "video/capture/video_renderer.h"

#include <algorithm>

namespace {

// From the first to the last byte of the picture, whatever its strides.
size_t CountBytes(const tPictureView& picture) {
    size_t end = 0;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const uint32_t rows = GetPlaneRows(picture.format, plane, picture.height);
        if (!picture.plane[plane] || rows == 0) continue;
        const auto begin = static_cast<size_t>(picture.plane[plane] - picture.plane[0]);
        // The last row counts without its padding. I420 of 4x4 with strides 8, 4 and 4 and planes
        // at 0, 32 and 40 ends at 40 + 4 * 1 + 2 = 46, not 48. The maximum allows for planes in
        // either order.
        end = std::max(end, begin + size_t{picture.stride[plane]} * (rows - 1) +
                                GetPlaneRowBytes(picture.format, plane, picture.width));
    }
    return end;
}

}  // namespace

bool CVideoRenderer::SetFormats(const tImageFormat& camera, const tImageFormat& output) {
    log_.Print(
        kLogWarnings, "CVideoRenderer::SetMediaType: IN: size=%u,%u fmt=%u; OUT: size=%u,%u fmt=%u",
        camera.width, camera.height, camera.format, output.width, output.height, output.format);
    if (converter_.Init(camera, output, {.scaleMode = kScaleAutoToo, .keepAspect = true}))
        return true;
    log_.Print(kLogErrors, "CVideoRenderer::SetMediaType: can't init converter");
    return false;
}

void CVideoRenderer::Render(const tPictureView& picture, uint32_t timeMs) {
    if (!HasExpectedSize(picture)) return;
    const std::optional<tPictureView> converted = converter_.Convert(picture);
    if (converted) {
        sink_({*converted, timeMs});
    } else {
        log_.Print(kLogErrors, "CVideoRenderer::DoRenderSample: conversion failed");
    }
}

bool CVideoRenderer::HasExpectedSize(const tPictureView& picture) {
    // Compressed pictures have no size to expect, so only empty ones are dropped.
    if (picture.format == kMjpg) return picture.bytes > 0;
    const size_t expected = CountBytes(picture);
    // A count of 0 passes unchecked, and so does one with bytes to spare.
    const bool isWhole = picture.bytes == 0 || picture.bytes >= expected;
    if (isWhole != wasWhole_) {
        log_.Print(kLogErrors,
                   isWhole ? "CVideoRenderer::DoRenderSample: received expected media sample data "
                             "size, %u waiting: %zu (%ux%u:%u)"
                           : "CVideoRenderer::DoRenderSample: unexpected media sample data size, "
                             "%u waiting: %zu (%ux%u:%u)",
                   picture.bytes, expected, picture.width, picture.height, picture.format);
        wasWhole_ = isWhole;
    }
    return isWhole;
}
