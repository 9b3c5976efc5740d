#pragma once

#include <span>

#include "platform/window/window_surface.h"
#include "video/video_frame_pool.h"
#include "zelaudiolib.h"

// A picture and its place in the window.
struct tTile {
    tVideoFrameRef frame;  // I420 or RGB24; empty: nothing is drawn
    tVideoRenderRect place{};
    uint32_t age = 0;  // ms since the participant's last picture
};

// Draws the pictures of a renderer, each scaled to its place. Called on one thread; what it needs
// for a tile it may keep for the next time, by the tile's position in the list.
class tiTilePainter {
public:
    virtual ~tiTilePainter() = default;
    virtual void Draw(const tCanvas& canvas, std::span<const tTile> tiles) = 0;
};
