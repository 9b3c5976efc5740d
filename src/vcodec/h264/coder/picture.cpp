/*
 * Lays out a reconstructed picture's three planes in one buffer and repeats their edge samples
 * into the borders around them.
 */
#include "vcodec/h264/coder/picture.h"

#include <cstring>
#include <new>

// Luma with its border takes W * H and each chroma plane a quarter of that, hence 3 / 2. A single
// macroblock needs 112 * 112 * 3 / 2 = 18816 bytes.
h264e_picture::h264e_picture(int mb_width, int mb_height)
    : samples_(vc_make_buffer(size_t(3) * (16 * mb_width + 2 * kPictureBorder) *
                              (16 * mb_height + 2 * kPictureBorder) / 2)),
      thumbnail_(size_t(4) * mb_width * mb_height) {
    if (!samples_) throw std::bad_alloc();
    for (int strip = 0; strip < h264e_profile::kStrips; ++strip) {
        profile_.rows[strip].resize(size_t(16) * mb_height);
        profile_.columns[strip].resize(size_t(16) * mb_width);
    }
    uint8_t* next = samples_.get();
    for (h264e_plane& plane : planes_) {
        const int block = &plane == planes_ ? 16 : 8, border = kPictureBorder * block / 16;
        const int pitch = block * mb_width + 2 * border;
        // `data` points past the border at the first picture sample, so places down to -border are
        // valid.
        plane = {next + border * pitch + border, pitch, block * mb_width, block * mb_height};
        next += size_t(pitch) * (plane.height + 2 * border);
    }
}

void h264e_picture::ExtendEdges() {
    for (const h264e_plane& plane : planes_) {
        const int border = &plane == planes_ ? kPictureBorder : kPictureBorder / 2;
        for (int y = 0; y < plane.height; ++y) {
            uint8_t* row = plane.At(0, y);
            std::memset(row - border, row[0], size_t(border));
            std::memset(row + plane.width, row[plane.width - 1], size_t(border));
        }
        // These copies take whole rows with their sides, so the sides must be filled first; the
        // corners then repeat the corner samples.
        const uint8_t *first = plane.At(-border, 0), *last = plane.At(-border, plane.height - 1);
        for (int y = 1; y <= border; ++y) {
            std::memcpy(plane.At(-border, -y), first, size_t(plane.pitch));
            std::memcpy(plane.At(-border, plane.height - 1 + y), last, size_t(plane.pitch));
        }
    }
}
