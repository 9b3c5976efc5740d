/*
 * Converts a caller's picture to I420 and places it below a band with a reduced copy of it.
 * SetCallerFormat has to succeed before Compose, as it sets up the converter and allocates the
 * output picture; Compose then overwrites that same picture on each call.
 */
#include "vcodec/lib/conversion.h"

#include <cstring>

namespace {

// The mean of each block of 4x4 samples.
void Quarter(const uint8_t* in, int32_t pitch, int32_t width, int32_t height, uint8_t* out,
             int32_t out_pitch) {
    for (int32_t y = 0; y < height / 4; ++y, out += out_pitch) {
        for (int32_t x = 0; x < width / 4; ++x) {
            const uint8_t* block = in + ptrdiff_t(4 * y) * pitch + 4 * x;
            int sum = 0;
            for (int row = 0; row < 4; ++row, block += pitch) {
                sum += block[0] + block[1] + block[2] + block[3];
            }
            out[x] = uint8_t(sum >> 4);
        }
    }
}

}  // namespace

bool tVcConversion::SetCallerFormat(const tImageFormat& format) {
    const auto layout = vc_picture_layout(format);
    // Allocated just once, since the output's size depends only on width_ and height_, which stay
    // as constructed.
    if (!own_) own_ = vc_picture_alloc(*vc_picture_layout(Format()));
    if (!layout || !own_ ||
        !converter_.Init({uint32_t(width_), uint32_t(height_), kI420, {}}, *layout)) {
        return false;
    }
    caller_ = *layout;
    return true;
}

std::optional<tPictureView> tVcConversion::Compose(const tPictureView& source) {
    const auto picture = converter_.Run(source);
    if (!picture) return {};
    for (int plane = 0; plane < 3; ++plane) {
        const int shift = plane == 0 ? 0 : 1;
        const int32_t width = width_ >> shift, height = height_ >> shift;
        const auto band = size_t(width) * size_t(vc_band_height(height_) >> shift);
        uint8_t* out = own_.plane[plane];
        // Blackens the band before the copy goes in, as the band can be taller: at height 288 it
        // has 80 luma rows and the copy fills 72 of them.
        std::memset(out, plane == 0 ? 0 : 128, band);
        Quarter(picture->plane[plane], picture->stride[plane], width, height, out, width);
        for (int32_t y = 0; y < height; ++y) {
            // The output's rows have no gaps, so its pitch is the plane's width.
            std::memcpy(out + band + ptrdiff_t(y) * width,
                        picture->plane[plane] + ptrdiff_t(y) * picture->stride[plane],
                        size_t(width));
        }
    }
    return own_.View();
}
