/*
 * Checks that reading outside a reference picture gives the nearest edge sample, both for the luma
 * window of the search and for chroma prediction. The tests fill a small picture with noise,
 * extend its edges and compare what they read around kPlaces with SampleAt, which clamps the
 * coordinates and so needs no border.
 */
#include <gtest/gtest.h>

#include <random>

#include "vcodec/h264/coder/chroma_prediction.h"
#include "vcodec/h264/search/refwin.h"

namespace {

h264e_picture NoisePicture() {
    h264e_picture picture(3, 2);
    std::mt19937 random(1);
    for (int plane = 0; plane < 3; ++plane) {
        const h264e_plane& p = picture.Plane(plane);
        for (int y = 0; y < p.height; ++y) {
            for (int x = 0; x < p.width; ++x) *p.At(x, y) = uint8_t(random());
        }
    }
    // Has to follow the filling, since the border repeats the samples at the edges.
    picture.ExtendEdges();
    return picture;
}

int SampleAt(const h264e_plane& plane, int x, int y) {
    return *plane.At(std::clamp(x, 0, plane.width - 1), std::clamp(y, 0, plane.height - 1));
}

constexpr int kPlaces[] = {-3000, -60, -33, -32, -17, -1, 0, 5, 31, 47, 63, 64, 65, 90, 3000};

}  // namespace

TEST(H264Reference, RepeatsItsEdgesHoweverFarASearchStarts) {
    const h264e_picture picture = NoisePicture();
    const h264e_plane& luma = picture.Luma();
    for (const int x : kPlaces) {
        for (const int y : kPlaces) {
            h264e_refwin window;
            window.plane = &luma;
            // Takes quarter samples, hence 4 * x. ResetRanges comes after it and before the loops,
            // which read the ranges.
            h264e_refwin_load(window, 4 * x, 4 * y);
            window.ResetRanges();
            // What the walk and the interpolation filter may reach.
            for (int dy = -8 - 3; dy < 8 + 16 + 3; ++dy) {
                for (int dx = -window.range_left - 3; dx < window.range_right + 16 + 3; ++dx) {
                    ASSERT_EQ(window.origin[dy * luma.pitch + dx], SampleAt(luma, x + dx, y + dy))
                        << x << ", " << y << " + " << dx << ", " << dy;
                }
            }
        }
    }
}

TEST(H264Reference, PredictsChromaFromAnywhere) {
    const h264e_picture picture = NoisePicture();
    const h264e_plane& cb = picture.Cb();
    for (const int x : kPlaces) {
        for (const int y : kPlaces) {
            // The masks give a fraction from 0 up for negative places too: -33 & 7 is 7 and -33 &
            // 3 is 3.
            const int fx = x & 7, fy = y & 3;
            uint8_t block[64];
            h264e_chroma_bilinear8x8(cb, {8 * x + fx, 8 * y + fy}, block, 8);
            for (int i = 0; i < 64; ++i) {
                const auto at = [&](int dx, int dy) {
                    return SampleAt(cb, x + i % 8 + dx, y + i / 8 + dy);
                };
                // The four weights add up to 64, so + 32 and >> 6 round to the nearest value. With
                // fx = 5 and fy = 1 they are 21, 35, 3 and 5.
                const int mean = ((8 - fx) * (8 - fy) * at(0, 0) + fx * (8 - fy) * at(1, 0) +
                                  (8 - fx) * fy * at(0, 1) + fx * fy * at(1, 1) + 32) >>
                                 6;
                ASSERT_EQ(block[i], mean) << x << ", " << y;
            }
        }
    }
}
