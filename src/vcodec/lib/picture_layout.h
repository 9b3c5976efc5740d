#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "vcodec/aligned_alloc.h"
#include "vcodec/lib/types.h"

// Where the planes of a picture lie. The samples belong to someone else.
struct tVcPicture {
    const uint8_t* data[4] = {};
    int32_t linesize[4] = {};  // bytes
};

struct tVcLayout {
    size_t offset[3] = {};
    int32_t linesize[3] = {};
    int planes = 0;
    size_t size = 0;

    bool operator==(const tVcLayout&) const = default;
};

// The chroma planes' size: odd pictures have one sample more than half.
constexpr int32_t vc_chroma_size(int32_t size) {
    return (size + 1) / 2;
}

// Rows of these lengths, or without gaps when there are none or all are 0. Empty when the size is
// impossible or a row is shorter than its samples.
std::optional<tVcLayout> vc_picture_layout(tVcPixelFormat format, int32_t width, int32_t height,
                                           const int32_t (*linesize)[3] = nullptr);
// The same with the format's own offsets.
std::optional<tVcLayout> vc_format_layout(const tVcImageFormat& format);
inline bool vc_format_valid(const tVcImageFormat& format) {
    return vc_format_layout(format).has_value();
}
tVcPicture vc_picture_fill(const uint8_t* base, const tVcLayout& layout);

// A picture with its samples in one block.
struct tVcOwnedPicture {
    tVcLayout layout;
    tVcBuffer samples;

    explicit operator bool() const { return samples != nullptr; }
    uint8_t* Plane(int plane) { return samples.get() + layout.offset[plane]; }
    tVcPicture View() const { return vc_picture_fill(samples.get(), layout); }
};

// Empty when there is no memory.
tVcOwnedPicture vc_picture_alloc(const tVcLayout& layout);
