#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The pixel formats that pictures come in. The numbers are part of the public records and of the
// codec library's tables. kYuv410P, kYuv411P and kUyyvyy exist only there: no other picture has
// them.
enum ImageFormatId : uint32_t {
    kI420 = 0,     // Y, U, V planes; chroma half as wide and high
    kYuv422P = 1,  // Y, U, V planes; chroma half as wide
    kYuv444P = 2,
    kYuv410P = 3,  // chroma a quarter as wide and high
    kYuv411P = 4,  // chroma a quarter as wide
    kRgb24X = 5,
    kRgb24 = 6,   // bytes B, G, R
    kRgb32 = 7,   // bytes B, G, R and a fourth
    kRgb565 = 8,  // little-endian words, red on top
    kRgb555 = 9,
    kGrey8 = 10,
    kUyyvyy = 11,  // bytes U Y0 Y1 V Y2 Y3
    kYuy2 = 12,    // bytes Y0 U Y1 V
    kUyvy = 13,    // bytes U Y0 V Y1
    kYv12 = 14,    // as I420, V before U
    kMjpg = 16,    // compressed
    kNoImageFormat = 17,
    kInvalidImageFormat = 65535,
};

enum class tImageFormatKind : uint32_t { Yuv, Rgb, Grey, Other };

// What a picture looks like, without the picture.
struct tImageFormat {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = kNoImageFormat;
    std::array<uint32_t, 3> stride{};  // bytes per row; 0 for a plane that the format lacks

    bool operator==(const tImageFormat&) const = default;
};

// A picture that somebody else owns. All of video hands pictures around in this form. Rows go from
// the top down.
struct tPictureView : tImageFormat {
    std::array<const uint8_t*, 3> plane{};  // null for a plane that the format lacks
    uint32_t bytes = 0;                     // as they came; 0: not told, only of uncompressed ones
};

// How pictures lie in memory. Chroma planes of odd pictures have one sample more than half. What a
// format lacks, or an unknown format, gives 0.
inline constexpr uint32_t kImageAlignment = 4;  // of rows, in bytes

tImageFormatKind GetImageFormatKind(uint32_t format);
uint32_t GetImageBitsPerPixel(uint32_t format);
uint32_t GetPlaneBitsPerPixel(uint32_t format, uint32_t plane);  // of planar formats
uint32_t GetPlaneRows(uint32_t format, uint32_t plane, uint32_t height);
uint32_t GetPlaneRowBytes(uint32_t format, uint32_t plane, uint32_t width);  // without the gap
uint32_t GetImageStride(uint32_t format, uint32_t width, uint32_t plane,
                        uint32_t alignment = kImageAlignment);
uint32_t GetImageBufferSize(uint32_t format, uint32_t width, uint32_t height,
                            uint32_t alignment = kImageAlignment);
// Where a pixel lies in its plane; the first of its pair in formats that share chroma.
size_t GetImagePlaneOffset(const tImageFormat& image, uint32_t plane, uint32_t x, uint32_t y);

// With the strides filled in.
tImageFormat MakeImageFormat(uint32_t format, uint32_t width, uint32_t height,
                             uint32_t alignment = kImageAlignment);

// Whether all planes are there, with rows long enough. Ask before reading a client's picture.
bool IsWholePicture(const tPictureView& picture);

// Rates are the same when they round to the same number of pictures per second.
bool IsSameFrameRate(uint32_t numerator1, uint32_t denominator1, uint32_t numerator2,
                     uint32_t denominator2);
