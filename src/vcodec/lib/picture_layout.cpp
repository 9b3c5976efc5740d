#include "vcodec/lib/picture_layout.h"

#include <algorithm>

std::optional<tImageFormat> vc_picture_layout(tImageFormat format) {
    constexpr uint64_t kMaxArea = 0x1fffffff;
    const auto& [width, height, code, stride] = format;
    if (code == kYv12) return {};  // the library knows no such pictures
    if (width == 0 || height == 0 || (width + 128ull) * (height + 128ull) >= kMaxArea) return {};
    const bool has_rows = std::ranges::any_of(stride, [](uint32_t bytes) { return bytes != 0; });
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const uint32_t bytes = GetPlaneRowBytes(code, plane, width);
        if (plane == 0 && bytes == 0) return {};
        if (has_rows && stride[plane] < bytes) return {};
        if (!has_rows || bytes == 0) format.stride[plane] = bytes;
    }
    return format;
}

tPictureView vc_picture_fill(const uint8_t* base, const tImageFormat& layout) {
    tPictureView picture{layout, {}, 0};
    for (uint32_t plane = 0; plane < 3 && layout.stride[plane] != 0; ++plane) {
        picture.plane[plane] = base;
        base += size_t{layout.stride[plane]} * GetPlaneRows(layout.format, plane, layout.height);
    }
    return picture;
}

tVcOwnedPicture vc_picture_alloc(const tImageFormat& layout) {
    constexpr size_t kSlack = 64;  // for vector code that reads and writes whole words
    size_t size = kSlack;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        size += size_t{layout.stride[plane]} * GetPlaneRows(layout.format, plane, layout.height);
    }
    tVcOwnedPicture picture;
    picture.samples = vc_make_buffer(size);
    if (!picture) return picture;
    const tPictureView view = vc_picture_fill(picture.samples.get(), layout);
    static_cast<tImageFormat&>(picture) = layout;
    std::ranges::transform(view.plane, picture.plane.begin(),
                           [](const uint8_t* plane) { return const_cast<uint8_t*>(plane); });
    return picture;
}
