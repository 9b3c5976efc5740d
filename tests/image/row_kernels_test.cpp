/*
 * Runs the plain and the vector form of the row kernels on the same random input and demands
 * identical bytes. Each test gathers the output of one form in a local function or array, then
 * compares it with that of the other. The random generators have fixed seeds, so a failure comes
 * back in the next run. Where the processor lacks the vector form, the tests are skipped.
 */
#include "image/row_kernels.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <tuple>
#include <vector>

// Rows of exactly the size needed, so that the address sanitizer sees each step beside them.
TEST(RowKernels, GiveTheSameBytesInBothForms) {
    if (!HasVectorKernels()) GTEST_SKIP() << "only the plain form runs here";
    std::mt19937 random(7);
    const auto bytes = [&](size_t count) {
        std::vector<uint8_t> made(count);
        // Extremes now and then, where sums are largest.
        for (auto& byte : made) byte = random() % 4 ? uint8_t(random()) : random() % 2 ? 255 : 0;
        return made;
    };
    // Running through the widths one by one gives the vector form rows shorter than a step, and
    // rows that leave a remainder.
    for (uint32_t width = 1; width < 140; ++width) {
        // Chroma rounds up: a row of 5 pixels has 3 samples of u and of v.
        const uint32_t half = (width + 1) / 2;
        const auto y0 = bytes(width), y1 = bytes(width), u = bytes(half), v = bytes(half);
        const auto rgb0 = bytes(width * 3), rgb1 = bytes(width * 3);
        const auto run = [&](const tRowKernels& kernels) {
            std::array<std::vector<uint8_t>, 8> out;
            for (auto& row : out) row.resize(width * 3);
            for (const auto* how : {&kStudioToBgr, &kFullRangeToBgr}) {
                // Rows 0 and 1 take the studio result, 2 and 3 the full-range one.
                const int first = how == &kStudioToBgr ? 0 : 2;
                kernels.yuvToRgb(*how, {{y0.data(), y1.data()}, u.data(), v.data()},
                                 {out[first].data(), out[first + 1].data()}, width);
            }
            // Rows 4 and 5 are luma. Row 6 holds u in its first half and v in its second.
            out[4].resize(width), out[5].resize(width), out[6].resize(half * 2);
            kernels.rgbToYuv(kRgbToStudio, {rgb0.data(), rgb1.data()},
                             {{out[4].data(), out[5].data()}, out[6].data(), out[6].data() + half},
                             width);
            // YUY2 stores two pixels in 4 bytes, so an odd width is rounded up: 5 pixels take 12
            // bytes.
            out[7].resize(half * 4);
            kernels.packYuy2(y0.data(), u.data(), v.data(), out[7].data(), width);
            return out;
        };
        ASSERT_EQ(run(kPlainRowKernels), run(kVectorRowKernels)) << width;
    }
}

TEST(RowKernels, WeighNeighboursTheSameInBothForms) {
    if (!HasVectorKernels()) GTEST_SKIP() << "only the plain form runs here";
    std::mt19937 random(8);
    for (const uint32_t bytes : {1, 3, 4}) {
        for (uint32_t width = 1; width < 80; ++width) {
            std::vector<uint8_t> row(width * bytes);
            for (auto& byte : row) byte = random() % 4 ? uint8_t(random()) : 255;
            // The same bytes backwards serve as a second row that differs from the first.
            const std::vector<uint8_t> below(row.rbegin(), row.rend());
            std::vector<tBetween> pixels(width);
            for (uint32_t i = 0; i < width; ++i) {
                const auto right = uint16_t(random() % 256);
                // The last pixel has no right neighbour: both offsets point to itself and its
                // right weight is 0.
                pixels[i] = {i * bytes, std::min(i + 1, width - 1) * bytes, uint16_t(256 - right),
                             i + 1 < width ? right : uint16_t{0}};
                // Both weights have to add up to 256. The left one is computed anew because the
                // last pixel's right weight was replaced by 0, which makes its left weight 256.
                pixels[i].leftWeight = uint16_t(256 - pixels[i].rightWeight);
            }
            const auto run = [&](const tRowKernels& kernels) {
                // One element more than the row needs, so that the same sums, shifted by one, can
                // serve as the second row below.
                std::vector<uint16_t> sums(width * bytes + 1);
                kernels.weighColumns(row, pixels, bytes, sums.data());
                // Set after the call, so that both forms weigh the same value here.
                sums.back() = 0;
                std::vector<uint8_t> out(width * bytes);
                kernels.weighRows(sums.data(), sums.data() + 1, width, out);
                // An odd last pixel has no partner and is left out; a width of 1 gives an empty
                // row.
                std::vector<uint8_t> halved(width / 2 * bytes);
                kernels.halve(row.data(), below.data(), bytes, halved);
                return std::tuple(sums, out, halved);
            };
            ASSERT_EQ(run(kPlainRowKernels), run(kVectorRowKernels)) << width << " x " << bytes;
        }
    }
}

TEST(RowKernels, NarrowEverySampleTheSameInBothForms) {
    if (!HasVectorKernels()) GTEST_SKIP() << "only the plain form runs here";
    std::array<uint8_t, 256> samples;
    std::iota(samples.begin(), samples.end(), 0);
    for (const auto& how : {kNarrowLuma, kNarrowChroma}) {
        std::array<uint8_t, 256> plain, vector;
        kPlainRowKernels.narrow(how, samples.data(), plain);
        kVectorRowKernels.narrow(how, samples.data(), vector);
        EXPECT_EQ(plain, vector);
        // Two forms that are wrong in the same way would still be equal, so the top of the range
        // is checked as a number too.
        EXPECT_EQ(plain[255], how.centre ? 240 : 235);
    }
}
