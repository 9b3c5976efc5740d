#pragma once

#include <array>
#include <cstdint>

constexpr int kMaxSliceGroups = 8;
constexpr int kMaxReferenceFrames = 16;
// Finer levels may be too large for the Baseline profile's codes.
constexpr int kMinQp = 10;
constexpr int kMaxQp = 51;

enum class h264e_rc_mode : int32_t {
    Buffer = 1,     // a QP for each macroblock, in two passes
    BufferAlt = 3,  // the same
    Picture = 4,    // one QP for each picture, in a single pass
};

enum class h264e_map_type : int32_t {
    Interleaved = 0,
    Dispersed = 1,
    Foreground = 2,
    Explicit = 6
};

// What an encoder is asked for. Its picture size is fixed when it is created; the rest may change
// between pictures.
struct h264e_params {
    int32_t width = 0, height = 0;
    int32_t fps_num = 25, fps_den = 1;
    int32_t bitrate_kbps = 1000;
    h264e_rc_mode rc_mode = h264e_rc_mode::BufferAlt;
    int32_t rc_buffer_size = 500000;  // bits; 0 = no buffer
    int32_t min_qp = kMinQp, max_qp = kMaxQp;
    int32_t reference_frames = 1;
    int32_t max_slice_bytes = 0;  // 0 = no limit; a limit forces the single pass
    int32_t idr_interval = 250;   // pictures; 0 = only the first one
    bool intra4x4_enabled = false;
    bool partitions_enabled = false;
    bool subpel_enabled = true;
    bool deblocking = false;
    bool grey_chroma = false;
    bool overflow_skip = false;   // skip whole macroblocks while the buffer is overfull
    bool underflow_fill = false;  // send filler data instead of letting the buffer run empty

    // From the speed level.
    bool neighbour_candidates = true;
    int32_t search_effort = 0;  // 1 careful ... -2 hasty

    int32_t slice_groups = 1;
    h264e_map_type slice_group_map_type = h264e_map_type::Interleaved;
    std::array<uint32_t, kMaxSliceGroups> run_length{};  // macroblocks, for the interleaved map

    // Asked for every macroblock before each picture: how far its QP lies below the picture's.
    int32_t (*mb_qp_offset_cb)(void* user, int32_t zero) = nullptr;
    void* mb_qp_offset_user = nullptr;

    bool IsValid() const;
};
