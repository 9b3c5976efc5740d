/*
 * Compares the places that ComputeGridLayout gives to pictures in a window with rectangles worked
 * out by hand, as left, top, right and bottom. A refused layout shows as an empty list.
 */
#include "video/render/grid_layout.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

using Rect = std::array<int32_t, 4>;

std::vector<Rect> Layout(tWindowSize window, const std::vector<tWindowSize>& pictures) {
    std::vector<tVideoRenderRect> places(pictures.size());
    if (!ComputeGridLayout(window, pictures, places)) return {};
    std::vector<Rect> rects;
    for (const auto& p : places) rects.push_back({p.left, p.top, p.right, p.bottom});
    return rects;
}

}  // namespace

TEST(GridLayout, ShowsTheMostOfAllPictures) {
    const tWindowSize cif{352, 288}, qvga{320, 240};
    // A picture keeps its shape and is centred: 352 by 288 in 640 by 480 grows to 586 by 480,
    // which leaves 27 at each side. Four of them are 293 wide and touch in the middle, with the
    // same 27 outside. A window without height, or too small for nine pictures, gets no layout.
    const struct {
        tWindowSize window;
        std::vector<tWindowSize> pictures;
        std::vector<Rect> places;
    } cases[] = {
        {{640, 480}, {cif}, {{27, 0, 613, 480}}},
        {{640, 240}, {qvga, qvga}, {{0, 0, 320, 240}, {320, 0, 640, 240}}},
        {{320, 480}, {qvga, qvga}, {{0, 0, 320, 240}, {0, 240, 320, 480}}},
        {{640, 480},
         {qvga, qvga, qvga},
         {{0, 0, 320, 240}, {320, 0, 640, 240}, {0, 240, 320, 480}}},
        {{640, 480},
         {cif, cif, cif, cif},
         {{27, 0, 320, 240}, {320, 0, 613, 240}, {27, 240, 320, 480}, {320, 240, 613, 480}}},
        {{640, 480}, {qvga, {240, 480}}, {{0, 120, 320, 360}, {420, 120, 540, 360}}},
        {{640, 0}, {qvga}, {}},
        {{640, 480}, {}, {}},
        {{1, 1}, std::vector<tWindowSize>(9, qvga), {}},
    };
    for (const auto& c : cases) EXPECT_EQ(Layout(c.window, c.pictures), c.places);
}
