#pragma once

#include <cstdint>
#include <limits>

#include "vcodec/lib/picture_layout.h"

constexpr int64_t kVcNoTime = std::numeric_limits<int64_t>::min();

enum class tVcPictureType : uint32_t { None = 0, Intra = 1, Predicted = 2 };

// A picture on its way into an encoder or out of a decoder. The samples belong to someone else.
struct tVcFrame : tPictureView {
    bool key_frame = true;
    tVcPictureType pict_type = tVcPictureType::None;
    int64_t pts = kVcNoTime;  // microseconds
    int32_t crop_left = 0, crop_top = 0, crop_right = 0, crop_bottom = 0;
    int64_t input_time = kVcNoTime;  // of the decoder's input that completed the picture
    bool after_loss = false;
    // For the encoder: the slot to predict from, -1 for a key picture, and the slot to store to,
    // -1 for none; see h264/picture_driver.h.
    int32_t reference_index = 0;
    int32_t store_index = 0;
};
