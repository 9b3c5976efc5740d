#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "image/image_format.h"
#include "platform/camera/frame_pacer.h"
#include "platform/camera/pattern_file.h"

// What the pattern camera wrote into a picture, found again after the picture was coded, scaled or
// cropped on its way. The size is that of the camera.
inline std::optional<uint32_t> ReadFrameNumber(const tPictureView& picture, uint32_t cameraWidth,
                                               uint32_t cameraHeight) {
    const uint32_t pixelBytes = picture.format == kRgb24 ? 3 : picture.format == kRgb32 ? 4 : 1;
    if (pixelBytes == 1 && picture.format != kI420) return std::nullopt;

    // The mean of a block's inner half; of RGB its green.
    const auto brightness = [&](double centreX, double centreY, double scale) {
        const int reach = std::max(1, static_cast<int>(scale * PatternFile::kBlock / 4));
        const int left = static_cast<int>(centreX) - reach, top = static_cast<int>(centreY) - reach;
        int sum = 0;
        for (int y = top; y < top + 2 * reach; ++y) {
            for (int x = left; x < left + 2 * reach; ++x) {
                const size_t at = size_t(y) * picture.stride[0] + size_t(x) * pixelBytes;
                sum += picture.plane[0][at + (pixelBytes > 1)];
            }
        }
        return sum / (4 * reach * reach);
    };
    const auto read = [&](double scale) -> std::optional<uint32_t> {
        const double block = scale * PatternFile::kBlock;
        const double left = picture.width / 2.0 - block * PatternFile::kColumns / 2;
        const double top = picture.height / 2.0 - block * PatternFile::kRows / 2;
        if (left < 0 || top < 0) return std::nullopt;
        uint32_t bits = 0;
        for (uint32_t row = 0; row < PatternFile::kRows; ++row) {
            for (uint32_t column = 0; column < PatternFile::kColumns; ++column) {
                const int level =
                    brightness(left + block * (column + 0.5), top + block * (row + 0.5), scale);
                if (level > 90 && level < 160) return std::nullopt;
                bits = bits << 1 | (level > 125);
            }
        }
        const uint32_t number = bits >> 16;
        return (bits & 0xFFFF) == (~number & 0xFFFF) ? std::optional(number) : std::nullopt;
    };

    // Cropped, or scaled until it covered the new size.
    if (const auto number = read(1)) return number;
    return read(
        std::max(double(picture.width) / cameraWidth, double(picture.height) / cameraHeight));
}

// How long ago the picture was drawn, on the same machine. `rate` as it stands in the pattern file,
// `now` from Clock.
inline uint32_t FrameAgeMs(uint32_t number, double rate, uint32_t now) {
    FramePacer pacer({10'000'000, static_cast<uint32_t>(10'000'000 / rate)}, 0);
    const uint64_t current = pacer.CountEnded(now);
    return now - pacer.BeginOf(current - ((current - number) & 0xFFFF));
}
