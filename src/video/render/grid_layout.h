#pragma once

#include <cstdint>
#include <span>

#include "platform/window/window_surface.h"
#include "zelaudiolib.h"

// Arranges pictures of these sizes in a window: rows of equal cells with the shape of the first
// picture, as many as show the most of all. False, with nothing changed, when there is nothing to
// show or no room. No picture may lack a width or height.
bool ComputeGridLayout(tWindowSize window, std::span<const tWindowSize> pictures,
                       std::span<tVideoRenderRect> places);
