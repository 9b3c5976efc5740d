#include "video/capture/capture_format.h"

#include <algorithm>
#include <cmath>

#include "image/colour_converters.h"

namespace {

constexpr double kDurationsPerSecond = 10'000'000;
constexpr uint8_t kUnusable = 255;

struct tPreferences {
    uint32_t wanted;
    uint8_t i420, rgb24X, rgb24, rgb32, rgb565, rgb555, grey, yuy2, yv12, mjpg;
};

constexpr tPreferences kPreferences[] = {
    {kI420, 1, 6, 5, 7, 3, 4, 20, 2, 255, 10},      {kRgb24X, 6, 1, 2, 3, 4, 5, 20, 255, 255, 255},
    {kRgb24, 6, 2, 1, 3, 4, 5, 20, 6, 6, 10},       {kRgb32, 6, 3, 2, 1, 4, 5, 20, 255, 255, 255},
    {kRgb565, 6, 4, 3, 5, 1, 2, 20, 255, 255, 255}, {kRgb555, 6, 4, 3, 5, 2, 1, 20, 255, 255, 255},
    {kGrey8, 2, 4, 3, 5, 6, 7, 1, 255, 255, 255},
};

uint8_t PreferenceOf(uint32_t format, const tPreferences& row) {
    switch (format) {
        case kI420:
            return row.i420;
        case kRgb24X:
            return row.rgb24X;
        case kRgb24:
            return row.rgb24;
        case kRgb32:
            return row.rgb32;
        case kRgb565:
            return row.rgb565;
        case kRgb555:
            return row.rgb555;
        case kGrey8:
            return row.grey;
        case kYuy2:
            return row.yuy2;
        case kYv12:
            return row.yv12;
        case kMjpg:
            return row.mjpg;
        default:
            return kUnusable;
    }
}

// In whole pictures a second: nobody sees the difference between 30 and 29.97.
uint32_t RoundRate(FrameRate rate) {
    if (rate.denominator == 0) return 0;
    return static_cast<uint32_t>(double(rate.numerator) / rate.denominator + 0.5);
}

// Sizes are rounded.
bool HasShape(const CameraMode& mode, const tImageFormat& shape) {
    const double wide = double(mode.width) * shape.height, high = double(mode.height) * shape.width;
    return std::abs(wide - high) < 0.02 * high;
}

uint32_t RateThatServes(const CameraMode& mode, FrameRate wanted) {
    const uint32_t fastest = *std::ranges::min_element(mode.intervals);
    return std::min(RoundRate(FrameDurationToRate(fastest)), RoundRate(wanted));
}

}  // namespace

FrameRate FrameDurationToRate(uint32_t duration) {
    if (duration == 0) return {0, 0};
    return {static_cast<uint32_t>(kDurationsPerSecond / duration * 1000 + 0.5), 1000};
}

uint8_t GetFormatPreference(uint32_t format, uint32_t wanted) {
    if (format == wanted) return 1;
    const auto* row = std::ranges::find(kPreferences, wanted, &tPreferences::wanted);
    return row == std::end(kPreferences) ? kUnusable : PreferenceOf(format, *row);
}

uint64_t GetSizeDistance(uint32_t width, uint32_t height, const tImageFormat& wanted) {
    const auto squares = [](int64_t x, int64_t y) {
        constexpr int64_t kFarthest = 1 << 30;
        x = std::clamp(x, -kFarthest, kFarthest);
        y = std::clamp(y, -kFarthest, kFarthest);
        return static_cast<uint64_t>(x * x + y * y);
    };
    const uint64_t distance =
        squares(int64_t{width} - wanted.width, int64_t{height} - wanted.height);
    const bool isSmaller = width < wanted.width || height < wanted.height;
    return distance + (isSmaller ? squares(wanted.width, wanted.height) : 0);
}

bool IsCompatibleMode(const CameraMode& mode, const tImageFormat& wanted) {
    return mode.format == wanted.format || FindColorConverter(mode.format, wanted.format);
}

bool IsBetterMode(const CameraMode& mode, const CameraMode& than, const tCaptureSettings& wanted) {
    const tImageFormat& format = wanted.format;
    if (mode.width == than.width && mode.height == than.height) {
        const uint32_t rate = RateThatServes(mode, wanted.rate);
        const uint32_t otherRate = RateThatServes(than, wanted.rate);
        if (rate != otherRate) return rate > otherRate;
        return GetFormatPreference(mode.format, format.format) <
               GetFormatPreference(than.format, format.format);
    }
    if (wanted.sameShape && HasShape(mode, format) != HasShape(than, format))
        return HasShape(mode, format);
    const uint64_t distance = GetSizeDistance(mode.width, mode.height, format);
    const uint64_t otherDistance = GetSizeDistance(than.width, than.height, format);
    if (distance != otherDistance) return distance < otherDistance;
    return uint64_t{mode.width} * mode.height > uint64_t{than.width} * than.height;
}

std::optional<size_t> SelectCompatibleMode(std::span<const CameraMode> modes,
                                           const tCaptureSettings& wanted,
                                           const std::vector<bool>& refused) {
    std::optional<size_t> best;
    for (size_t i = 0; i < modes.size(); ++i) {
        if (i < refused.size() && refused[i]) continue;
        if (!IsCompatibleMode(modes[i], wanted.format)) continue;
        if (!best || IsBetterMode(modes[i], modes[*best], wanted)) best = i;
    }
    return best;
}

uint32_t SelectFrameDuration(const CameraMode& mode, FrameRate wanted) {
    const uint32_t rate = RoundRate(wanted);
    uint32_t fastest = mode.intervals.front();
    uint32_t best = 0;
    for (const uint32_t interval : mode.intervals) {
        fastest = std::min(fastest, interval);
        if (RoundRate(FrameDurationToRate(interval)) >= rate) best = std::max(best, interval);
    }
    return best ? best : fastest;
}
