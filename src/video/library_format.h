/*
 * Carries size, pixel code and row strides over between the two format records. The codes count as
 * the same numbers on both sides, but for the two RGB ones, which trade places.
 */
#pragma once

#include <algorithm>
#include <iterator>

#include "image/image_format.h"
#include "vcodec/lib/types.h"

// The engine's picture formats as the codec library names them, and back. Those that one side
// lacks become I420.

constexpr uint32_t SwapRgb24(uint32_t format) {
    // Applied twice it gives the first code back, so both directions use it.
    if (format == kRgb24X) return kRgb24;
    return format == kRgb24 ? uint32_t{kRgb24X} : format;
}

inline tVcImageFormat ToLibraryFormat(const tImageFormat& format) {
    // Codes above kGrey8 aren't passed on but become I420, though size and strides stay as given.
    const uint32_t code = format.format <= kGrey8 ? SwapRgb24(format.format) : kI420;
    tVcImageFormat result{.format = static_cast<tVcPixelFormat>(code),
                          .width = static_cast<int32_t>(format.width),
                          .height = static_cast<int32_t>(format.height)};
    std::ranges::copy(format.stride, std::begin(result.linesize));
    return result;
}

inline tImageFormat FromLibraryFormat(const tVcImageFormat& format) {
    const auto code = static_cast<uint32_t>(format.format);
    tImageFormat result{.width = static_cast<uint32_t>(format.width),
                        .height = static_cast<uint32_t>(format.height),
                        .format = code <= kGrey8 ? SwapRgb24(code) : kI420};
    std::ranges::copy(format.linesize, result.stride.begin());
    return result;
}
