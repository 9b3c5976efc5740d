#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "vcodec/aligned_alloc.h"

struct h264e_plane {
    uint8_t* data = nullptr;
    int32_t pitch = 0, width = 0, height = 0;

    uint8_t* At(int x, int y) const { return data + ptrdiff_t(y) * pitch + x; }
};

// How far luma planes go on around the picture; chroma planes half as far.
constexpr int kPictureBorder = 48;

// The mean of each row of a picture's upright strips, and of each column of those across. Shows how
// far it moves.
struct h264e_profile {
    static constexpr int kStrips = 4;
    std::vector<int16_t> rows[kStrips], columns[kStrips];
};

// A reconstructed picture of whole macroblocks. Its planes go on behind their edges, where a
// reference repeats the samples at the edge.
class h264e_picture {
public:
    h264e_picture() = default;
    h264e_picture(int mb_width, int mb_height);
    h264e_picture(h264e_picture&&) = default;  // the samples stay where they are
    h264e_picture& operator=(h264e_picture&&) = default;

    const h264e_plane& Luma() const { return planes_[0]; }
    const h264e_plane& Cb() const { return planes_[1]; }
    const h264e_plane& Cr() const { return planes_[2]; }
    const h264e_plane& Plane(int index) const { return planes_[index]; }

    // Fills the border. Before anything predicts from the picture.
    void ExtendEdges();

    // Every eighth sample of every eighth row of the input, to see when the scene changes.
    std::span<uint8_t> Thumbnail() { return thumbnail_; }
    std::span<const uint8_t> Thumbnail() const { return thumbnail_; }

    // Of the input too.
    h264e_profile& Profile() { return profile_; }
    const h264e_profile& Profile() const { return profile_; }

private:
    tVcBuffer samples_;
    std::vector<uint8_t> thumbnail_;
    h264e_profile profile_;
    h264e_plane planes_[3];
};

// A picture to be coded.
struct h264e_frame {
    const uint8_t* planes[3] = {};
    int32_t strides[3] = {};
    bool is_key = false;

    const uint8_t* At(int plane, int x, int y) const {
        return planes[plane] + ptrdiff_t(y) * strides[plane] + x;
    }
};

inline void h264e_copy_block16x16(uint8_t* out, int out_pitch, const uint8_t* in, int in_pitch) {
    for (int y = 0; y < 16; ++y, out += out_pitch, in += in_pitch) std::memcpy(out, in, 16);
}
