/*
 * Finds the grid in which the pictures cover the most pixels and places each one in its cell. Row
 * counts from one up to the number of pictures are tried, and ScoreGrid fits the pictures into the
 * cells just as the final placement does. The grid as a whole is centred in the window, and each
 * picture in its cell.
 */
#include "video/render/grid_layout.h"

#include <cstddef>

namespace {

struct tFit {
    uint32_t width = 0, height = 0;
    uint32_t x = 0, y = 0;  // borders on the left and above
};

struct tGrid {
    uint32_t rows, columns;
};

// One spare pixel makes no border: it goes to the picture.
void Centre(uint32_t box, uint32_t& length, uint32_t& offset) {
    // The length may not exceed the box, or the subtraction wraps. A length of 100 in a box of 101
    // becomes 101, with no border.
    const uint32_t spare = box - length;
    offset = spare / 2;
    if (spare == 1) length = box;
}

// The largest rectangle of a picture's shape within a box.
tFit FitRect(tWindowSize box, uint64_t width, uint64_t height) {
    tFit fit;
    if (box.height == 0 || height == 0) return fit;
    const float boxAspect = static_cast<float>(box.width) / static_cast<float>(box.height);
    const float aspect = static_cast<float>(width) / static_cast<float>(height);
    fit.width = box.width;
    fit.height = box.height;
    // A 640x480 picture in a box of 1920x1080 is the narrower one: its width becomes 1080 * 640 /
    // 480 = 1440, which leaves borders of 240.
    if (aspect <= boxAspect) {
        fit.width = static_cast<uint32_t>(box.height * width / height);
    } else {
        fit.height = static_cast<uint32_t>(box.width * height / width);
    }
    Centre(box.width, fit.width, fit.x);
    Centre(box.height, fit.height, fit.y);
    return fit;
}

tFit FitGrid(tWindowSize window, tGrid grid, float aspect) {
    // A cell counts as 1024 high, so that its shape survives in whole numbers: 3 columns and 2
    // rows at 16:9 give 5461 by 2048.
    const float width = static_cast<float>(grid.columns * 1024) * aspect;
    return FitRect(window, static_cast<uint64_t>(width), uint64_t{grid.rows} * 1024);
}

// How many pixels the pictures cover.
float ScoreGrid(tWindowSize window, tGrid grid, float aspect,
                std::span<const tWindowSize> pictures) {
    const tFit whole = FitGrid(window, grid, aspect);
    const tWindowSize cell{whole.width / grid.columns, whole.height / grid.rows};
    float score = 0;
    for (const tWindowSize picture : pictures) {
        const tFit fit = FitRect(cell, picture.width, picture.height);
        score += static_cast<float>(uint64_t{fit.width} * fit.height);
    }
    return score;
}

}  // namespace

bool ComputeGridLayout(tWindowSize window, std::span<const tWindowSize> pictures,
                       std::span<tVideoRenderRect> places) {
    if (pictures.empty() || window.width == 0 || window.height == 0) return false;
    const float aspect =
        static_cast<float>(pictures[0].width) / static_cast<float>(pictures[0].height);

    const auto count = static_cast<uint32_t>(pictures.size());
    tGrid best{};
    float bestScore = 0;
    for (tGrid grid{1, count}; grid.rows <= count; ++grid.rows) {
        // Rounded up so that no picture lacks a cell: 5 pictures in 2 rows need 3 columns.
        grid.columns = (count + grid.rows - 1) / grid.rows;
        const float score = ScoreGrid(window, grid, aspect, pictures);
        // On a tie the grid with fewer rows stays.
        if (score > bestScore) {
            best = grid;
            bestScore = score;
        }
    }
    if (bestScore == 0) return false;

    const tFit whole = FitGrid(window, best, aspect);
    const tWindowSize cell{whole.width / best.columns, whole.height / best.rows};
    for (uint32_t i = 0; i < count; ++i) {
        const tFit fit = FitRect(cell, pictures[i].width, pictures[i].height);
        // Cells fill row by row: with 3 columns, picture 4 goes to row 1, column 1, all counted
        // from 0.
        const uint32_t left = i % best.columns * cell.width + fit.x + whole.x;
        const uint32_t top = i / best.columns * cell.height + fit.y + whole.y;
        places[i] = {static_cast<int32_t>(left), static_cast<int32_t>(top),
                     static_cast<int32_t>(left + fit.width),
                     static_cast<int32_t>(top + fit.height)};
    }
    return true;
}
