#pragma once

#include <cstdint>

#include "image/image.h"

// Pictures into other sizes of the same format. None takes memory.

enum tScaleMode : uint32_t {
    kScaleBilinear = 1,
    kScaleDecimate = 2,  // every k-th pixel, for whole factors
    kScaleCrop = 3,      // the centre, or all of a smaller picture in the top left corner
    kScaleAuto = 4,      // crops when little is lost by it
    kScaleAutoToo = 5,
};

// The middle of the picture, as much of it as has that shape. Neither side of `shape` may be 0.
tPictureView CropToShape(const tPictureView& picture, const tImageFormat& shape);

// With keepAspect, what doesn't fit the destination's shape is cut off on both sides first.
using tScaleStage = bool (*)(const tPictureView& source, const tImage& destination,
                             bool keepAspect);

// Null when the sizes are equal, or for an unknown mode or an empty source.
tScaleStage FindScaler(uint32_t mode, uint32_t format, uint32_t sourceWidth, uint32_t sourceHeight,
                       uint32_t width, uint32_t height);

bool ScaleBilinear(const tPictureView& source, const tImage& destination, bool keepAspect);
bool ScaleCrop(const tPictureView& source, const tImage& destination, bool keepAspect);
bool ScaleDecimate(const tPictureView& source, const tImage& destination, bool keepAspect);

// For pictures on their way to a window or a client: RGB24 or RGB32, always cut to shape.
bool ResizeRGBBilinear(const tPictureView& source, const tImage& destination, bool mirror);

// Swaps left and right.
void MirrorImageRows(const tImage& image);
