#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <span>

#include "vcodec/lib/encoder_interface.h"
#include "vcodec/lib/picture_layout.h"

struct tVcCodecContext;

constexpr int64_t kVcNoTime = std::numeric_limits<int64_t>::min();

enum class tVcPictureType : uint32_t { None = 0, Intra = 1, Predicted = 2 };

// A picture on its way into an encoder or out of a decoder. The samples belong to someone else.
struct tVcFrame : tVcPicture {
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

// What a codec keeps between calls.
class tVcCodecState {
public:
    virtual ~tVcCodecState() = default;
};

struct tVcCodecDescriptor {
    // 0, or -1 on failure.
    int (*init)(tVcCodecContext& context);
    // The bytes written to `out`, or -1 on failure.
    int (*encode)(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& frame);
    int (*close)(tVcCodecContext& context);
};

// An open or closed encoder, which takes Yuv420p pictures.
struct tVcCodecContext {
    tVcEncSettings settings;
    tVcEncParams params;
    // Seconds for each picture. It follows the pictures' times, params.frame_rate is what was
    // asked.
    tVcRational time_base{1001, 30000};
    tVcSliceGroups slice_groups;
    uint64_t cpu_features = 0;

    // Called for every NAL unit, with its start code; `is_last` ends the picture.
    void (*unit_callback)(tVcCodecContext& context, std::span<const uint8_t> unit,
                          bool is_last) = nullptr;
    void* unit_opaque = nullptr;
    // Asked for every macroblock before each picture: how far its QP lies below the picture's.
    int32_t (*mb_callback)(void* user, int32_t zero) = nullptr;
    void* mb_callback_user = nullptr;

    // While it is open.
    const tVcCodecDescriptor* codec = nullptr;
    std::unique_ptr<tVcCodecState> priv_data;
    int64_t last_timestamp = kVcNoTime;
    const tVcFrame* coded_frame = nullptr;  // the picture coded last: its type and time
};

// Results as in the descriptor. Opening an open context and closing a closed one fail.
int vc_codec_open(tVcCodecContext& context, const tVcCodecDescriptor& codec);
int vc_codec_encode(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& frame);
int vc_codec_close(tVcCodecContext& context);
