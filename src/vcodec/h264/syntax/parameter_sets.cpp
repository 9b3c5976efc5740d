/*
 * Derives the H.264 sequence and picture parameter sets from the encoder's parameters and writes
 * them bit by bit. h264e_init_sps comes first, because h264e_init_pps lays out the slice groups
 * with the macroblock dimensions it found. The write functions send the filled structs in the
 * order of the standard's syntax, so their lines can't be swapped. Several constants written here
 * decide which fields a slice header has and how wide they are, so a change here can need one in
 * the slice header writer.
 */
#include "vcodec/h264/syntax/parameter_sets.h"

#include <algorithm>
#include <numeric>

namespace {

struct tLevel {
    int32_t idc;
    int64_t mbs_per_second, mbs_per_picture, kbit_per_second, buffer_kbit;
};

// Sorted from the lowest level up, since ChooseLevel takes the first that fits. Level 1b must stay
// at index 1, where h264e_init_sps looks for it.
constexpr tLevel kLevels[] = {
    {10, 1485, 99, 64, 175},
    {11, 1485, 99, 128, 350},  // the second one is 1b
    {11, 3000, 396, 192, 500},
    {12, 6000, 396, 384, 1000},
    {13, 11880, 396, 768, 2000},
    {20, 11880, 396, 2000, 2000},
    {21, 19800, 792, 4000, 4000},
    {22, 20250, 1620, 4000, 4000},
    {30, 40500, 1620, 10000, 10000},
    {31, 108000, 3600, 14000, 14000},
    {32, 216000, 5120, 20000, 20000},
    {40, 245760, 8192, 20000, 25000},
    {41, 245760, 8192, 50000, 62500},
    {42, 522240, 8704, 50000, 62500},
    {50, 589824, 22080, 135000, 135000},
    {51, 983040, 36864, 240000, 240000},
};

const tLevel* ChooseLevel(const h264e_params& params, int64_t mbs) {
    // Without a positive fps_den, 25 pictures a second are assumed. 640x480 at 30/1 has 1200
    // macroblocks and 36000 a second: level 22 allows only 20250, so 30 is chosen if bit rate and
    // buffer fit too.
    const int64_t mbs_per_second =
        params.fps_den > 0 ? int64_t(params.fps_num) * mbs / params.fps_den : 25 * mbs;
    const int64_t buffer_kbit = params.rc_buffer_size / 1000;
    for (const tLevel& level : kLevels) {
        if (mbs_per_second <= level.mbs_per_second && mbs <= level.mbs_per_picture &&
            params.bitrate_kbps <= level.kbit_per_second && buffer_kbit <= level.buffer_kbit) {
            return &level;
        }
    }
    // Higher rates than any level's are asked for, but hardly ever reached.
    const tLevel& highest = kLevels[std::size(kLevels) - 1];
    return mbs <= highest.mbs_per_picture ? &highest : nullptr;
}

// Runs of macroblocks that take turns.
void FillInterleaved(const h264e_pps& pps, std::span<uint16_t> map) {
    // Starts over with group 0 until the map is full, and cuts the last run short. Runs of 3 and 2
    // over 8 macroblocks give 0 0 0 1 1 0 0 0.
    size_t at = 0;
    while (at < map.size()) {
        for (int g = 0; g < pps.num_slice_groups && at < map.size(); ++g) {
            const size_t run = std::min<size_t>(pps.run_length[g], map.size() - at);
            std::fill_n(map.begin() + at, run, uint16_t(g));
            at += run;
        }
    }
}

// Whether each group is one run, as a plain slice is.
bool AreSlices(const h264e_pps& pps, size_t macroblocks) {
    if (pps.slice_group_map_type != h264e_map_type::Interleaved) return false;
    const auto end = pps.run_length.begin() + pps.num_slice_groups;
    // Once the runs cover the picture, FillInterleaved never gets back to group 0, so no group has
    // a second run. The sum has 64 bits so that large runs can't wrap it.
    return std::accumulate(pps.run_length.begin(), end, uint64_t(0)) >= macroblocks;
}

void FillDispersed(const h264e_pps& pps, uint32_t width, std::span<uint16_t> map) {
    const auto groups = uint32_t(pps.num_slice_groups);
    for (uint32_t i = 0; i < map.size(); ++i) {
        // Each row is shifted by half the group count more than the last. Multiplying before
        // halving matters for odd counts: with 3 groups the rows shift by 0, 1, 3 and 4, which
        // modulo 3 is 0, 1, 0, 1.
        map[i] = uint16_t((i % width + (i / width) * groups / 2) % groups);
    }
}

// Boxes within boxes, group 0 innermost; the last group has what is left.
void FillForeground(h264e_pps& pps, uint32_t width, uint32_t height, std::span<uint16_t> map) {
    const auto groups = uint32_t(pps.num_slice_groups);
    const uint32_t dx = std::max(1u, width / groups / 2), dy = std::max(1u, height / groups / 2);
    std::fill(map.begin(), map.end(), uint16_t(groups - 1));
    for (uint32_t k = 0; k + 1 < groups; ++k) {
        // Goes from the outermost box to the innermost, so that the smaller ones overwrite the
        // larger ones around them.
        const uint32_t g = groups - 2 - k;
        pps.top_left[g] = (k + 1) * (dx + dy * width);
        // The opposite corner is the first one mirrored through the picture's centre. With 11x9
        // macroblocks and 2 groups, dx and dy are 2, the corners are 24 and 74, and the box spans
        // columns 2 to 8 and rows 2 to 6.
        pps.bottom_right[g] = uint32_t(map.size()) - 1 - pps.top_left[g];
        const uint32_t left = pps.top_left[g] % width, right = pps.bottom_right[g] % width;
        const uint32_t top = pps.top_left[g] / width, bottom = pps.bottom_right[g] / width;
        for (uint32_t y = top; y <= bottom; ++y) {
            for (uint32_t x = left; x <= right; ++x) map[y * width + x] = uint16_t(g);
        }
    }
}

}  // namespace

h264e_sps h264e_init_sps(const h264e_params& params) {
    h264e_sps sps;
    sps.num_ref_frames = uint32_t(params.reference_frames);
    sps.width_in_mbs = uint32_t(params.width + 15) / 16;
    sps.height_in_mbs = uint32_t(params.height + 15) / 16;
    sps.frame_cropping_flag = params.width % 16 != 0 || params.height % 16 != 0;
    // Cropping counts chroma samples, each two luma samples wide and high: 1080 rows take 68
    // macroblocks or 1088 rows, and the 8 spare ones make a crop_bottom of 4.
    sps.crop_right = (sps.width_in_mbs * 16 - uint32_t(params.width)) / 2;
    sps.crop_bottom = (sps.height_in_mbs * 16 - uint32_t(params.height)) / 2;
    sps.num_units_in_tick = uint32_t(params.fps_den);
    sps.time_scale = uint32_t(params.fps_num);

    const tLevel* level = ChooseLevel(params, int64_t(sps.width_in_mbs) * sps.height_in_mbs);
    sps.level_idc = level ? level->idc : -1;
    // Levels 11 and 1b share their idc, so only the table entry itself tells them apart.
    sps.constraint_set3_flag = level == &kLevels[1];
    return sps;
}

h264e_pps h264e_init_pps(const h264e_params& params, const h264e_sps& sps,
                         std::span<uint16_t> slice_group_map) {
    h264e_pps pps;
    pps.num_slice_groups = params.slice_groups;
    pps.run_length = params.run_length;
    std::fill(slice_group_map.begin(), slice_group_map.end(), uint16_t(0));
    // With a callback the picture driver makes a new map for every picture.
    if (pps.num_slice_groups == 1 || params.mb_qp_offset_cb) return pps;

    pps.slice_group_map_type = params.slice_group_map_type;
    switch (pps.slice_group_map_type) {
        case h264e_map_type::Interleaved:
            FillInterleaved(pps, slice_group_map);
            break;
        case h264e_map_type::Dispersed:
            FillDispersed(pps, sps.width_in_mbs, slice_group_map);
            break;
        case h264e_map_type::Foreground:
            FillForeground(pps, sps.width_in_mbs, sps.height_in_mbs, slice_group_map);
            break;
        case h264e_map_type::Explicit:
            break;
    }
    pps.are_slices = AreSlices(pps, slice_group_map.size());
    return pps;
}

void h264e_put_no_reordering(h264e_bitstream& bs, uint32_t reference_frames) {
    bs.Put(1, 1);  // bitstream_restriction_flag
    bs.Put(1, 1);  // motion_vectors_over_pic_boundaries_flag
    // In order: no stated limit on bytes per picture or bits per macroblock, vectors of up to 2^16
    // quarter samples both ways, no reordered frames, and a decoder buffer just large enough for
    // the references.
    for (const uint32_t value : {0u, 0u, 16u, 16u, 0u, reference_frames}) h264e_put_ue(bs, value);
}

void h264e_write_sps(h264e_bitstream& bs, const h264e_sps& sps) {
    bs.Put(8, 66);  // Baseline
    bs.Put(1, 1);
    bs.Put(1, sps.constraint_set1_flag);
    bs.Put(1, 1);
    bs.Put(1, sps.constraint_set3_flag);
    bs.Put(4, 0);
    bs.Put(8, uint8_t(sps.level_idc));
    h264e_put_ue(bs, 0);  // seq_parameter_set_id
    // The slice header puts frame_num into kLog2MaxFrameNum bits, so both have to use the same
    // constant. 5 goes out as 1, since the standard counts from 4.
    h264e_put_ue(bs, kLog2MaxFrameNum - 4);
    h264e_put_ue(bs, 0);  // pic_order_cnt_type
    h264e_put_ue(bs, kLog2MaxPicOrderCntLsb - 4);
    h264e_put_ue(bs, sps.num_ref_frames);
    bs.Put(1, 0);  // gaps_in_frame_num_value_allowed_flag
    h264e_put_ue(bs, sps.width_in_mbs - 1);
    h264e_put_ue(bs, sps.height_in_mbs - 1);
    bs.Put(1, 1);  // frame_mbs_only_flag
    bs.Put(1, 1);  // direct_8x8_inference_flag

    bs.Put(1, sps.frame_cropping_flag);
    if (sps.frame_cropping_flag) {
        // Left, right, top, bottom: the picture sits in the upper left corner, so just the second
        // and fourth can be nonzero.
        for (const uint32_t offset : {0u, sps.crop_right, 0u, sps.crop_bottom}) {
            h264e_put_ue(bs, offset);
        }
    }

    bs.Put(1, 1);  // vui_parameters_present_flag
    bs.Put(2, 0);  // aspect ratio, overscan
    bs.Put(1, 1);  // video_signal_type_present_flag
    bs.Put(3, 5);  // video_format: unspecified
    bs.Put(1, 0);  // video_full_range_flag
    bs.Put(1, 1);  // colour_description_present_flag
    bs.Put(8, 2);  // colour_primaries and transfer_characteristics: unspecified
    bs.Put(8, 2);
    bs.Put(8, 6);  // matrix_coefficients: those of BT.601
    bs.Put(1, 0);  // chroma location
    bs.Put(1, 1);  // timing_info_present_flag
    bs.Put(32, sps.num_units_in_tick);
    bs.Put(32, 2 * sps.time_scale);  // a picture counts as two fields
    bs.Put(1, 1);                    // fixed_frame_rate_flag
    bs.Put(3, 0);                    // both HRDs, pic_struct
    h264e_put_no_reordering(bs, sps.num_ref_frames);
    h264e_put_trailing_bits(bs);
}

void h264e_write_pps(h264e_bitstream& bs, const h264e_pps& pps) {
    h264e_put_ue(bs, 0);  // pic_parameter_set_id
    h264e_put_ue(bs, 0);  // seq_parameter_set_id
    bs.Put(2, 0);         // CAVLC; pic_order_present_flag
    // With a single group decoders go through the macroblocks in raster order, and
    // first_mb_in_slice in the slice headers is enough to tell the slices apart.
    const int groups = pps.are_slices ? 1 : pps.num_slice_groups;
    h264e_put_ue(bs, uint32_t(groups - 1));
    if (groups > 1) {
        h264e_put_ue(bs, uint32_t(pps.slice_group_map_type));
        switch (pps.slice_group_map_type) {
            case h264e_map_type::Interleaved:
                for (int g = 0; g < groups; ++g) h264e_put_ue(bs, pps.run_length[g] - 1);
                break;
            case h264e_map_type::Dispersed:
                break;
            case h264e_map_type::Foreground:
                // The last group is what the boxes leave over, so it has no corners to send.
                for (int g = 0; g < groups - 1; ++g) {
                    h264e_put_ue(bs, pps.top_left[g]);
                    h264e_put_ue(bs, pps.bottom_right[g]);
                }
                break;
            case h264e_map_type::Explicit:
                h264e_put_ue(bs, uint32_t(pps.slice_group_id.size()) - 1);
                // One bit is enough because the explicit map has only groups 0 and 1.
                for (const uint16_t group : pps.slice_group_id) bs.Put(1, group);
                break;
        }
    }
    // P slices therefore use one reference picture, as their headers never override this.
    h264e_put_ue(bs, 0);  // num_ref_idx_l0_active_minus1
    h264e_put_ue(bs, 0);  // num_ref_idx_l1_active_minus1
    bs.Put(3, 0);         // no weighted prediction
    // The slice header sends its quantizer as a difference from this 26.
    h264e_put_se(bs, 0);  // pic_init_qp_minus26
    h264e_put_se(bs, 0);  // pic_init_qs_minus26
    h264e_put_se(bs, 0);  // chroma_qp_index_offset
    bs.Put(1, 1);         // deblocking_filter_control_present_flag
    bs.Put(1, 0);         // constrained_intra_pred_flag
    bs.Put(1, 0);         // redundant_pic_cnt_present_flag
    h264e_put_trailing_bits(bs);
}
