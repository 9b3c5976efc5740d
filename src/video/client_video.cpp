/*
 * Translates pictures and encoder settings between the client's records and the engine's types.
 * Pictures are only viewed: the planes still point into the client's memory, which must outlast
 * the view. Encoder settings go both ways, with optional fields on the engine's side and special
 * values or a pair of flags and mask on the client's.
 */
#include "video/client_video.h"

#include <algorithm>

namespace {

using Speed = tVideoCodecParams::Speed;

constexpr float kMaxFrameRate = 1000;
constexpr uint32_t kSpeedFlags = ZEL_VIDEO_FASTER | ZEL_VIDEO_FASTEST;

// Replaces the bits under `mask` and marks them as meaningful; `flags` must lie within `mask`.
void SetFlags(tZelVideoEncoder& settings, uint32_t mask, uint32_t flags) {
    settings.flags = (settings.flags & ~mask) | flags;
    settings.flag_mask |= mask;
}

Speed SpeedOf(uint32_t flags) {
    // ZEL_VIDEO_FASTER wins when both bits are set.
    if (flags & ZEL_VIDEO_FASTER) return Speed::ProfileA;
    return flags & ZEL_VIDEO_FASTEST ? Speed::ProfileB : Speed::Normal;
}

uint32_t FlagOf(Speed speed) {
    if (speed == Speed::Normal) return 0;
    return speed == Speed::ProfileA ? ZEL_VIDEO_FASTER : ZEL_VIDEO_FASTEST;
}

uint32_t BytesPerPixel(uint32_t pixels) {
    if (pixels == ZEL_PIXELS_I420) return 1;
    return pixels == ZEL_PIXELS_RGB24 ? 3 : 4;
}

}  // namespace

std::optional<uint32_t> ToClientPixels(uint32_t format) {
    switch (format) {
        case kI420:
            return ZEL_PIXELS_I420;
        case kRgb24:
            return ZEL_PIXELS_RGB24;
        case kRgb32:
            return ZEL_PIXELS_RGB32;
        default:
            return std::nullopt;
    }
}

std::optional<uint32_t> FromClientPixels(uint32_t pixels) {
    switch (pixels) {
        case ZEL_PIXELS_I420:
            return kI420;
        case ZEL_PIXELS_RGB24:
            return kRgb24;
        case ZEL_PIXELS_RGB32:
            return kRgb32;
        default:
            return std::nullopt;
    }
}

tPictureView ViewClientPicture(const tZelPicture& picture) {
    const std::optional<uint32_t> format = FromClientPixels(picture.pixels);
    tPictureView view;
    if (!format || !picture.planes[0] || picture.width == 0 || picture.height == 0) return view;

    view.width = picture.width;
    view.height = picture.height;
    view.format = *format;
    view.plane[0] = picture.planes[0];
    // A missing stride means rows without gaps: 100 pixels wide gives 300 bytes for RGB24 and 400
    // for RGB32.
    view.stride[0] =
        picture.strides[0] ? picture.strides[0] : picture.width * BytesPerPixel(picture.pixels);
    if (view.format != kI420) return view;

    // Plane 1 follows all rows of plane 0, plane 2 follows half as many rows, rounded up. A 5x5
    // picture without strides has chroma strides of 3, so plane 1 begins at 25 and plane 2 at 25 +
    // 3 * 3 = 34.
    size_t rows = picture.height;
    for (int i = 1; i < 3; ++i) {
        view.stride[i] = picture.strides[i] ? picture.strides[i] : (view.stride[0] + 1) / 2;
        view.plane[i] =
            picture.planes[i] ? picture.planes[i] : view.plane[i - 1] + view.stride[i - 1] * rows;
        rows = (size_t{picture.height} + 1) / 2;
    }
    return view;
}

tVideoCodecParams VideoParamsToMasked(const tZelVideoEncoder& settings) {
    tVideoCodecParams params;
    if (settings.bit_rate != 0) params.bitRate = settings.bit_rate;
    if (settings.frame_rate > 0) {
        // The limit keeps the product below within range. A rate of 12.5 becomes 12500/1000.
        const float rate = std::min(settings.frame_rate, kMaxFrameRate);
        params.frameRate = {static_cast<uint32_t>(rate * 1000), 1000};
    }
    // Set whatever its value, as is motionDetection below; the other fields stay empty when
    // nothing is asked.
    params.keyIntervalMs = settings.key_interval;
    if (settings.width != 0 && settings.height != 0) {
        params.codedSize = {settings.width, settings.height};
    }
    if (settings.value != -1) params.extraRatePercent = settings.value;

    // One of the two bits in the mask is enough to ask for a speed. Bits outside the mask are
    // ignored, so a mask without flags asks for Normal.
    if (settings.flag_mask & kSpeedFlags)
        params.speed = SpeedOf(settings.flags & settings.flag_mask);
    if (settings.flag_mask & ZEL_VIDEO_SLICE_GROUPS) {
        // Dividing by 2 moves the bits down one place; VideoParamsFromMasked multiplies by 2 to
        // put them back.
        params.sliceGroups = (settings.flags & ZEL_VIDEO_SLICE_GROUPS) / 2;
    }
    params.motionDetection = (settings.flags & ZEL_VIDEO_STILL_SCENES) != 0;
    return params;
}

// Fields that `params` leaves empty keep their values in `settings`.
bool VideoParamsFromMasked(const tVideoCodecParams& params, tZelVideoEncoder& settings) {
    if (params.bitRate) settings.bit_rate = *params.bitRate;
    if (params.frameRate) {
        const auto [numerator, denominator] = *params.frameRate;
        // A denominator of 0 gives a rate of 0, which VideoParamsToMasked takes as no request.
        settings.frame_rate =
            denominator ? static_cast<float>(numerator) / static_cast<float>(denominator) : 0;
    }
    if (params.keyIntervalMs) settings.key_interval = *params.keyIntervalMs;
    if (params.codedSize) {
        settings.width = params.codedSize->width;
        settings.height = params.codedSize->height;
    }
    if (params.extraRatePercent) settings.value = static_cast<int32_t>(*params.extraRatePercent);

    // Both speed bits are cleared first, so going back to Normal leaves neither behind.
    if (params.speed) SetFlags(settings, kSpeedFlags, FlagOf(*params.speed));
    if (params.sliceGroups) SetFlags(settings, ZEL_VIDEO_SLICE_GROUPS, *params.sliceGroups * 2);
    if (params.motionDetection) {
        SetFlags(settings, ZEL_VIDEO_STILL_SCENES,
                 *params.motionDetection ? ZEL_VIDEO_STILL_SCENES : 0);
    }
    // Tests whether fields are present, not their values: motion detection switched off counts as
    // well.
    return params.bitRate || params.frameRate || params.keyIntervalMs || params.codedSize ||
           params.extraRatePercent || params.speed || params.sliceGroups || params.motionDetection;
}
