/*
 * Makes the pictures that the codec tests feed to filters and encoders. tTestPicture owns the
 * samples and lends them out as a tPictureView or an h264e_frame, and three functions paint into
 * it: DrawScene a moving scene, DrawText a scrolling page and DrawChaos random blocks. The first
 * two depend on their arguments alone, so any moment can be drawn without those before it;
 * DrawChaos goes on from the generator and the last picture it is given.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "vcodec/h264/coder/picture.h"
#include "vcodec/lib/picture_layout.h"

// A picture that owns its samples.
struct tTestPicture {
    // Luma and both chroma planes share one buffer: 5 x 3 takes 15 + 2 * 6 = 27 bytes. width and
    // height are declared before samples because ChromaSize() reads them here.
    tTestPicture(int w, int h) : width(w), height(h), samples(size_t(w) * h + 2 * ChromaSize()) {}

    // Rounds up, so an odd width still has chroma for its last column.
    int ChromaWidth() const { return (width + 1) / 2; }
    int ChromaHeight() const { return (height + 1) / 2; }
    size_t ChromaSize() const { return size_t(ChromaWidth()) * ChromaHeight(); }
    uint8_t* Plane(int plane) {
        return samples.data() +
               (plane == 0 ? 0 : size_t(width) * height + (plane - 1) * ChromaSize());
    }
    // Like Frame, lends out pointers into samples, which must not be resized or destroyed while
    // they are in use.
    tPictureView View() const {
        return vc_picture_fill(samples.data(),
                               *vc_picture_layout({uint32_t(width), uint32_t(height), kI420, {}}));
    }
    h264e_frame Frame() {
        return {{Plane(0), Plane(1), Plane(2)}, {width, ChromaWidth(), ChromaWidth()}};
    }

    int width, height;
    std::vector<uint8_t> samples;
};

struct tPhase {
    explicit tPhase(double angle) : sine(std::sin(angle)), cosine(std::cos(angle)) {}
    // Uses sin(a + b) = sin a cos b + cos a sin b, which lets DrawScene join a column's angle and
    // a row's without a call of sin for every sample.
    double SineWith(const tPhase& other) const {  // of both angles together
        return sine * other.cosine + cosine * other.sine;
    }
    double sine, cosine;
};

// A camera that pans over textured ground while something moves through the picture. Every scene
// has its own texture. Positions are in samples and need not be whole.
inline void DrawScene(tTestPicture& picture, int scene, double time) {
    const double angle = 0.7 * scene + 0.3;
    const double pan_x = 1.3 * time * std::cos(angle), pan_y = 0.9 * time * std::sin(angle);
    // Waves across the picture: what depends on the column alone is reckoned once.
    struct tColumn {
        tPhase wide, slanted, slow;
        double fine;
    };
    std::vector<tColumn> columns;
    for (int i = 0; i < picture.width; ++i) {
        const double x = i + pan_x;
        columns.push_back({tPhase((0.11 + 0.03 * (scene % 3)) * x), tPhase(0.43 * x),
                           tPhase(0.021 * x), 12 * std::sin(0.9 * x)});
    }
    // The ball follows time but not the pan, so it moves against the ground. At time 0 it sits at
    // half the width and 0.8 of the height.
    const double ball_x = picture.width * (0.5 + 0.35 * std::sin(0.06 * time));
    const double ball_y = picture.height * (0.5 + 0.3 * std::cos(0.045 * time));
    const double radius = picture.height * 0.14;
    uint8_t* out = picture.Plane(0);
    for (int y = 0; y < picture.height; ++y) {
        const double row = y + pan_y, height = 38 * std::cos(0.09 * row + scene);
        const tPhase bend(0.4 * std::sin(0.05 * row)), slant(0.31 * row), slow(-0.033 * row);
        const double fine = std::sin(0.8 * row + scene);
        for (int x = 0; x < picture.width; ++x) {
            const tColumn& column = columns[size_t(x)];
            // Stays between 120 - 76 = 44 and 120 + 76 = 196, so the ground isn't cut off by the
            // clamp below.
            const double texture =
                120 + height * column.wide.SineWith(bend) +
                26 * column.slanted.SineWith(slant) * column.slow.SineWith(slow) +
                column.fine * fine;
            const double dx = x - ball_x, dy = y - ball_y;
            const bool in_ball = dx * dx + dy * dy < radius * radius;
            const double value =
                in_ball ? 190 + 30 * std::sin(0.25 * dx) * std::sin(0.25 * dy) : texture;
            *out++ = uint8_t(std::clamp(value, 0.0, 255.0));
        }
    }
    for (int plane = 1; plane < 3; ++plane) {
        out = picture.Plane(plane);
        for (int y = 0; y < picture.ChromaHeight(); ++y) {
            for (int x = 0; x < picture.ChromaWidth(); ++x) {
                // Positions are doubled to count in luma samples, which makes the colours pan at
                // the same speed as the luma.
                const double wave = std::sin(0.05 * (2 * x + pan_x) + plane) *
                                    std::cos(0.04 * (2 * y + pan_y) + scene);
                *out++ = uint8_t(128 + 40 * wave);
            }
        }
    }
}

// A page of text, black on white with softened edges, that has scrolled up by so many rows. Its
// letters are made of bars, as on a pocket calculator.
inline void DrawText(tTestPicture& picture, int scrolled) {
    constexpr int kLine = 14, kLetter = 7, kMargin = 8;
    constexpr uint8_t kPaper = 235, kInk = 24, kEdge = 150;
    std::fill(picture.samples.begin(), picture.samples.end(), uint8_t(128));
    std::fill_n(picture.Plane(0), picture.width * picture.height, kPaper);
    for (int y = 0; y < picture.height; ++y) {
        const int line = (y + scrolled) / kLine, row = (y + scrolled) % kLine;
        if (row >= 9) continue;
        // Seeded by the line alone, so that the nine rows of a line, drawn one after another,
        // agree on its letters and the line looks the same wherever it has scrolled. Each row must
        // therefore draw the same numbers in the same order.
        std::minstd_rand random(uint32_t(7919 * line + 1));
        random.discard(5);
        // Lines end somewhere in the right half. The picture must be at least 2 wide, or this
        // divides by zero.
        const int end = int(picture.width / 2 + random() % uint32_t(picture.width / 2));
        for (int x = kMargin; x + kLetter < end; x += kLetter) {
            // Seven bits, one for each bar: 0 to 2 are the horizontal ones in rows 0, 4 and 8, 3
            // and 4 the left side above and below, 5 and 6 the right side.
            const uint32_t bars = uint32_t(random() >> 8) % 128;
            if (bars < 20) continue;  // between words
            uint8_t* out = picture.Plane(0) + y * picture.width + x;
            if (row % 4 == 0 && bars >> row / 4 & 1) std::fill_n(out, 5, kInk);
            for (const int side : {0, 1}) {
                if (!(bars >> (3 + 2 * side + row / 5) & 1)) continue;
                out[4 * side] = kInk;
                // The darker value wins, so the soft edge doesn't lighten a horizontal bar that
                // was drawn first.
                out[side ? 3 : 1] = std::min(out[side ? 3 : 1], kEdge);
            }
        }
    }
}

// Content that drives a coder through all its modes: smooth, noisy and copied areas side by side.
inline void DrawChaos(tTestPicture& picture, const tTestPicture* last, std::mt19937& random) {
    const auto pick = [&](int low, int high) {
        return std::uniform_int_distribution(low, high)(random);
    };
    for (int plane = 0; plane < 3; ++plane) {
        const int width = plane == 0 ? picture.width : picture.ChromaWidth();
        const int height = plane == 0 ? picture.height : picture.ChromaHeight();
        uint8_t* out = picture.Plane(plane);
        // last must be as large as the picture, since its samples are found with the same width,
        // and must not be the picture itself, which is being overwritten. The cast is there
        // because Plane isn't const; the samples are just read.
        const uint8_t* before = last ? const_cast<tTestPicture*>(last)->Plane(plane) : nullptr;
        const int block = pick(0, 1) ? 8 : 4 * pick(2, 8);
        for (int top = 0; top < height; top += block) {
            for (int left = 0; left < width; left += block) {
                // Without a last picture there are kinds 0 to 4: full noise, light noise and three
                // times a plain slope. Kinds 5 to 9 copy: 5 shifted with a little noise, 6
                // shifted, 7 to 9 from the same place.
                const int kind = pick(0, before ? 9 : 4);
                const int level = pick(0, 255), dx = pick(-6, 6), dy = pick(-6, 6);
                const int noise = kind == 0 ? 255 : kind == 1 ? 20 : kind == 5 ? 6 : 0;
                const int move_x = kind < 7 ? dx : 0, move_y = kind < 7 ? dy : 0;
                for (int y = top; y < std::min(top + block, height); ++y) {
                    for (int x = left; x < std::min(left + block, width); ++x) {
                        // Here dx and dy are the slope; for copies they are the shift. A slope of
                        // 6 both ways climbs by 372 across a block of 32, hence the clamp at the
                        // end.
                        int value = level + dx * (x - left) + dy * (y - top);
                        if (kind >= 5) {
                            // A shift beyond the border repeats the outermost samples.
                            const int from_x = std::clamp(x + move_x, 0, width - 1);
                            const int from_y = std::clamp(y + move_y, 0, height - 1);
                            value = before[from_y * width + from_x];
                        }
                        if (noise) value += pick(-noise, noise);
                        out[y * width + x] = uint8_t(std::clamp(value, 0, 255));
                    }
                }
            }
        }
    }
}
