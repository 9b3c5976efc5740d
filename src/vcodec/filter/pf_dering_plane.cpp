/*
 * Smooths the flat parts of each inner 8x8 block of a plane, in place, while samples beside a
 * change between dark and bright keep their value. For each block pf_dering_plane takes a limit
 * from the quantiser table, FindFlat marks the samples that may change, and SmoothBlock moves
 * those towards their weighted 3x3 mean by no more than the limit. Blocks are taken in raster
 * order, so those above and to the left are already smoothed when a block reads their border
 * samples.
 */
#include <algorithm>

#include "vcodec/filter/plane_filters.h"

namespace {

// One bit for each column of the block and of the one before it and behind it.
using tMask = uint32_t;
constexpr tMask kWholeRow = 0x3FF;

// The samples of which all neighbours lie on their side of the middle between dark and bright.
void FindFlat(const tFilterPlane& plane, int x, int y, tMask (&flat)[8]) {
    int low = 255, high = 0;
    for (int row = 0; row < 8; ++row) {
        const auto [least, most] =
            std::minmax_element(plane.At(x, y + row), plane.At(x + 8, y + row));
        low = std::min<int>(low, *least);
        high = std::max<int>(high, *most);
    }
    const int middle = (low + high + 1) >> 1;

    // Bit i survives when columns i to i + 2 are all set. As bit 0 of a mask is column x - 1, bit
    // i of the result speaks for block column i and both its neighbours: 0b0111 leaves only bit 0.
    const auto threes = [](tMask row) { return row & row >> 1 & row >> 2; };
    tMask bright[10], dark[10];
    for (int row = 0; row < 10; ++row) {
        const uint8_t* samples = plane.At(x - 1, y - 1 + row);
        tMask mask = 0;
        for (int i = 0; i < 10; ++i) mask |= tMask(samples[i] >= middle) << i;
        bright[row] = threes(mask);
        dark[row] = threes(~mask & kWholeRow);
    }
    for (int row = 0; row < 8; ++row) {
        flat[row] = (bright[row] & bright[row + 1] & bright[row + 2]) |
                    (dark[row] & dark[row + 1] & dark[row + 2]);
    }
}

int Smoothed(const uint8_t* sample, ptrdiff_t linesize) {
    const auto row = [](const uint8_t* s) { return s[-1] + 2 * s[0] + s[1]; };
    return (row(sample - linesize) + 2 * row(sample) + row(sample + linesize) + 8) >> 4;
}

void SmoothBlock(const tFilterPlane& plane, int x, int y, int most) {
    tMask flat[8];
    FindFlat(plane, x, y, flat);
    // Written back only at the end, as each mean needs the unchanged neighbours.
    uint8_t smoothed[8][8];
    for (int row = 0; row < 8; ++row) {
        for (int i = 0; i < 8; ++i) {
            const uint8_t* sample = plane.At(x + i, y + row);
            const int change = std::clamp(Smoothed(sample, plane.linesize) - *sample, -most, most);
            smoothed[row][i] = uint8_t(flat[row] >> i & 1 ? *sample + change : *sample);
        }
    }
    for (int row = 0; row < 8; ++row) std::copy_n(smoothed[row], 8, plane.At(x, y + row));
}

}  // namespace

void pf_dering_plane(const tFilterPlane& plane, const tQuantiserTable& quantisers) {
    if (plane.width <= 16 || plane.height <= 16) return;
    for (int y = 8; y < plane.height - 8; y += 8) {
        for (int x = 8; x < plane.width - 8; x += 8) {
            const int most = quantisers.At(plane, x, y) >> 1;
            if (most > 0) SmoothBlock(plane, x, y, most);
        }
    }
}
