/*
 * Does the arithmetic of colour conversion, narrowing and scaling on rows of bytes, in fixed
 * point. RowKernels hands out a table of these functions, and the constant matrices are passed in
 * by the caller; the functions change nothing but their output. How each formula rounds or cuts
 * off is part of its result, so another set of kernels has to repeat it exactly. In scaling,
 * WeighColumns goes first and leaves sums times 256, which WeighRows blends and brings back to
 * bytes.
 */
#include "image/row_kernels.h"

#include <algorithm>

namespace {

constexpr int32_t kHalf = 512;  // rounds results of 10 fraction bits

// Folds rounding, black level and the chroma centre of 128 into one offset. Term(1192, 16, 2066,
// 0) gets 512 - 19072 - 264448 = -283008. With Y 235 and U 128 the whole sum is 261560, and >> 10
// makes it 255.
constexpr tYuvToRgb::tTerm Term(int16_t luma, int32_t black, int16_t u, int16_t v) {
    return {u, v, kHalf - luma * black - 128 * (u + v)};
}

constexpr tYuvToRgb Swapped(tYuvToRgb how) {
    std::swap(how.channel[0], how.channel[2]);
    return how;
}

constexpr tRgbToYuv Swapped(tRgbToYuv how) {
    for (auto* weights : {&how.y, &how.u, &how.v}) std::swap((*weights)[0], (*weights)[2]);
    return how;
}

uint8_t Clamp(int32_t value) {
    return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

void YuvToRgb(const tYuvToRgb& how, const tYuvRows<const uint8_t>& in,
              const std::array<uint8_t*, 2>& out, uint32_t width) {
    for (uint32_t x = 0; x < width; x += 2) {
        std::array<int32_t, 3> chroma;
        for (int c = 0; c < 3; ++c) {
            const auto& term = how.channel[c];
            chroma[c] = term.u * in.u[x / 2] + term.v * in.v[x / 2] + term.offset;
        }
        const uint32_t end = std::min(x + 2, width);
        // A null second row ends the loop before in.y[1] is read.
        for (int row = 0; row < 2 && out[row]; ++row) {
            for (uint32_t i = x; i < end; ++i) {
                const int32_t luma = how.luma * in.y[row][i];
                for (int c = 0; c < 3; ++c) out[row][i * 3 + c] = Clamp((luma + chroma[c]) >> 10);
            }
        }
    }
}

int32_t Weigh(const std::array<int16_t, 3>& weights, const std::array<int32_t, 3>& bytes) {
    return weights[0] * bytes[0] + weights[1] * bytes[1] + weights[2] * bytes[2];
}

void RgbToYuv(const tRgbToYuv& how, const std::array<const uint8_t*, 2>& in,
              const tYuvRows<uint8_t>& out, uint32_t width) {
    for (uint32_t x = 0; x < width; x += 2) {
        std::array<int32_t, 3> sum{};
        for (int row = 0; row < 2; ++row) {
            for (uint32_t i = x; i < x + 2; ++i) {
                // An odd last pixel is read twice, so that the sums still hold four pixels.
                const uint32_t column = std::min(i, width - 1);
                const uint8_t* pixel = in[row] + size_t{column} * 3;
                const std::array<int32_t, 3> bytes{pixel[0], pixel[1], pixel[2]};
                out.y[row][column] =
                    static_cast<uint8_t>((Weigh(how.y, bytes) + 16 * 1024 + kHalf) >> 10);
                for (int c = 0; c < 3; ++c) sum[c] += bytes[c];
            }
        }
        // Just below one half, so that greys stay grey.
        constexpr int32_t kOffset = 128 * 4096 + 2047;
        // Adding four pixels puts 2 bits on top of the 10 of the weights, hence >> 12. The weights
        // of U, and those of V, add up to 0, so a grey gives 128.
        out.u[x / 2] = static_cast<uint8_t>((Weigh(how.u, sum) + kOffset) >> 12);
        out.v[x / 2] = static_cast<uint8_t>((Weigh(how.v, sum) + kOffset) >> 12);
    }
}

void PackYuy2(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, uint32_t width) {
    for (uint32_t x = 0; x < width; x += 2, out += 4) {
        out[0] = y[x];
        out[1] = u[x / 2];
        out[2] = y[std::min(x + 1, width - 1)];
        out[3] = v[x / 2];
    }
}

constexpr std::array<uint8_t, 256> Table(const tNarrowing& how) {
    std::array<uint8_t, 256> table{};
    for (int i = 0; i < 256; ++i) table[i] = how(static_cast<uint8_t>(i));
    return table;
}

void Narrow(const tNarrowing& how, const uint8_t* in, std::span<uint8_t> out) {
    static constexpr auto kLuma = Table(kNarrowLuma), kChroma = Table(kNarrowChroma);
    // The centre alone picks the table, so kNarrowLuma and kNarrowChroma are the two narrowings
    // served. Luma 255 finds 16 + (55845 + 127) / 255 = 235.
    const auto& table = how.centre == kNarrowLuma.centre ? kLuma : kChroma;
    for (size_t i = 0; i < out.size(); ++i) out[i] = table[in[i]];
}

void Halve(const uint8_t* upper, const uint8_t* lower, uint32_t pixelBytes,
           std::span<uint8_t> out) {
    // The inner loop moves on by one pixel, and the step here skips its right neighbour. `out`
    // must hold whole pixels, or the inner loop writes past its end.
    for (size_t i = 0; i < out.size(); upper += pixelBytes, lower += pixelBytes) {
        for (uint32_t c = 0; c < pixelBytes; ++c, ++i, ++upper, ++lower) {
            const int sum = upper[0] + upper[pixelBytes] + lower[0] + lower[pixelBytes];
            out[i] = static_cast<uint8_t>((sum + 2) >> 2);
        }
    }
}

void WeighColumns(std::span<const uint8_t> row, std::span<const tBetween> pixels,
                  uint32_t pixelBytes, uint16_t* out) {
    // The two weights add up to 256, so a sum is at most 255 * 256 = 65280 and fits in 16 bits.
    const auto weigh = [&](const tBetween& pixel, uint32_t c) {
        *out++ = static_cast<uint16_t>(pixel.leftWeight * row[pixel.left + c] +
                                       pixel.rightWeight * row[pixel.right + c]);
    };
    if (pixelBytes == 1) {  // planes are spared the inner loop
        for (const tBetween& pixel : pixels) weigh(pixel, 0);
        return;
    }
    for (const tBetween& pixel : pixels)
        for (uint32_t c = 0; c < pixelBytes; ++c) weigh(pixel, c);
}

void WeighRows(const uint16_t* upper, const uint16_t* lower, uint32_t lowerWeight,
               std::span<uint8_t> out) {
    for (size_t i = 0; i < out.size(); ++i) {
        // Both weightings together scale by 65536, hence >> 16. Sums of 25600 and 51200 with a
        // lowerWeight of 64 give 8192000 >> 16 = 125. Above 256 the subtraction would wrap.
        out[i] =
            static_cast<uint8_t>(((256 - lowerWeight) * upper[i] + lowerWeight * lower[i]) >> 16);
    }
}

}  // namespace

constexpr tYuvToRgb kStudioToBgr{
    1192, {Term(1192, 16, 2066, 0), Term(1192, 16, -401, -832), Term(1192, 16, 0, 1634)}};
constexpr tYuvToRgb kStudioToRgb = Swapped(kStudioToBgr);
constexpr tYuvToRgb kFullRangeToBgr{
    1024, {Term(1024, 0, 1815, 0), Term(1024, 0, -352, -731), Term(1024, 0, 0, 1436)}};

constexpr tRgbToYuv kBgrToStudio{{100, 516, 263}, {450, -298, -152}, {-73, -377, 450}};
constexpr tRgbToYuv kRgbToStudio = Swapped(kBgrToStudio);

constexpr tRowKernels kPlainRowKernels{YuvToRgb, RgbToYuv,     PackYuy2, Narrow,
                                       Halve,    WeighColumns, WeighRows};

#if defined(__x86_64__)
bool HasVectorKernels() {
    // The processor is asked once; later calls read the stored answer.
    static const bool has = __builtin_cpu_supports("avx2");
    return has;
}
#else
// Other processors get the plain functions under this name too, so code that refers to it still
// links.
constexpr tRowKernels kVectorRowKernels = kPlainRowKernels;

bool HasVectorKernels() {
    return false;
}
#endif

const tRowKernels& RowKernels() {
    return HasVectorKernels() ? kVectorRowKernels : kPlainRowKernels;
}
