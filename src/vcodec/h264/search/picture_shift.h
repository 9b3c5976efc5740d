#pragma once

#include <algorithm>
#include <array>

#include "vcodec/h264/coder/picture.h"

// Where strips of a picture are in its reference, in luma samples: text scrolls, a camera pans.
// Those across have moved to the side, the upright ones up or down.
struct h264e_picture_shift {
    std::array<int, h264e_profile::kStrips> x{}, y{};

    // So much new comes into the picture with each such step that it is worth storing.
    bool IsLarge() const {
        const auto moves = [](int shift) { return shift < -1 || shift > 1; };
        return std::ranges::count_if(x, moves) + std::ranges::count_if(y, moves) > 1;
    }
};

void h264e_take_profile(const h264e_frame& frame, h264e_profile& profile);

// From the older picture's place to the newer one's, as a vector is.
h264e_picture_shift h264e_find_shift(const h264e_profile& now, const h264e_profile& before);
