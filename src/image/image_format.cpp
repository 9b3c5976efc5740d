/*
 * Computes how pictures lie in memory: rows, bytes per row, strides, buffer sizes and offsets.
 * Layouts rest on a format's bits per pixel and on how often its chroma planes are halved each
 * way, so a new planar format has to be known to IsPlanar and to both kinds of table. The
 * functions keep no state. IsWholePicture checks pictures against the same row lengths that the
 * converters work with.
 */
#include "image/image_format.h"

#include <limits>

namespace {

constexpr uint32_t kPlanes = 3;

bool IsPlanar(uint32_t format) {
    return format <= kYuv411P || format == kYv12;
}

// How often a plane is halved, of planar formats.
uint32_t CountWidthHalvings(uint32_t format, uint32_t plane) {
    if (plane == 0 || format == kYuv444P) return 0;
    return format == kYuv410P || format == kYuv411P ? 2 : 1;
}

uint32_t CountHeightHalvings(uint32_t format, uint32_t plane) {
    if (plane == 0) return 0;
    if (format == kYuv410P) return 2;
    return format == kI420 || format == kYv12 ? 1 : 0;
}

// Rounded up.
uint32_t Halve(uint32_t size, uint32_t times) {
    // Adds 2^times - 1 before the shift: 5 halved once is (5 + 1) >> 1 = 3, halved twice (5 + 3)
    // >> 2 = 2. The sum has 64 bits so that sizes near the top don't wrap.
    return static_cast<uint32_t>((uint64_t{size} + (1u << times) - 1) >> times);
}

}  // namespace

tImageFormatKind GetImageFormatKind(uint32_t format) {
    // Has to come first: it takes 0 to 4 away from the RGB test below, which has no lower bound.
    if (format <= 4 || (format >= 11 && format <= 15)) return tImageFormatKind::Yuv;
    if (format <= kRgb555) return tImageFormatKind::Rgb;
    return format == kGrey8 ? tImageFormatKind::Grey : tImageFormatKind::Other;
}

uint32_t GetImageBitsPerPixel(uint32_t format) {
    switch (format) {
        case kGrey8:
            return 8;
        case kI420:
        case kYv12:
            return 12;
        case kYuv422P:
        case kRgb565:
        case kRgb555:
        case kYuy2:
            return 16;
        case kYuv444P:
        case kRgb24X:
        case kRgb24:
            return 24;
        case kRgb32:
            return 32;
        default:
            return 0;
    }
}

// Counted per pixel of the picture's width, not per sample: a chroma plane of kI420 gives 8 >> 1 =
// 4. That it also has fewer rows is left to GetPlaneRows.
uint32_t GetPlaneBitsPerPixel(uint32_t format, uint32_t plane) {
    if (!IsPlanar(format) || plane >= kPlanes || GetImageBitsPerPixel(format) == 0) return 0;
    return 8u >> CountWidthHalvings(format, plane);
}

uint32_t GetPlaneRows(uint32_t format, uint32_t plane, uint32_t height) {
    if (plane == 0) return height;
    if (!IsPlanar(format) || plane >= kPlanes) return 0;
    return Halve(height, CountHeightHalvings(format, plane));
}

uint32_t GetPlaneRowBytes(uint32_t format, uint32_t plane, uint32_t width) {
    if (IsPlanar(format)) {
        if (plane >= kPlanes) return 0;
        return Halve(width, CountWidthHalvings(format, plane));
    }
    if (plane > 0) return 0;
    // Pixels that share chroma come in whole groups, so five pixels of kYuy2 take three pairs, 12
    // bytes.
    if (format == kYuy2 || format == kUyvy) return Halve(width, 1) * 4;
    if (format == kUyyvyy) return Halve(width, 2) * 6;
    return GetImageBitsPerPixel(format) / 8 * width;
}

uint32_t GetImageStride(uint32_t format, uint32_t width, uint32_t plane, uint32_t alignment) {
    const uint64_t bits = IsPlanar(format) ? GetPlaneBitsPerPixel(format, plane)
                          : plane == 0     ? GetImageBitsPerPixel(format)
                                           : 0;
    // Rounds up to whole bytes and to the alignment in one step. Five pixels of kRgb24 are 120
    // bits: (120 + 31) / 8 = 18, and clearing the two low bits leaves 16. The mask below needs an
    // alignment that is a power of two.
    const uint64_t bytes = (bits * width + 8 * uint64_t{alignment} - 1) / 8;
    return static_cast<uint32_t>(bytes & ~(uint64_t{alignment} - 1));
}

uint32_t GetImageBufferSize(uint32_t format, uint32_t width, uint32_t height, uint32_t alignment) {
    // Refuses what the 32 bits of strides and sizes don't hold.
    if (uint64_t{width} * 4 + alignment > std::numeric_limits<uint32_t>::max()) return 0;
    // A 5x5 picture in kI420 with alignment 4 takes 8 * 5 bytes of luma and 4 * 3 for each chroma
    // plane, 64 in all. Planes that the format lacks add 0.
    uint64_t size = 0;
    for (uint32_t plane = 0; plane < kPlanes; ++plane) {
        size += uint64_t{GetImageStride(format, width, plane, alignment)} *
                GetPlaneRows(format, plane, height);
    }
    return size <= std::numeric_limits<uint32_t>::max() ? static_cast<uint32_t>(size) : 0;
}

size_t GetImagePlaneOffset(const tImageFormat& image, uint32_t plane, uint32_t x, uint32_t y) {
    if (GetPlaneRowBytes(image.format, plane, 1) == 0) return 0;
    if (IsPlanar(image.format)) {
        // Positions round down where sizes round up: pixel (5, 3) of kI420 has its chroma in row
        // 1, column 2.
        return size_t{y >> CountHeightHalvings(image.format, plane)} * image.stride[plane] +
               (x >> CountWidthHalvings(image.format, plane));
    }
    const size_t row = size_t{y} * image.stride[plane];
    if (image.format == kYuy2 || image.format == kUyvy) return row + size_t{x / 2} * 4;
    return row + size_t{x} * (GetImageBitsPerPixel(image.format) / 8);
}

tImageFormat MakeImageFormat(uint32_t format, uint32_t width, uint32_t height, uint32_t alignment) {
    tImageFormat made{width, height, format, {}};
    for (uint32_t plane = 0; plane < kPlanes; ++plane)
        made.stride[plane] = GetImageStride(format, width, plane, alignment);
    return made;
}

bool IsWholePicture(const tPictureView& picture) {
    if (picture.width == 0 || picture.height == 0 || !picture.plane[0]) return false;
    // Compressed data has no rows to measure, so its length must be known instead.
    if (picture.format == kMjpg) return picture.bytes > 0;
    // Stops formats without a known layout. The loop below would skip all their planes and let
    // them pass.
    if (GetPlaneRowBytes(picture.format, 0, picture.width) == 0) return false;
    for (uint32_t plane = 0; plane < kPlanes; ++plane) {
        const uint32_t bytes = GetPlaneRowBytes(picture.format, plane, picture.width);
        if (bytes > 0 && (!picture.plane[plane] || picture.stride[plane] < bytes)) return false;
    }
    return true;
}

bool IsSameFrameRate(uint32_t numerator1, uint32_t denominator1, uint32_t numerator2,
                     uint32_t denominator2) {
    // 30000/1001 is 29.97 and rounds to 30, the same as 30/1. A denominator of 0 counts as 1,
    // which avoids the division.
    const auto rounded = [](uint32_t numerator, uint32_t denominator) {
        if (denominator <= 1) return numerator;
        return static_cast<uint32_t>(double(numerator) / denominator + 0.5);
    };
    return rounded(numerator1, denominator1) == rounded(numerator2, denominator2);
}
