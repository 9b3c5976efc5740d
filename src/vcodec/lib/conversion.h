#pragma once

#include "vcodec/lib/converter.h"

// A picture with a band above it, whose corner holds a copy of a quarter of the size. Heights are
// multiples of 16.

constexpr int32_t vc_band_height(int32_t height) {
    return (height / 4 + 15) / 16 * 16;
}
// The picture's own height, from that with the band.
constexpr int32_t vc_height_below_band(int32_t coded_height) {
    return coded_height * 4 / 5 / 16 * 16;
}

// Makes such pictures from a caller's.
class tVcConversion {
public:
    tVcConversion(int32_t width, int32_t height) : width_(width), height_(height) {}

    // False when there is no memory or no way to convert from it.
    bool SetCallerFormat(const tImageFormat& format);
    const tImageFormat& CallerFormat() const { return caller_; }
    // Of what Compose returns.
    tImageFormat Format() const {
        return {uint32_t(width_), uint32_t(height_ + vc_band_height(height_)), kI420, {}};
    }

    // Valid until the next call. Empty when the picture isn't one of the caller's format.
    std::optional<tPictureView> Compose(const tPictureView& source);

private:
    int32_t width_, height_;
    tImageFormat caller_;
    tVcConverter converter_;
    tVcOwnedPicture own_;
};
