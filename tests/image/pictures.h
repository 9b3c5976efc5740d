/*
 * Turns lists of numbers into pictures and pictures back into lists, so that tests can compare
 * whole planes with values written in the source. Both directions go by the image's stride, and
 * the lists hold just the samples, without the padding at the row ends.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "image/image.h"

// Small pictures written out as numbers.

using tBytes = std::vector<int>;

// A picture with these samples in its planes, row by row.
inline tOwnedImage Picture(uint32_t format, uint32_t width, uint32_t height,
                           const std::vector<tBytes>& planes) {
    tOwnedImage image = AllocImage(format, width, height);
    for (uint32_t plane = 0; plane < planes.size(); ++plane) {
        const uint32_t bytes = GetPlaneRowBytes(format, plane, width);
        for (uint32_t i = 0; i < planes[plane].size(); ++i) {
            // Sample i belongs to row i / bytes. In a kRgb24 picture 4 wide a row has 12 bytes, so
            // sample 13 is byte 1 of row 1.
            image.plane[plane][i / bytes * image.stride[plane] + i % bytes] =
                static_cast<uint8_t>(planes[plane][i]);
        }
    }
    return image;
}

inline tBytes Plane(const tPictureView& picture, uint32_t plane = 0) {
    tBytes samples;
    const uint32_t bytes = GetPlaneRowBytes(picture.format, plane, picture.width);
    for (uint32_t row = 0; row < GetPlaneRows(picture.format, plane, picture.height); ++row) {
        const uint8_t* from = picture.plane[plane] + row * picture.stride[plane];
        samples.insert(samples.end(), from, from + bytes);
    }
    return samples;
}

inline tBytes Plane(const tImage& image, uint32_t plane = 0) {
    return Plane(image.View(), plane);
}
