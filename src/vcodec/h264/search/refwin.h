#pragma once

#include <algorithm>
#include <cstdint>

#include "vcodec/h264/coder/picture.h"

// Where a partition's search stands on the reference picture. The samples around it are all there,
// also outside the picture, as far as one search may walk.
struct h264e_refwin {
    const h264e_plane* plane = nullptr;
    const uint8_t* origin = nullptr;  // the sample at (x, y)
    int32_t x = 0, y = 0;

    // Steps that the current search may still take.
    uint8_t range_left = 0, range_right = 0, range_up = 0, range_down = 0;
    bool edge_flag = false;  // the last walk ended because a range was used up

    void ResetRanges() {
        range_up = range_down = 8;
        range_left = uint8_t(x - ((x - 4) & ~7));  // 4 to 11
        range_right = uint8_t(16 - range_left);
    }
};

// Places the window at the full sample nearest to a quarter-sample position.
inline void h264e_refwin_load(h264e_refwin& w, int32_t qx, int32_t qy) {
    w.x = (qx + 2) >> 2;
    w.y = (qy + 2) >> 2;
    // Far outside, the picture looks the same from everywhere. The border holds the block, the
    // longest walk and the interpolation filter.
    constexpr int kBefore = -32, kBehind = 16;
    static_assert(kBefore - 12 - 3 >= -kPictureBorder && kBehind + 12 + 16 + 3 < kPictureBorder);
    w.origin = w.plane->At(std::clamp(w.x, kBefore, w.plane->width + kBehind),
                           std::clamp(w.y, kBefore, w.plane->height + kBehind));
}

inline void h264e_refwin_step(h264e_refwin& w, int dx, int dy) {
    w.x += dx;
    w.y += dy;
    w.origin += dx + dy * w.plane->pitch;
}
