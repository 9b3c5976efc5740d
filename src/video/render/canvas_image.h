#pragma once

#include "image/image.h"
#include "platform/window/window_surface.h"
#include "zelaudiolib.h"

// Drawing pictures into the canvas of a window.

inline tVideoRenderRect WholeCanvas(const tCanvas& canvas) {
    return {0, 0, static_cast<int32_t>(canvas.width), static_cast<int32_t>(canvas.height)};
}

// Clients may place pictures so far out that an int32_t can't hold their size.
inline tWindowSize SizeOf(const tVideoRenderRect& rect) {
    return {static_cast<uint32_t>(rect.right) - static_cast<uint32_t>(rect.left),
            static_cast<uint32_t>(rect.bottom) - static_cast<uint32_t>(rect.top)};
}

// What lies within the canvas; without a width or height when nothing does.
tVideoRenderRect ClipToCanvas(const tCanvas& canvas, const tVideoRenderRect& rect);

// That part as an RGB32 picture. `rect` lies within the canvas.
tImage PartOfCanvas(const tCanvas& canvas, const tVideoRenderRect& rect);

// `colour`: 0xRRGGBB.
void FillCanvas(const tCanvas& canvas, const tVideoRenderRect& rect, uint32_t colour);
