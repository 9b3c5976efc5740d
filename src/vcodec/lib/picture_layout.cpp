#include "vcodec/lib/picture_layout.h"

namespace {

// How a plane's rows follow from the picture's size.
struct tPlaneShape {
    int32_t row_bytes, rows;
};

struct tFormatShape {
    int planes;
    tPlaneShape plane[3];
};

constexpr int32_t DivideUp(int32_t value, int32_t by) {
    return (value + by - 1) / by;
}

tFormatShape Planar(int32_t w, int32_t h, int32_t columns, int32_t rows) {
    const tPlaneShape chroma{DivideUp(w, columns), DivideUp(h, rows)};
    return {3, {{w, h}, chroma, chroma}};
}

tFormatShape Shape(tVcPixelFormat format, int32_t w, int32_t h) {
    switch (format) {
        case tVcPixelFormat::Yuv420p:
            return Planar(w, h, 2, 2);
        case tVcPixelFormat::Yuv422p:
            return Planar(w, h, 2, 1);
        case tVcPixelFormat::Yuv444p:
            return Planar(w, h, 1, 1);
        case tVcPixelFormat::Yuv410p:
            return Planar(w, h, 4, 4);
        case tVcPixelFormat::Yuv411p:
            return Planar(w, h, 4, 1);
        case tVcPixelFormat::Bgr24:
        case tVcPixelFormat::Rgb24:
            return {1, {{3 * w, h}}};
        case tVcPixelFormat::Rgb32:
            return {1, {{4 * w, h}}};
        case tVcPixelFormat::Rgb565:
        case tVcPixelFormat::Rgb555:
            return {1, {{2 * w, h}}};
        case tVcPixelFormat::Gray:
            return {1, {{w, h}}};
        // Samples that share their chroma come whole.
        case tVcPixelFormat::Yuyv422:
        case tVcPixelFormat::Uyvy422:
            return {1, {{4 * DivideUp(w, 2), h}}};
        case tVcPixelFormat::Uyyvyy411:
            return {1, {{6 * DivideUp(w, 4), h}}};
    }
    return {};
}

bool IsPossibleSize(int32_t width, int32_t height) {
    constexpr int64_t kMaxArea = 0x1fffffff;
    return width >= 1 && height >= 1 && (int64_t(width) + 128) * (int64_t(height) + 128) < kMaxArea;
}

}  // namespace

std::optional<tVcLayout> vc_picture_layout(tVcPixelFormat format, int32_t width, int32_t height,
                                           const int32_t (*linesize)[3]) {
    if (!IsPossibleSize(width, height)) return {};
    const tFormatShape shape = Shape(format, width, height);
    if (shape.planes == 0) return {};

    const bool has_lines = linesize && ((*linesize)[0] || (*linesize)[1] || (*linesize)[2]);
    tVcLayout layout;
    layout.planes = shape.planes;
    for (int i = 0; i < shape.planes; ++i) {
        const tPlaneShape& plane = shape.plane[i];
        layout.linesize[i] = has_lines ? (*linesize)[i] : plane.row_bytes;
        if (layout.linesize[i] < plane.row_bytes) return {};
        layout.offset[i] = layout.size;
        layout.size += size_t(layout.linesize[i]) * size_t(plane.rows);
    }
    return layout;
}

std::optional<tVcLayout> vc_format_layout(const tVcImageFormat& format) {
    auto layout = vc_picture_layout(format.format, format.width, format.height, &format.linesize);
    if (!layout) return {};
    for (int i = 0; i < layout->planes; ++i) {
        if (format.offset[i] != 0) layout->offset[i] = format.offset[i];
    }
    return layout;
}

tVcPicture vc_picture_fill(const uint8_t* base, const tVcLayout& layout) {
    tVcPicture picture;
    for (int i = 0; i < layout.planes; ++i) {
        picture.data[i] = base + layout.offset[i];
        picture.linesize[i] = layout.linesize[i];
    }
    return picture;
}

tVcOwnedPicture vc_picture_alloc(const tVcLayout& layout) {
    constexpr size_t kSlack = 64;  // for vector code that reads and writes whole words
    return {layout, vc_make_buffer(layout.size + kSlack)};
}
