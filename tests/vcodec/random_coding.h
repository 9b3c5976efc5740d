/*
 * Drives an encoder through random settings and pictures. RandomParams rolls a set of parameters
 * from a tDice, tRandomCoding creates an encoder with them, and each CodeNext draws a picture and
 * codes it with a random reference and a random place to store it. Parameters and pictures take
 * their rolls from the same dice in turn, so a roll added or removed shifts all that follow it for
 * a given seed.
 */
#pragma once

#include <cstdlib>
#include <memory>
#include <random>

#include "vcodec/h264/picture_driver.h"
#include "vcodec/scene.h"

constexpr uint64_t kVectorKernels = kCpuSse2 | kCpuMmxExt, kPlainKernels = 0;

class tDice {
public:
    explicit tDice(uint32_t seed) : random(seed) {}
    int Pick(int low, int high) { return std::uniform_int_distribution(low, high)(random); }
    bool OneIn(int count) { return Pick(1, count) == 1; }

    std::mt19937 random;
};

// One run of macroblocks for each group.
inline void SplitIntoRuns(h264e_params& params, int groups) {
    const int macroblocks = (params.width + 15) / 16 * ((params.height + 15) / 16);
    // Leaves at least one macroblock to a group. The caller must ask for one group or more, as the
    // next line divides by this.
    params.slice_groups = std::min(groups, macroblocks);
    params.run_length.fill(uint32_t(macroblocks / params.slice_groups));
    // The last run is as long as the picture and so takes in what the division leaves over: 7
    // macroblocks in 3 groups give runs of 2, 2 and 7.
    params.run_length[size_t(params.slice_groups - 1)] = uint32_t(macroblocks);
}

inline h264e_params RandomParams(tDice& dice) {
    h264e_params p;
    // Half of the sizes are whole macroblocks; the others lose up to 15 samples, which can leave a
    // picture 1 sample wide.
    p.width = 16 * dice.Pick(1, 9) - (dice.OneIn(2) ? dice.Pick(0, 15) : 0);
    p.height = 16 * dice.Pick(1, 7) - (dice.OneIn(2) ? dice.Pick(0, 15) : 0);
    p.rc_mode = dice.OneIn(2) ? h264e_rc_mode::Picture : h264e_rc_mode::Buffer;
    p.min_qp = dice.Pick(0, 51);
    // Rolled from min_qp upwards, so that the range holds at least one value.
    p.max_qp = dice.Pick(p.min_qp, 51);
    p.bitrate_kbps = dice.Pick(20, 3000);
    p.rc_buffer_size = dice.OneIn(2) ? 0 : 1000 * dice.Pick(10, 2000);
    p.reference_frames = dice.Pick(1, 4);
    p.idr_interval = dice.OneIn(2) ? 0 : dice.Pick(1, 9);
    p.intra4x4_enabled = !dice.OneIn(4);
    p.partitions_enabled = !dice.OneIn(4);
    p.subpel_enabled = !dice.OneIn(4);
    p.deblocking = !dice.OneIn(4);
    p.neighbour_candidates = !dice.OneIn(4);
    p.search_effort = dice.Pick(-2, 1);
    p.overflow_skip = dice.OneIn(8);
    p.underflow_fill = dice.OneIn(8);
    p.grey_chroma = dice.OneIn(16);
    // At most one of these three is set: groups in half of the cases, a byte limit in 1 of 8,
    // offsets in 3 of 32.
    if (dice.OneIn(2)) {
        SplitIntoRuns(p, dice.Pick(2, 8));
    } else if (dice.OneIn(4)) {
        p.max_slice_bytes = dice.Pick(20, 1000);
    } else if (dice.OneIn(4)) {
        p.mb_qp_offset_cb = [](void*, int32_t) {
            static int32_t asked = 0;
            // Runs through -4 to 4 and starts over. Calls 1 and 2 give -4, calls 3 to 5 give -3.
            return ++asked / 3 % 9 - 4;
        };
    }
    return p;
}

// Random pictures, coded as they come and from any reference.
class tRandomCoding {
public:
    tRandomCoding(uint32_t seed, uint64_t kernels, int threads)
        : dice_(seed),
          params(RandomParams(dice_)),
          ctx(h264e_create(params, kernels, threads)),
          picture_(params.width, params.height),
          last_(picture_) {}

    // False when the random reference doesn't exist.
    bool CodeNext() {
        // The first picture has no predecessor to copy from, and later ones go without in 1 case
        // of 10.
        DrawChaos(picture_, pictures_ > 0 && !dice_.OneIn(10) ? &last_ : nullptr, dice_.random);
        const int slots = params.reference_frames;
        const int reference = dice_.OneIn(20) ? -1 : dice_.Pick(0, slots - 1);
        const int store = dice_.OneIn(4) ? -1 : dice_.Pick(0, slots - 1);
        last_ = picture_;
        return h264e_encode_picture(*ctx, picture_.Frame(), reference, store, 40000 * ++pictures_);
    }

private:
    // Must be declared before params, which is rolled from it, just as params must precede ctx and
    // the pictures: members are initialised in this order.
    tDice dice_;

public:
    const h264e_params params;
    const std::unique_ptr<h264e_context> ctx;

private:
    tTestPicture picture_, last_;
    int pictures_ = 0;
};

inline uint32_t Rounds(uint32_t usual) {
    // Unset means the usual number; text that isn't a number counts as 0 rounds.
    const char* asked = std::getenv("ZEL_VIDEO_ROUNDS");
    return asked ? uint32_t(std::atoi(asked)) : usual;
}
