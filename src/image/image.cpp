/*
 * Lays pictures out in memory, allocates them, and copies, flips or crops them. InitImage puts the
 * planes one after another in a buffer, and AllocImage does the same over memory that the image
 * owns. Cropping only moves the plane pointers, so the part shares the pixels of the whole and
 * must not outlive them.
 */
#include "image/image.h"

#include <cstring>
#include <new>

namespace {

bool CopyRows(const tPictureView& source, const tImage& destination, bool flip) {
    if (source.format != destination.format || source.width != destination.width ||
        source.height != destination.height || !IsWholePicture(source) ||
        !IsWholePicture(destination.View()))
        return false;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const uint32_t bytes = GetPlaneRowBytes(source.format, plane, source.width);
        const uint32_t rows = GetPlaneRows(source.format, plane, source.height);
        // A plane that the format lacks has rows of 0 bytes and is passed over, so its null
        // pointer is never used.
        for (uint32_t row = 0; bytes > 0 && row < rows; ++row) {
            // Each plane is flipped by its own row count: with 5 luma rows row 0 goes to 4, with 3
            // chroma rows to 2.
            const uint32_t target = flip ? rows - 1 - row : row;
            std::memcpy(destination.plane[plane] + size_t{target} * destination.stride[plane],
                        source.plane[plane] + size_t{row} * source.stride[plane], bytes);
        }
    }
    return true;
}

}  // namespace

tPictureView tImage::View() const {
    return {{width, height, format, stride}, {plane[0], plane[1], plane[2]}, 0};
}

bool InitImage(tImage& image, uint8_t* buffer, uint32_t format, uint32_t width, uint32_t height,
               uint32_t alignment) {
    // Cleared before any test, so a failure leaves an empty picture. Called from AllocImage this
    // resets only the tImage part and not the pixels it owns.
    image = {};
    if (!buffer || GetImageBufferSize(format, width, height, alignment) == 0) return false;
    static_cast<tImageFormat&>(image) = MakeImageFormat(format, width, height, alignment);
    for (uint32_t plane = 0; plane < 3 && image.stride[plane] > 0; ++plane) {
        image.plane[plane] = buffer;
        buffer += size_t{image.stride[plane]} * GetPlaneRows(format, plane, height);
    }
    return true;
}

tOwnedImage AllocImage(uint32_t format, uint32_t width, uint32_t height, uint32_t alignment) {
    tOwnedImage image;
    const uint32_t size = GetImageBufferSize(format, width, height, alignment);
    if (size > 0) image.pixels.reset(new (std::nothrow) uint8_t[size]);
    // Called even without memory: the null buffer makes InitImage leave the picture empty.
    InitImage(image, image.pixels.get(), format, width, height, alignment);
    return image;
}

tPictureView CropPicture(const tPictureView& picture, uint32_t x, uint32_t y, uint32_t width,
                         uint32_t height) {
    if (GetImageFormatKind(picture.format) == tImageFormatKind::Yuv) {
        // An odd start moves back by one, 7 to 6, while the size stays as asked.
        x -= x % 2;
        y -= y % 2;
    }
    tPictureView part = picture;
    part.width = width;
    part.height = height;
    for (uint32_t plane = 0; plane < 3; ++plane)
        if (part.plane[plane]) part.plane[plane] += GetImagePlaneOffset(picture, plane, x, y);
    return part;
}

bool CopyImage(const tPictureView& source, const tImage& destination) {
    return CopyRows(source, destination, false);
}

// Source and destination mustn't overlap, as rows are copied with memcpy; a picture can't be
// flipped in place.
bool FlipImage(const tPictureView& source, const tImage& destination) {
    return CopyRows(source, destination, true);
}
