#pragma once

#include <array>
#include <cstdint>
#include <span>

// The inner loops of the hot conversions, one or two rows at a time. They exist in a plain form and
// in one for processors with wide vectors; both give the same bytes.

// Byte c of a pixel is clamp((luma * Y + u * U + v * V + offset) >> 10), the terms in the order of
// the bytes.
struct tYuvToRgb {
    struct tTerm {
        int16_t u, v;
        int32_t offset;
    };
    int16_t luma;  // 1024 to 1279
    std::array<tTerm, 3> channel;
};

extern const tYuvToRgb kStudioToBgr;
extern const tYuvToRgb kStudioToRgb;
extern const tYuvToRgb kFullRangeToBgr;  // for samples from JPEG pictures

// Weights of a pixel's three bytes, times 1024. The results have studio range.
struct tRgbToYuv {
    std::array<int16_t, 3> y, u, v;
};

extern const tRgbToYuv kBgrToStudio;
extern const tRgbToYuv kRgbToStudio;

// Full-range samples of JPEG pictures into studio range:
// base + (scale * (sample - centre)) / 255, rounded.
struct tNarrowing {
    uint8_t centre, base;
    int16_t scale;

    constexpr uint8_t operator()(uint8_t sample) const {
        const int distance = sample - centre;
        return static_cast<uint8_t>(base + (scale * distance + (distance < 0 ? -127 : 127)) / 255);
    }
};

inline constexpr tNarrowing kNarrowLuma{0, 16, 219};
inline constexpr tNarrowing kNarrowChroma{128, 128, 224};

// Rows of luma that share a row of chroma. The second one may be null.
template <typename Byte>
struct tYuvRows {
    std::array<Byte*, 2> y;
    Byte* u;
    Byte* v;
};

// A pixel between two neighbours of a row.
struct tBetween {
    uint32_t left, right;              // where the neighbours' bytes begin
    uint16_t leftWeight, rightWeight;  // together 256
};

struct tRowKernels {
    void (*yuvToRgb)(const tYuvToRgb& how, const tYuvRows<const uint8_t>& in,
                     const std::array<uint8_t*, 2>& out, uint32_t width);
    // Two rows are needed: for the last one of an odd picture, name it twice.
    void (*rgbToYuv)(const tRgbToYuv& how, const std::array<const uint8_t*, 2>& in,
                     const tYuvRows<uint8_t>& out, uint32_t width);
    // Bytes Y0 U Y1 V. An odd last pixel is repeated to fill its pair.
    void (*packYuy2)(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out,
                     uint32_t width);
    void (*narrow)(const tNarrowing& how, const uint8_t* in, std::span<uint8_t> out);

    // Means of 2x2 pixels of 1, 3 or 4 bytes, as many as fill `out`.
    void (*halve)(const uint8_t* upper, const uint8_t* lower, uint32_t pixelBytes,
                  std::span<uint8_t> out);
    // For each pixel and each of its 1 to 4 bytes the weighed sum of its neighbours. `out` has room
    // for one more sum than that.
    void (*weighColumns)(std::span<const uint8_t> row, std::span<const tBetween> pixels,
                         uint32_t pixelBytes, uint16_t* out);
    // Bytes between such sums of two rows, `lowerWeight` / 256 of the way down.
    void (*weighRows)(const uint16_t* upper, const uint16_t* lower, uint32_t lowerWeight,
                      std::span<uint8_t> out);
};

extern const tRowKernels kPlainRowKernels;
extern const tRowKernels kVectorRowKernels;  // only where HasVectorKernels()
bool HasVectorKernels();

// The fastest that this processor runs.
const tRowKernels& RowKernels();
