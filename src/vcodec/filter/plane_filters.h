#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// One plane of a decoded picture, filtered in place.
struct tFilterPlane {
    uint8_t* data;
    int32_t linesize, width, height;
    int index;  // 0 = luma

    uint8_t* At(int x, int y) const { return data + ptrdiff_t(y) * linesize + x; }
};

// How coarsely each macroblock was quantised, in raster order.
struct tQuantiserTable {
    std::span<const uint8_t> entries;
    int32_t stride = 0;

    // For a sample of the plane.
    int At(const tFilterPlane& plane, int x, int y) const {
        const int shift = plane.index == 0 ? 4 : 3;
        return entries[size_t(y >> shift) * size_t(stride) + size_t(x >> shift)];
    }
};

// Interpolates flat 4x4 blocks from their surroundings and softens the steps between 8x8 blocks.
void pf_deblock_plane(const tFilterPlane& plane, const tQuantiserTable& quantisers);

// Smooths what is flat within each 8x8 block and keeps the edges. The outermost blocks stay.
void pf_dering_plane(const tFilterPlane& plane, const tQuantiserTable& quantisers);
