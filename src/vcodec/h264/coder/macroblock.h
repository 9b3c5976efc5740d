#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

enum class h264e_mb_mode : uint8_t {
    Intra16x16Vertical = 0,
    Intra16x16Horizontal = 1,
    Intra16x16Dc = 2,
    Intra16x16Plane = 3,
    Intra4x4 = 5,
    P16x16 = 8,
    P16x8 = 9,
    P8x16 = 10,
    P8x8 = 12,
    Skip = 40,
};

constexpr bool IsInter(h264e_mb_mode mode) {
    return (uint8_t(mode) & 8) != 0;
}
constexpr bool IsIntra16x16(h264e_mb_mode mode) {
    return uint8_t(mode) < 4;
}
constexpr bool IsPartitioned(h264e_mb_mode mode) {
    return IsInter(mode) && mode != h264e_mb_mode::P16x16 && mode != h264e_mb_mode::Skip;
}

// How a mode cuts a macroblock. All parts have one size; places are in luma samples.
struct h264e_partitions {
    int count = 1, width = 16, height = 16;
    int x[4] = {}, y[4] = {};

    explicit constexpr h264e_partitions(h264e_mb_mode mode) {
        const bool is_8x8 = mode == h264e_mb_mode::P8x8;
        if (is_8x8 || mode == h264e_mb_mode::P8x16) width = 8;
        if (is_8x8 || mode == h264e_mb_mode::P16x8) height = 8;
        count = 256 / (width * height);
        for (int p = 0; p < count; ++p) {
            x[p] = width == 8 ? 8 * (p % 2) : 0;
            y[p] = height == 8 ? 8 * (is_8x8 ? p / 2 : p) : 0;
        }
    }
};

// Which neighbours of a macroblock lie outside the picture or in another slice.
enum h264e_missing : uint8_t {
    kMissingLeft = 1,
    kMissingTop = 2,
    kMissingTopRight = 4,
    kMissingTopLeft = 8,
};

// A vector or a position, in quarter luma samples.
struct h264e_mv {
    int32_t x = 0, y = 0;

    bool operator==(const h264e_mv&) const = default;
    h264e_mv operator+(h264e_mv b) const { return {x + b.x, y + b.y}; }
    h264e_mv operator-(h264e_mv b) const { return {x - b.x, y - b.y}; }
};

// Stands for the vector of an intra block.
constexpr h264e_mv kIntraMv{32768, 32768};

// The vectors of a picture, one for each 8x8 luma block. Positions are in luma samples.
class h264e_mv_field {
public:
    explicit h264e_mv_field(int mb_width = 0, int mb_height = 0)
        : pitch_(2 * mb_width), entries_(size_t(4) * mb_width * mb_height) {}

    int Pitch() const { return pitch_; }
    const h264e_mv* At(int x, int y) const { return &entries_[size_t(y >> 3) * pitch_ + (x >> 3)]; }

    void Fill(int x, int y, int width, int height, h264e_mv mv) {
        h264e_mv* row = &entries_[size_t(y >> 3) * pitch_ + (x >> 3)];
        for (int r = 0; r < height; r += 8, row += pitch_) {
            for (int c = 0; c < width; c += 8) row[c >> 3] = mv;
        }
    }

private:
    int pitch_;
    std::vector<h264e_mv> entries_;
};

struct h264e_decision {
    uint32_t cost;
    h264e_mb_mode mode;
};

// What the search found out about a macroblock.
struct h264e_mb_analysis {
    uint32_t cost = 0;
    int32_t qp_offset = 0;
    h264e_mb_mode mode = h264e_mb_mode::Intra16x16Dc;
};

// The weight of a bit against a difference of one sample.
constexpr uint8_t kLambda[52] = {
    1, 1, 1, 1, 1, 1, 1, 1, 1, 1,  1,  1,  1,  1,  1,  1,  2,  2,  2,  2,  2,  2,  3,  3,  3,  4,
    4, 4, 5, 5, 6, 7, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 25, 28, 31, 35, 39, 44, 49, 55, 61,
};

// What a DC level stands for at QP 0 to 5; it doubles with every 6.
constexpr int kDcScale[6] = {10, 11, 13, 14, 16, 18};

constexpr uint8_t kChromaQp[52] = {
    0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17,
    18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 29, 30, 31, 32, 32, 33,
    34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39,
};

constexpr uint8_t Clip1(int value) {
    return uint8_t(std::clamp(value, 0, 255));
}
