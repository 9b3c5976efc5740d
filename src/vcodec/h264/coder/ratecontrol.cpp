/*
 * Steers the QP with a model of a buffer that coded pictures fill and the bit rate drains.
 * Starting a picture picks its QP and, in the buffer mode, a bit target; the writers' bits are
 * then added up, and ending it settles them against the budget and moves base_qp and pic_qp for
 * the next one. Slice groups work on shares of their own, reset before a pass and merged before
 * the picture is ended. The picture mode starts pictures from base_qp, the buffer mode from
 * pic_qp.
 */
#include "vcodec/h264/coder/ratecontrol.h"

#include <algorithm>
#include <cmath>

namespace {

// The QP that suits 4:2:0 pictures with up to so many samples for each coded bit.
struct tStartingQp {
    int last_index, qp;
};
constexpr tStartingQp kStartingQp[] = {
    {0, 10},  {1, 11},  {2, 14},  {3, 16},   {4, 18},   {5, 19},  {6, 20},  {7, 21},
    {8, 22},  {9, 23},  {11, 24}, {12, 25},  {14, 26},  {15, 27}, {17, 28}, {19, 29},
    {22, 30}, {24, 31}, {26, 32}, {29, 33},  {32, 34},  {35, 35}, {38, 36}, {42, 37},
    {45, 38}, {49, 39}, {53, 40}, {57, 41},  {62, 42},  {66, 43}, {71, 44}, {76, 45},
    {82, 46}, {87, 47}, {93, 48}, {100, 49}, {106, 50},
};

int32_t ClampQp(const h264e_ratecontrol& rc, int32_t qp) {
    return std::max(rc.min_qp, std::min(qp, rc.max_qp));
}

bool IsBufferMode(const h264e_ratecontrol& rc) {
    return rc.mode == h264e_rc_mode::Buffer;
}

// In the picture mode the buffer may be overfull, so that what a cut or some seconds of movement
// took is paid back. If all of a long one was, the picture would stay coarse for as long after it.
int64_t ClampFullness(const h264e_ratecontrol& rc, int64_t fullness) {
    constexpr int64_t kMostSeconds = 2;
    const int64_t most = rc.buffer_size + (IsBufferMode(rc) ? 0 : kMostSeconds * rc.bitrate);
    return std::clamp<int64_t>(fullness, 0, std::min<int64_t>(most, INT32_MAX));
}

// The fps fields must be set before this. frame_bits stays at least 1 because it is a divisor
// later; 1000 kbit/s at 25/1 gives 40000. max_qp is clamped from min_qp upwards, so the range
// can't be empty.
void ReadRates(const h264e_params& params, h264e_ratecontrol& rc) {
    rc.bitrate = int32_t(std::min<int64_t>(int64_t(params.bitrate_kbps) * 1000, INT32_MAX));
    rc.frame_bits =
        int32_t(std::clamp<int64_t>(int64_t(rc.bitrate) * rc.fps_den / rc.fps_num, 1, INT32_MAX));
    rc.buffer_size = std::max(params.rc_buffer_size, 0);
    rc.min_qp = std::clamp(params.min_qp, kMinQp, kMaxQp);
    rc.max_qp = std::clamp(params.max_qp, rc.min_qp, kMaxQp);
}

// By which the QP must rise for so many times fewer bits.
int32_t StepsForRate(double ratio) {
    constexpr double kQpForDoubleRate = 4.8;
    return int32_t(std::lround(kQpForDoubleRate * std::log2(ratio)));
}

// A few steps of the quantiser at once; one for each picture would take a second, and queue or
// waste that second's bits.
void FollowLargeChange(h264e_ratecontrol& rc, int32_t old_rate) {
    const double ratio = double(old_rate) / std::max(rc.bitrate, 1);
    // Changes of up to 15% are left to the buffer. Halving the rate gives a ratio of 2, and 4.8 *
    // log2(2) rounds to 5 steps up; doubling it gives 5 down.
    if (std::abs(1 - 1 / ratio) <= 0.15) return;
    const int32_t steps = StepsForRate(ratio);
    rc.base_qp = std::clamp(rc.base_qp + steps, rc.min_qp, rc.max_qp);
    rc.pic_qp = ClampQp(rc, rc.pic_qp + steps);
    rc.buffer_fullness = rc.buffer_size / 2;
}

// With frames of 40000 bits, no interval and a buffer of 400000 that is half full, an ordinary
// picture gets 40000 bits. An IDR picture gets 180000, as it may fill the buffer up to one and a
// half frames below its size.
int32_t PictureTarget(const h264e_params& params, const h264e_ratecontrol& rc, bool is_idr) {
    const int64_t bits = rc.frame_bits, size = rc.buffer_size, fullness = rc.buffer_fullness;
    const int64_t interval = params.idr_interval;
    if (size == 0) return rc.frame_bits;

    const int64_t room = 8 * (size - fullness + bits) / 10;
    const int64_t least = std::min(room, bits / 4);
    // Leaves 0.7 of a frame for each other picture of the interval: with an interval of 30, this
    // one may take 9.7 frames.
    const int64_t upper =
        interval != 0 ? bits * interval - (7 * interval - 7) * bits / 10 : size - fullness;
    // The fullness aimed at after this picture. An ordinary one closes a sixteenth of the gap to
    // half the buffer, but drains no more than a quarter of a frame.
    const int64_t low = is_idr ? std::max(size - 3 * bits / 2, fullness)
                               : std::max(fullness - bits / 4, size / 2 / 16 + 15 * fullness / 16);
    const int64_t wanted = std::min(upper, low - fullness + bits);
    const int64_t target = wanted < least ? least : std::min(room, wanted);
    return int32_t(std::clamp<int64_t>(target, 0, INT32_MAX));
}

// A macroblock's part of the picture's target, by its cost in the search.
int64_t ExpectedBits(const h264e_ratecontrol& rc, uint32_t cost) {
    const int32_t coded = rc.mb_count - rc.skip_count;
    if (coded <= 0) return 0;
    uint32_t target = uint32_t(rc.pic_target / coded * coded);
    int halvings = 0;
    // Both factors are cut to 15 bits so that their product fits 32, and the sum is shifted by as
    // many halvings to keep the quotient. Target 40000, cost 1000 and sum 400000 become 20000,
    // 1000 and 200000, which still gives 100.
    for (; target > 32767; target >>= 1) ++halvings;
    for (; cost > 32767; cost >>= 1) ++halvings;
    // There can be 33 halvings, and a shift by 32 or more is undefined.
    const uint32_t sum = halvings < 32 ? rc.cost_sum >> halvings : 0;
    return sum != 0 ? target * cost / sum : 0;
}

}  // namespace

int32_t h264e_ratecontrol_initial_qp(const h264e_ratecontrol& rc, int64_t pixels) {
    const int64_t samples_per_bit = 3 * pixels / 2 / rc.frame_bits;
    // The table must stay sorted, as the first entry that reaches the value wins. 1280x720 at
    // 40000 bits a frame makes 34 samples a bit, which takes the entry for 35.
    for (const auto& [last_index, qp] : kStartingQp) {
        if (samples_per_bit <= last_index) return std::min(qp, rc.max_qp);
    }
    return rc.max_qp;
}

void h264e_ratecontrol_update(const h264e_params& params, h264e_ratecontrol& rc, int32_t mb_count) {
    const bool has_rate = params.fps_num >= 1 && params.fps_den >= 1;
    rc.fps_num = has_rate ? params.fps_num : 25;
    rc.fps_den = has_rate ? params.fps_den : 1;
    rc.mode = params.rc_mode == h264e_rc_mode::BufferAlt ? h264e_rc_mode::Buffer : params.rc_mode;
    rc.mb_count = mb_count;
    // Kept before ReadRates overwrites it. It is 0 in a fresh record, so init doesn't take its
    // first rate for a change.
    const int32_t old_rate = rc.bitrate;
    ReadRates(params, rc);
    if (old_rate > 0) FollowLargeChange(rc, old_rate);
}

void h264e_ratecontrol_init(const h264e_params& params, h264e_ratecontrol& rc, int32_t mb_count) {
    rc = {};
    h264e_ratecontrol_update(params, rc, mb_count);
    rc.qp = (rc.min_qp + rc.max_qp) >> 1;
    rc.buffer_fullness = rc.buffer_size / 2;
    rc.base_qp = h264e_ratecontrol_initial_qp(rc, int64_t(params.width) * params.height);
    rc.pic_qp = ClampQp(rc, rc.base_qp);
}

void h264e_ratecontrol_start_frame(const h264e_params& params, h264e_ratecontrol& rc, bool is_idr) {
    rc.skip_count = rc.qp_sum = rc.mb_accounted = 0;
    if (is_idr) {
        ReadRates(params, rc);
        rc.buffer_fullness = int32_t(ClampFullness(rc, rc.buffer_fullness));
        // In the buffer mode nothing keeps the base near what the pictures need.
        rc.pic_qp = ClampQp(rc, IsBufferMode(rc) ? rc.pic_qp : rc.base_qp);
    }
    if (IsBufferMode(rc)) {
        rc.pic_target = PictureTarget(params, rc, is_idr);
        rc.qp = rc.pic_qp;
    } else {
        rc.qp = ClampQp(rc, rc.base_qp);
    }
}

bool h264e_ratecontrol_coarsen(h264e_ratecontrol& rc, int64_t bits, bool is_idr) {
    // A part of a second, a smaller one where nothing is shown before; but usual pictures always
    // pass, and of slides those that take a second.
    const int32_t room = rc.bitrate / (is_idr ? 4 : 3);
    const int64_t usual = std::min<int64_t>(2 * int64_t{rc.frame_bits}, rc.bitrate);
    // At 1000 kbit/s and 25 pictures a second with nothing waiting, an ordinary picture may take
    // 333333 bits. One of 800000 is 2.4 times that: 6 steps, and 7 after the factor below.
    const int64_t most = std::max<int64_t>(room - rc.waiting, usual);
    if (bits <= most || rc.qp >= rc.max_qp) return false;
    // A fine quantiser's steps save less.
    const int32_t steps = StepsForRate(double(bits) / double(most)) * 6 / 5;
    if (steps == 0) return false;
    rc.base_qp = std::min(rc.qp + steps, rc.max_qp);
    rc.qp = ClampQp(rc, rc.base_qp);
    rc.skip_count = rc.qp_sum = rc.mb_accounted = 0;
    return true;
}

int32_t h264e_ratecontrol_refinement(const h264e_ratecontrol& rc) {
    return int32_t(std::max<int64_t>(rc.bitrate / 4 - rc.waiting, rc.frame_bits));
}

void h264e_ratecontrol_add_bits(h264e_ratecontrol& rc, const h264e_bitstream& bs) {
    rc.pic_bits += int32_t(bs.BitsWritten());
}

void h264e_ratecontrol_end_frame(h264e_ratecontrol& rc, int32_t timestamp_ms, bool overflow_skip,
                                 bool underflow_fill) {
    rc.prev_qp = rc.pic_qp;
    const int64_t spent = rc.pic_bits;
    int64_t budget = rc.frame_bits;
    if (timestamp_ms != 0) {
        const int64_t passed = int64_t(timestamp_ms) - rc.last_timestamp;
        // The real time replaces the nominal one only for gaps under a second: 100 ms at 1000
        // kbit/s allow 100000 bits.
        if (passed >= 1 && passed <= 999) budget = passed * rc.bitrate / 1000;
        rc.last_timestamp = timestamp_ms;
    }

    rc.waiting = std::clamp<int64_t>(rc.waiting + spent - budget * 6 / 5, 0, rc.bitrate);
    const int64_t fullness = rc.buffer_fullness - budget + spent;
    const int64_t excess = fullness - rc.buffer_size / 2;
    // The first two rules need the buffer's side of its half and this picture's size to agree, so
    // the QP rests while the buffer is on its way back. A picture of more than eight budgets adds
    // a step, which makes two when the buffer is past its half.
    int step = 0;
    if (excess > 0 && spent > budget) step = 1;
    if (excess < 0 && spent < budget) step = -1;
    if (spent > 8 * budget && excess > -budget) ++step;
    if (budget > 8 * spent && excess < budget) --step;

    const bool has_no_buffer = rc.mode == h264e_rc_mode::Picture && rc.buffer_size == 0;
    const bool overflows = fullness > rc.buffer_size && overflow_skip;
    const bool keeps = has_no_buffer || (fullness < 0 ? underflow_fill : overflow_skip);
    rc.buffer_fullness = int32_t(keeps ? std::clamp<int64_t>(fullness, INT32_MIN, INT32_MAX)
                                       : ClampFullness(rc, fullness));

    // After an overflow the QP may not fall with the next picture either, so the old flag must be
    // read before it is replaced.
    if (overflows || rc.overflow_flag || rc.is_refining) step = std::max(step, 0);
    rc.overflow_flag = overflows;
    // Without the floor a still scene would wind the QP down without end, and the first movement
    // after it would be sent at many times the bit rate.
    rc.base_qp = std::max(std::min(rc.base_qp, kMaxQp) + step, rc.min_qp);

    if (!IsBufferMode(rc)) {
        rc.pic_qp = rc.qp;
        return;
    }
    if (rc.mb_accounted != 0) rc.pic_qp = (rc.qp_sum + rc.mb_accounted / 2) / rc.mb_accounted;
    if (spent > 2 * budget) ++rc.pic_qp;
    if (budget > 2 * spent) --rc.pic_qp;
    rc.pic_qp = ClampQp(rc, rc.pic_qp);
}

void h264e_rc_mb_reset(const h264e_ratecontrol& rc, h264e_rc_share& share) {
    share = {};
    share.qp = share.running_qp = rc.qp;
}

void h264e_rc_merge(h264e_ratecontrol& rc, const h264e_rc_share& share) {
    rc.mb_accounted += share.mb_accounted;
    rc.qp_sum += share.qp_sum;
    rc.skip_count += share.skip_count;
    rc.cost_sum += share.cost_sum;
}

// The clamped running QP is stored back, so it can't wind up beyond the range, while the offset
// touches this macroblock alone. A positive offset makes it finer.
int32_t h264e_rc_mb_qp(const h264e_ratecontrol& rc, h264e_rc_share& share, int32_t qp_offset) {
    share.running_qp = ClampQp(rc, share.running_qp);
    share.qp = ClampQp(rc, share.running_qp - qp_offset);
    return share.qp;
}

void h264e_rc_mb_coded(const h264e_ratecontrol& rc, h264e_rc_share& share, uint32_t bits,
                       uint32_t cost) {
    ++share.mb_accounted;
    share.qp_sum += share.qp;
    if (!IsBufferMode(rc)) return;

    const int64_t expected = ExpectedBits(rc, cost);
    share.mb_bits_dev += int64_t(bits) - expected;
    // Both the total and this macroblock must be off. With 100 bits expected each time, 350 leave
    // 250 over, which is more than 200, and raise the QP; 80 next leave 230 over but don't raise
    // it again.
    if (share.mb_bits_dev > 2 * expected && bits > expected) {
        ++share.running_qp;
    } else if (share.mb_bits_dev < -2 * expected && bits < expected) {
        --share.running_qp;
    }
}

// A skipped macroblock credits its whole expected share to later ones but leaves the running QP
// alone.
void h264e_rc_mb_skipped(const h264e_ratecontrol& rc, h264e_rc_share& share, uint32_t cost) {
    ++share.mb_accounted;
    share.qp_sum += share.qp;
    if (IsBufferMode(rc)) share.mb_bits_dev -= ExpectedBits(rc, cost);
}
