#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "vcodec/h264/params.h"
#include "vcodec/h264/syntax/bitstream.h"

constexpr uint32_t kLog2MaxFrameNum = 5;
constexpr uint32_t kLog2MaxPicOrderCntLsb = 6;

struct h264e_sps {
    int32_t level_idc = 0;  // -1 when pictures are too large for any
    bool constraint_set1_flag = false;
    bool constraint_set3_flag = false;  // with level_idc 11: level 1b
    uint32_t num_ref_frames = 1;
    uint32_t width_in_mbs = 0, height_in_mbs = 0;
    bool frame_cropping_flag = false;
    uint32_t crop_right = 0, crop_bottom = 0;  // in chroma samples
    uint32_t num_units_in_tick = 1, time_scale = 25;
};

struct h264e_pps {
    int32_t num_slice_groups = 1;
    // Each group is one run of macroblocks. They are then written as plain slices of one group:
    // most decoders refuse several.
    bool are_slices = false;
    h264e_map_type slice_group_map_type = h264e_map_type::Interleaved;
    std::array<uint32_t, kMaxSliceGroups> run_length{};
    // The boxes of the foreground map, as macroblock addresses.
    std::array<uint32_t, kMaxSliceGroups> top_left{}, bottom_right{};
    // The explicit map: one group number, 0 or 1, for each macroblock.
    std::span<const uint16_t> slice_group_id;
};

// The level is the lowest that the picture size, the rates and the buffer allow, or the highest.
h264e_sps h264e_init_sps(const h264e_params& params);

// Also fills the map: the slice group of every macroblock, in raster order.
h264e_pps h264e_init_pps(const h264e_params& params, const h264e_sps& sps,
                         std::span<uint16_t> slice_group_map);

// Ends the usability information. Without it decoders hold every picture back once one was lost.
void h264e_put_no_reordering(h264e_bitstream& bs, uint32_t reference_frames);

void h264e_write_sps(h264e_bitstream& bs, const h264e_sps& sps);
void h264e_write_pps(h264e_bitstream& bs, const h264e_pps& pps);
