#include "vcodec/decoder/band_output.h"

#include "vcodec/lib/conversion.h"

namespace {

constexpr tVcPixelFormat kDecoded = tVcPixelFormat::Yuv420p;

}  // namespace

void tBandOutput::FollowPicture() {
    if (has_size_) return;
    format_.width = width_;
    format_.height = height_;
}

tVcResult tBandOutput::SetFormat(const tVcImageFormat& format) {
    const bool is_open = format.width == 0 && format.height == 0;
    if (uint32_t(format.format) >= kVcPixelFormats) return tVcResult::InvalidArgument;
    if (!is_open && (format.width == 0 || format.height <= 0)) return tVcResult::InvalidArgument;
    has_size_ = !is_open;
    format_ = format;
    FollowPicture();
    const bool works =
        full_.Init({format_.format, format_.width, format_.height}, {kDecoded, width_, height_});
    return works ? tVcResult::Ok : tVcResult::OutOfMemory;
}

const uint8_t* tBandOutput::Convert(const uint8_t* decoded, const tVcImageFormat& layout,
                                    bool small_copy) {
    width_ = layout.width;
    height_ = vc_height_below_band(layout.height);
    FollowPicture();

    const auto planes = vc_format_layout(layout);
    if (!planes) return nullptr;
    tVcPicture source = vc_picture_fill(decoded, *planes);
    int32_t width = width_, height = height_;
    if (small_copy) {
        width /= 4;
        height /= 4;
    } else {
        const int32_t band = layout.height - height;
        for (int i = 0; i < 3; ++i) {
            source.data[i] += ptrdiff_t(i == 0 ? band : band / 2) * source.linesize[i];
        }
    }
    tVcConverter& converter = small_copy ? small_ : full_;
    if (!converter.Init({format_.format, format_.width, format_.height},
                        {kDecoded, width, height})) {
        return nullptr;
    }
    const tVcPicture* result = converter.Run(source);
    if (!result) return nullptr;
    for (int i = 0; i < 3; ++i) {
        format_.linesize[i] = result->linesize[i];
        format_.offset[i] = result->data[i] ? uint32_t(result->data[i] - result->data[0]) : 0;
    }
    return result->data[0];
}
