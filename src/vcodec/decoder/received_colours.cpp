/*
 * Brings a picture of full range or BT.709 to BT.601 in studio range. Bring hands back a picture
 * that needs neither as it is; otherwise it copies the planes without gaps into samples_,
 * narrowing them on the way if needed, and ChangeMatrix then works on the copy. The source is only
 * read.
 */
#include "vcodec/decoder/received_colours.h"

#include <algorithm>
#include <cstring>

#include "image/row_kernels.h"

namespace {

// In place; the rows have no gaps. Weights are in 1/1024, distances from grey.
void ChangeMatrix(uint8_t* luma, uint8_t* blues, uint8_t* reds, int width, int height) {
    const auto clip = [](int value) { return uint8_t(std::clamp(value, 0, 255)); };
    const int chroma_width = vc_chroma_size(width);
    for (int y = 0; y < height; y += 2, blues += chroma_width, reds += chroma_width) {
        // Both luma rows come before their chroma row is overwritten, as they need its old values.
        // An odd height leaves one row for the last.
        for (int row = y; row < std::min(y + 2, height); ++row, luma += width) {
            for (int x = 0; x < width; ++x) {
                const int blue = blues[x / 2] - 128, red = reds[x / 2] - 128;
                // With 10 for blue and -10 for red, 1020 - 1960 + 512 is -428, which the shift
                // turns into -1; the 512 makes it round to the nearest.
                luma[x] = clip(luma[x] + ((102 * blue + 196 * red + 512) >> 10));
            }
        }
        for (int x = 0; x < chroma_width; ++x) {
            // Both are read first, as each result depends on both old values.
            const int blue = blues[x] - 128, red = reds[x] - 128;
            blues[x] = clip(128 + ((1014 * blue - 113 * red + 512) >> 10));
            reds[x] = clip(128 + ((1007 * red - 74 * blue + 512) >> 10));
        }
    }
}

}  // namespace

tPictureView tReceivedColours::Bring(const tPictureView& picture, tKind kind) {
    if (!kind.has_full_range && !kind.is_bt709) return picture;
    const auto width = int(picture.width), height = int(picture.height);
    const int chroma_width = vc_chroma_size(width), chroma_height = vc_chroma_size(height);
    const size_t luma_size = size_t(width) * height;
    const size_t chroma_size = size_t(chroma_width) * chroma_height;
    // May move the memory, which ends the life of the view from the last call.
    samples_.resize(luma_size + 2 * chroma_size);

    tPictureView brought = picture;
    uint8_t* next = samples_.data();
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane == 0 ? width : chroma_width;
        const int rows = plane == 0 ? height : chroma_height;
        brought.plane[plane] = next;
        brought.stride[plane] = columns;
        for (int y = 0; y < rows; ++y, next += columns) {
            const uint8_t* from = picture.plane[plane] + ptrdiff_t(y) * picture.stride[plane];
            if (kind.has_full_range) {
                RowKernels().narrow(plane == 0 ? kNarrowLuma : kNarrowChroma, from,
                                    {next, size_t(columns)});
            } else {
                std::memcpy(next, from, size_t(columns));
            }
        }
    }
    if (kind.is_bt709) {
        uint8_t* chroma = samples_.data() + luma_size;
        ChangeMatrix(samples_.data(), chroma, chroma + chroma_size, width, height);
    }
    return brought;
}
