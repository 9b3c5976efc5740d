#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "image/image_format.h"

// A picture to write into, in somebody's memory.
struct tImage : tImageFormat {
    std::array<uint8_t*, 3> plane{};  // null for a plane that the format lacks

    tPictureView View() const;
};

// Lays a picture out over GetImageBufferSize bytes. False for formats without a layout.
bool InitImage(tImage& image, uint8_t* buffer, uint32_t format, uint32_t width, uint32_t height,
               uint32_t alignment = kImageAlignment);

// A picture with its own memory.
struct tOwnedImage : tImage {
    std::unique_ptr<uint8_t[]> pixels;

    explicit operator bool() const { return pixels != nullptr; }
};

// Empty when the format can't be held or there is no memory. The pixels have no value yet.
tOwnedImage AllocImage(uint32_t format, uint32_t width, uint32_t height,
                       uint32_t alignment = kImageAlignment);

// A part of a picture. In formats whose pixels share chroma it begins at an even place.
tPictureView CropPicture(const tPictureView& picture, uint32_t x, uint32_t y, uint32_t width,
                         uint32_t height);

// Copies a picture of the same format and size, whatever the strides.
bool CopyImage(const tPictureView& source, const tImage& destination);

// The same upside down.
bool FlipImage(const tPictureView& source, const tImage& destination);
