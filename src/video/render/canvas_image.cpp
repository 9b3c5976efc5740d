/*
 * Clips rectangles to a canvas, describes a part of it as an image over the same pixels, and fills
 * such parts with one colour.
 */
#include "video/render/canvas_image.h"

#include <algorithm>

tVideoRenderRect ClipToCanvas(const tCanvas& canvas, const tVideoRenderRect& rect) {
    const tVideoRenderRect whole = WholeCanvas(canvas);
    tVideoRenderRect part{std::max(rect.left, 0), std::max(rect.top, 0),
                          std::min(rect.right, whole.right), std::min(rect.bottom, whole.bottom)};
    // On a canvas 100 wide, 120 to 140 is cut to 120 to 100; such inverted results become the
    // default rectangle.
    if (part.left >= part.right || part.top >= part.bottom) part = {};
    return part;
}

// Copies no pixels, so the canvas must outlive the result. `rect` must already lie within the
// canvas.
tImage PartOfCanvas(const tCanvas& canvas, const tVideoRenderRect& rect) {
    tImage part;
    part.width = SizeOf(rect).width;
    part.height = SizeOf(rect).height;
    part.format = kRgb32;
    part.stride[0] = canvas.stride;
    part.plane[0] = canvas.pixels + static_cast<size_t>(rect.top) * canvas.stride +
                    static_cast<size_t>(rect.left) * 4;
    return part;
}

void FillCanvas(const tCanvas& canvas, const tVideoRenderRect& rect, uint32_t colour) {
    const tVideoRenderRect clipped = ClipToCanvas(canvas, rect);
    const tImage part = PartOfCanvas(canvas, clipped);
    // Sets the top byte: 0x102030 becomes 0xFF102030.
    const uint32_t pixel = 0xFF000000 | colour;
    for (uint32_t y = 0; y < part.height; ++y) {
        auto* const row = reinterpret_cast<uint32_t*>(part.plane[0] + size_t{y} * part.stride[0]);
        std::fill_n(row, part.width, pixel);
    }
}
