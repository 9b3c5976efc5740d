/*
 * Cuts the picture below the band, or its small copy, out of a decoded picture and converts it to
 * format_. Convert sets below_ first, since an open size follows it.
 */
#include "vcodec/decoder/band_output.h"

#include "vcodec/lib/conversion.h"

void tBandOutput::FollowPicture() {
    if (has_size_) return;
    format_.width = below_.width;
    format_.height = below_.height;
}

tVcResult tBandOutput::SetFormat(const tImageFormat& format) {
    const bool is_open = format.width == 0 && format.height == 0;
    // Tries the pixel format on a 16 x 16 picture, as the real size may still be open.
    if (!vc_picture_layout({16, 16, format.format, {}})) return tVcResult::InvalidArgument;
    if (!is_open && (format.width == 0 || format.height == 0)) return tVcResult::InvalidArgument;
    has_size_ = !is_open;
    format_ = {format.width, format.height, format.format, {}};
    FollowPicture();
    return full_.Init(format_, below_) ? tVcResult::Ok : tVcResult::OutOfMemory;
}

std::optional<tPictureView> tBandOutput::Convert(const tPictureView& decoded, bool small_copy) {
    below_.width = decoded.width;
    below_.height = uint32_t(vc_height_below_band(int32_t(decoded.height)));
    FollowPicture();
    // With 640 x 360 below the band, the small copy is the 160 x 90 in the top left corner.
    const tPictureView source =
        small_copy
            ? CropPicture(decoded, 0, 0, below_.width / 4, below_.height / 4)
            : CropPicture(decoded, 0, decoded.height - below_.height, below_.width, below_.height);
    tVcConverter& converter = small_copy ? small_ : full_;
    if (!converter.Init({format_.width, format_.height, format_.format, {}}, source)) return {};
    const auto result = converter.Run(source);
    if (result) format_ = *result;
    return result;
}
