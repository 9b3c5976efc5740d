#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "vcodec/lib/types.h"

// The encoder side of the codec library: pictures in, RTP payloads or a byte stream out.
//
// A handle belongs to one thread at a time. Settings change while it is closed; parameters, source
// format and prefilter at any time. A new handle holds working defaults:
//
//     VcEncCreate, VcEncGetSettings, VcEncSetSettings, VcEncGetParams, VcEncSetParams, VcEncOpen,
//     VcEncSetSourceFormat, VcEncEncode for each picture, VcEncDestroy
//
// Every function accepts a null handle and answers NoHandle.
//
// The engine keeps what it has set and makes a new handle for new settings. For callers that don't:
// VcEncClose, VcEncGetSourceFormat, VcEncGetPrefilter, VcGetPictureSize.

struct tVcEncoderHandle;

// One RTP payload. `is_last` marks the end of a picture.
struct tVcPacket {
    std::span<const uint8_t> payload;
    uint32_t time_ms;  // as given with the picture
    uint32_t number;   // counts from 0 after opening
    bool is_last;
};

// Called inside VcEncEncode, on its thread. It must not use the handle.
using tVcPacketCallback = void (*)(const tVcPacket& packet, void* context);

struct tVcEncSettings {
    uint32_t options = kVcOptionsCareful;
    int32_t width = 176, height = 144;
    // Without one, pictures only go to VcEncEncode's buffer, as a byte stream.
    tVcPacketCallback packet_callback = nullptr;
    void* packet_context = nullptr;
    int32_t max_packet_size = 0;   // bytes
    int32_t reference_frames = 1;  // the short-term reference and all long-term slots
};

// The engine uses the first one. The others keep each picture near its share of the rate, which
// makes what is new in it very coarse.
enum class tVcRcMode : uint32_t {
    Picture = 0,  // one quantiser for each picture, in a single pass
    Buffer = 1,   // one for each macroblock, in two passes
    Buffer2 = 2,  // the same
    Buffer3 = 3,  // the same
};

enum class tVcSliceMap : uint32_t { Runs = 0, Dispersed = 1, Boxes = 2 };

// Parts of the picture that are coded side by side, each in packets of its own.
struct tVcSliceGroups {
    uint32_t count = 1;  // 1 to 8
    tVcSliceMap map = tVcSliceMap::Runs;
    std::array<uint32_t, 8> run_length{};  // macroblocks of each group, for Runs
};

struct tVcEncParams {
    tVcRational frame_rate{30000, 1001};  // pictures for each second, 1 to 1000
    int32_t bit_rate = 128000;            // bit/s
    int32_t qp_min = 2, qp_max = 51;      // 0 to 51; finer than 10 isn't coded
    int32_t key_interval = 50;            // pictures; 0 = only when asked
    int32_t payload_size = 0;             // bytes; 0 leaves it as it is
    int32_t speed_level = 1;              // 0 careful ... 3 hasty
    tVcRcMode rc_mode = tVcRcMode::Picture;
    bool overflow_skip = false;   // skip macroblocks while the rate control's buffer is overfull
    bool underflow_fill = false;  // send filler data rather than let it run empty
    int32_t rc_buffer_size = 0;   // bits; 0 = from the bit rate
    // Kept for the caller, without an effect here.
    int32_t bit_rate_tolerance = 5;  // percent
    int32_t extra_rate = 0;          // cut to 100
    int32_t user_value = 40;
    // Empty leaves them; VcEncGetParams doesn't report them.
    std::optional<tVcSliceGroups> slice_groups;
};

struct tVcEncStatistics {
    tVcRational frame_rate{};   // as measured; 0/0 until two pictures have come
    uint32_t bit_rate = 0;      // bit/s
    uint32_t key_interval = 0;  // pictures
    uint32_t coded_size = 0;    // bytes of a packet, or of a picture without packets
    std::optional<uint32_t> last_key_time_ms;
    bool motion_detected = false;  // in the last picture
};

// What cleans each picture before it is coded. The first one that is on runs.
struct tVcPrefilterSettings {
    bool line_average = false;
    bool adaptive_blend = false;  // against the comb of interlaced pictures
    bool smoothing = false;
    bool temporal_hold = false;  // small changes are noise, so that still areas stay still
};

struct tVcEncInput {
    // In the source format, but its planes may lie anywhere, with rows of any length. One without
    // planes flushes.
    tPictureView picture;
    // The slot to predict from, -1 = make a key picture; and the slot to store the picture in,
    // -1 = none, 0 = the short-term reference, s > 0 = long-term slot s.
    int32_t reference_index = -1, store_index = -1;
    // Each picture must be later than the last. Without times they come at the set frame rate.
    std::optional<uint32_t> time_ms;
};

tVcResult VcEncCreate(tVcEncoderHandle** handle, tVcCodecType type);
// Clears the pointer.
tVcResult VcEncDestroy(tVcEncoderHandle** handle);

tVcResult VcEncGetSettings(tVcEncoderHandle* handle, tVcEncSettings* settings);
tVcResult VcEncSetSettings(tVcEncoderHandle* handle, const tVcEncSettings* settings);
tVcResult VcEncGetParams(tVcEncoderHandle* handle, tVcEncParams* params);
// Failed when any value is refused; the others are then in effect.
tVcResult VcEncSetParams(tVcEncoderHandle* handle, const tVcEncParams* params);
tVcResult VcEncGetSourceFormat(tVcEncoderHandle* handle, tImageFormat* format);
tVcResult VcEncSetSourceFormat(tVcEncoderHandle* handle, const tImageFormat* format);
tVcResult VcEncGetPrefilter(tVcEncoderHandle* handle, tVcPrefilterSettings* settings);
tVcResult VcEncSetPrefilter(tVcEncoderHandle* handle, const tVcPrefilterSettings* settings);

// Opening an open handle starts it afresh.
tVcResult VcEncOpen(tVcEncoderHandle* handle);
tVcResult VcEncClose(tVcEncoderHandle* handle);

// Codes one picture into `out`; `written` may be null. After any failure but TimeNotLater ask for
// a key picture.
tVcResult VcEncEncode(tVcEncoderHandle* handle, std::span<uint8_t> out, size_t* written,
                      const tVcEncInput& input);
tVcResult VcEncGetStatistics(tVcEncoderHandle* handle, tVcEncStatistics* statistics);

enum class tVcPictureSize : uint32_t { Sqcif = 1, Qcif, Cif, Cif4, Cif16 };
// Either pointer may be null, but not both.
tVcResult VcGetPictureSize(int32_t* width, int32_t* height, tVcPictureSize size);
