#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <span>

class tPostFilterChain;
struct tVcCodecContext;

constexpr int64_t kVcNoTime = std::numeric_limits<int64_t>::min();
constexpr int32_t kVcCodecH264 = 6;
constexpr int32_t kVcPixelFormatYuv420p = 0;

enum class tVcPictureType : uint32_t { None = 0, Intra = 1, Predicted = 2 };

// A picture on its way into an encoder or out of a decoder. The samples belong to someone else.
struct tVcFrame {
    const uint8_t* data[4] = {};
    int32_t linesize[4] = {};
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
    const char* name;
    int32_t codec_id;
    std::span<const int32_t> pixel_formats;
    // 0, or -1 on failure.
    int (*init)(tVcCodecContext& context);
    // The bytes written to `out`, or -1 on failure.
    int (*encode)(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& frame);
    int (*close)(tVcCodecContext& context);
};

// The settings of an open or closed codec, for both directions. Rates are in bit/s.
struct tVcCodecContext {
    int32_t bit_rate = 0, bit_rate_tolerance = 0;
    int32_t parameter9 = 0, parameter14 = 0;  // stored and reported, without a meaning
    uint32_t flags = 0;
    uint32_t coder_flags = 0;  // kVcCoder...
    struct {
        int32_t num = 0, den = 1;
    } time_base;  // seconds for each picture
    int64_t last_timestamp = kVcNoTime;
    int32_t width = 0, height = 0;
    int32_t gop_size = 0;
    int32_t pix_fmt = kVcPixelFormatYuv420p;
    int32_t qmin = 2, qmax = 31;
    int32_t speed_level = 0;
    int32_t percentage = 0;
    struct {
        uint32_t count = 0, map_type = 0;
        const uint32_t* run_lengths = nullptr;
        uint32_t run_length_count = 0;
        uint32_t stored[2] = {};
    } slice_groups;
    bool is_conversion = false;
    const tVcCodecDescriptor* codec = nullptr;
    std::unique_ptr<tVcCodecState> priv_data;

    bool packet_mode = false;  // pictures leave or arrive as RTP payloads
    int32_t payload_size = 0, max_packet_size = 0;
    // Called for every NAL unit, with its start code; `is_last` ends the picture.
    void (*packet_callback)(tVcCodecContext& context, std::span<const uint8_t> unit,
                            bool is_last) = nullptr;
    void* packet_opaque = nullptr;

    int32_t codec_type = 0;  // video
    int32_t codec_id = kVcCodecH264;
    int32_t rc_max_rate = 0, rc_min_rate = 0;
    int32_t rc_buffer_size = 0, rc_initial_buffer_occupancy = 0;  // bits
    bool rc_overflow_skip = false, rc_underflow_fill = false;
    const tVcFrame* coded_frame = nullptr;  // the picture coded last: its type and time
    uint32_t flags2 = 0;
    int32_t lowres = 0;
    int32_t coded_width = 0, coded_height = 0;
    int32_t rc_mode = 0;
    bool end_of_picture = false;
    uint64_t cpu_features = 0;
    int32_t ref_frame_count = 1;
    tPostFilterChain* post_filters = nullptr;

    int32_t (*mb_callback)(void* user, int32_t zero) = nullptr;
    void* mb_callback_user = nullptr;
};

constexpr uint32_t kVcFlagLumaOnly = 0x2000;
constexpr uint32_t kVcCoderDeblocking = 0x400;
constexpr uint32_t kVcCoderIntra4x4 = 0x800;
constexpr uint32_t kVcCoderPartitions = 0x6000;  // either bit means both
constexpr uint32_t kVcCoderSubpel = 0x30000;     // likewise

// Results as in the descriptor. Opening an open context and closing a closed one fail.
int vc_codec_open(tVcCodecContext& context, const tVcCodecDescriptor& codec);
int vc_codec_encode(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& frame);
int vc_codec_close(tVcCodecContext& context);
