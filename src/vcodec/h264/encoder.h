#pragma once

#include <memory>
#include <span>
#include <vector>

#include "vcodec/frame.h"
#include "vcodec/h264/context.h"
#include "vcodec/lib/encoder_interface.h"

// The codec library's own H.264 encoder: Baseline profile, key and predicted pictures. It takes
// Yuv420p pictures.
struct tH264Encoder {
    tVcEncSettings settings;
    tVcEncParams params;
    // Seconds for each picture. It follows the pictures' times, params.frame_rate is what was
    // asked.
    tVcRational time_base{1001, 30000};
    tVcSliceGroups slice_groups;
    uint64_t cpu_features = 0;

    // Called for every NAL unit, with its start code; `is_last` ends the picture.
    void (*unit_callback)(void* user, std::span<const uint8_t> unit, bool is_last) = nullptr;
    void* unit_user = nullptr;
    // Asked for every macroblock before each picture: how far its QP lies below the picture's.
    int32_t (*mb_callback)(void* user, int32_t zero) = nullptr;
    void* mb_callback_user = nullptr;

    std::unique_ptr<h264e_context> coder;  // while it is open
    int64_t last_timestamp = kVcNoTime;
    tVcFrame coded_frame;            // the picture coded last: its type and time
    std::vector<size_t> unit_sizes;  // of it
};

// Whether pictures can be cut like this, if they are large enough.
bool h264_accepts(const tVcSliceGroups& groups);

// False when the coder refuses what is set, or there is no memory.
bool h264_encode_init(tH264Encoder& encoder);
// An open encoder follows changed settings with its next picture. False when it refuses them; they
// then have no effect. A closed one takes everything when it is opened.
bool h264_set_params(tH264Encoder& encoder);
// The bytes written to `out`, or -1 on failure.
int h264_encode(tH264Encoder& encoder, std::span<uint8_t> out, const tVcFrame& frame);
