#pragma once

#include <optional>

#include "image/image.h"
#include "vcodec/aligned_alloc.h"

// The chroma planes' size: odd pictures have one sample more than half.
constexpr int32_t vc_chroma_size(int32_t size) {
    return (size + 1) / 2;
}

// The format with rows of these lengths, or without gaps when all are 0. Empty when the size is
// impossible or a row is shorter than its samples.
std::optional<tImageFormat> vc_picture_layout(tImageFormat format);
// A picture whose planes lie behind each other.
tPictureView vc_picture_fill(const uint8_t* base, const tImageFormat& layout);

// A picture with its samples in one block.
struct tVcOwnedPicture : tImage {
    tVcBuffer samples;

    explicit operator bool() const { return samples != nullptr; }
};

// Empty when there is no memory.
tVcOwnedPicture vc_picture_alloc(const tImageFormat& layout);
