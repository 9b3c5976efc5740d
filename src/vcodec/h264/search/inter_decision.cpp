/*
 * Decides how a macroblock is predicted from the reference picture, and writes that luma
 * prediction into the reconstruction. Run first tests the skip vector; if that leaves too much, it
 * collects candidate vectors for the whole and for each quarter, picks a partitioning, refines it
 * by full samples and compares with intra. BuildPrediction then refines by quarter samples and
 * interpolates. The steps hand on their results through a_, the windows in mb_ and the motion
 * field, which later predictions read, so their order can't be changed freely.
 */
#include "vcodec/h264/search/inter_decision.h"

#include <algorithm>

#include "vcodec/h264/coder/chroma_prediction.h"
#include "vcodec/h264/coder/intra_decision.h"
#include "vcodec/h264/coder/mb_load.h"
#include "vcodec/h264/search/inter_analysis.h"
#include "vcodec/h264/search/qpel.h"
#include "vcodec/h264/search/zero_block.h"

namespace {

// From this QP on, a vector that costs no bits is worth more than a better match.
constexpr int kCheapVectorQp = 45;

// Above this difference the block may have moved with the picture.
constexpr int kPoorMatch = 1024;

// From the nearest full sample to the one that a position's fraction counts from.
void StepToFloor(h264e_refwin& window, h264e_mv position) {
    // The shift rounds down for negative positions too: -1 gives sample -1 and fraction 3.
    h264e_refwin_step(window, (position.x >> 2) - window.x, (position.y >> 2) - window.y);
}

// Serves one macroblock and one call of Run, as the state is not reset.
class tInterDecision {
public:
    tInterDecision(h264e_context& ctx, h264e_mb_context& mb) : a_(ctx, mb), ctx_(ctx), mb_(mb) {}

    h264e_decision Run();

private:
    bool MustSkip() const;
    void TestSkip();
    void DecideSkip();
    void TryCandidates();
    void TryNeighbours();
    void TryPredicted(h264e_mv position);
    void TryCandidate(h264e_mv position);
    void TryPictureShift();
    void ChoosePartitions();
    bool RefineWhole();
    void RefineParts();
    void CompareWithIntra();
    void BuildPrediction();
    h264e_mv RefineWholeSubpel();
    h264e_mv RefinePartSubpel(const h264e_partitions& parts, int p, const uint16_t* skip_sad);
    void BuildPart(const h264e_partitions& parts, int p, h264e_mv position);
    void MergeEqualParts();

    uint8_t* ReconAt(int x, int y) { return ctx_.recon.Luma().At(mb_.x + x, mb_.y + y); }

    h264e_inter_analysis a_;
    h264e_context& ctx_;
    h264e_mb_context& mb_;

    h264e_mv skip_;  // the position of a skipped macroblock
    h264e_zero_test zero_;
    // Kept apart because candidates overwrite sad8_, while RefinePartSubpel still has to compare
    // with the skip vector.
    uint16_t skip_sad8_[4];

    // The best so far: of the whole macroblock, and of each quarter.
    h264e_mv best_;
    // The cost has a charge for the vector on top of the difference; it is what candidates compete
    // with.
    int best_sad_ = 0, best_cost_ = 0;
    h264e_mv best8_[4];
    uint16_t sad8_[4];
    bool is_settled_ = false;  // no split search any more
};

h264e_decision tInterDecision::Run() {
    // h264e_pskip_mv deals in vectors, so the place is taken off before and added after.
    skip_ = a_.place +
            h264e_pskip_mv(ctx_.mv_field, mb_.x, mb_.y, mb_.missing, a_.predicted - a_.place);
    best_ = skip_;
    // Quarters that no candidate improves keep the skip position, so each one has a usable
    // position from the start.
    std::fill_n(a_.positions, 4, skip_);
    std::fill_n(best8_, 4, skip_);

    TestSkip();
    if (zero_.IsZero()) {
        DecideSkip();
    } else {
        TryCandidates();
        ChoosePartitions();
        if (a_.mode != h264e_mb_mode::P16x16) {
            RefineParts();
            CompareWithIntra();
        } else if (RefineWhole()) {
            CompareWithIntra();
        } else {
            DecideSkip();
        }
    }

    BuildPrediction();
    // The search starts from the finished 16x16 result, hence only after the prediction is built.
    // Intra and skipped macroblocks don't get here.
    if (ctx_.params.partitions_enabled && a_.mode == h264e_mb_mode::P16x16 && !is_settled_) {
        const h264e_mv built = a_.positions[0];
        h264e_mb_split_search(a_);
        // Without a split, whatever the search left in the positions and the motion field must
        // give way to the vector that the prediction was built with.
        if (a_.mode == h264e_mb_mode::P16x16) {
            a_.positions[0] = built;
            a_.Fill(0, 0, 16, 16, built);
        } else {
            BuildPrediction();
        }
    }
    MergeEqualParts();
    return {a_.cost, a_.mode};
}

// While the receiver's buffer is overfull nothing is sent, unless the last stored picture isn't the
// one that this one predicts from.
bool tInterDecision::MustSkip() const {
    return ctx_.params.overflow_skip && ctx_.rc.buffer_fullness > ctx_.rc.buffer_size &&
           ctx_.ref_request == ctx_.ref_request_last;
}

void tInterDecision::TestSkip() {
    h264e_refwin& window = a_.Load(0, skip_);
    // If DecideSkip keeps this vector but needs chroma residual, the flag stops BuildPrediction
    // from refining it.
    window.edge_flag = true;
    const uint8_t* prediction = window.origin;
    int pitch = window.plane->pitch;
    if (ctx_.IsTwoPass() || ctx_.params.search_effort < 0) {
        // The offset says how far the QP lies below the picture's: 30 with an offset of 4 is
        // tested at 26.
        const int offset = ctx_.params.mb_qp_offset_cb ? ctx_.mb_qp_offsets[size_t(mb_.index)] : 0;
        const int qp = std::clamp(ctx_.rc.qp - offset, 0, kMaxQp);
        zero_ = h264e_zero_block_test(prediction, pitch, mb_.src_luma, qp, sad8_);
        // Alone, that test leaves traces where text has moved on. A camera's noise is above the
        // limit as well, and no reason to search.
        if (!ctx_.IsTwoPass() && ctx_.shift.IsLarge()) {
            // At QP 30 a difference of 481 sets the flag, 480 doesn't.
            zero_.has_large_sum |= int(zero_.sad) > 16 * qp;
        }
    } else {
        alignas(16) uint8_t interpolated[16 * 16];
        // Four rows of four: a fraction of 1 across and 2 down is entry 9. With an effort of 0 the
        // nearest full sample is tested instead.
        const int fraction = 4 * (skip_.y & 3) + (skip_.x & 3);
        if (ctx_.params.search_effort > 0 && fraction != 0) {
            StepToFloor(window, skip_);
            h264_qpel_table[fraction](interpolated, 16, window.origin, pitch, 16, 16);
            prediction = interpolated;
            pitch = 16;
        }
        // Must stay in this block, since the prediction may point into the local buffer.
        zero_ = h264e_zero_block_test16(prediction, pitch, mb_.src_luma, ctx_.rc.qp,
                                        ctx_.rc.prev_qp, sad8_);
    }
    std::copy_n(sad8_, 4, skip_sad8_);
    // LimitRefinement sets this budget for still scenes; otherwise it is UINT32_MAX and has no
    // effect. Once it is spent, a fair match loses its flags and passes as zero, but keeps its
    // difference.
    if (mb_.bs.BitsWritten() > ctx_.refinement_bits && zero_.sad <= kPoorMatch) {
        zero_ = {.sad = zero_.sad};
    }
    // Clears the difference as well, so the cost becomes 0.
    if (MustSkip()) zero_ = {};
    a_.cost = uint16_t(zero_.sad);
}

// The luma needs no residual; if the chroma doesn't either, the macroblock is skipped.
void tInterDecision::DecideSkip() {
    // For each chroma plane by itself: 480 at QP 30.
    const uint32_t limit = 16 * uint32_t(ctx_.rc.qp);
    a_.mode = h264e_mb_mode::Skip;
    for (int plane = 1; plane <= 2; ++plane) {
        const h264e_plane& recon = ctx_.recon.Plane(plane);
        const uint32_t cost =
            h264e_chroma_pred_cost(ctx_.ref_pic->Plane(plane), mb_.src_chroma[plane - 1], skip_,
                                   recon.At(mb_.x / 2, mb_.y / 2), recon.pitch);
        // Coded as 16x16 with the skip position, which a_.positions still holds. A forced skip
        // takes no notice of the chroma.
        if (cost > limit && !MustSkip()) {
            a_.mode = h264e_mb_mode::P16x16;
            return;
        }
    }
}

void tInterDecision::TryCandidates() {
    a_.mode = h264e_mb_mode::P16x16;
    // The skip vector starts without a charge for its rate, so the others have to earn theirs.
    best_sad_ = best_cost_ = int(zero_.sad);
    TryPredicted(a_.predicted);
    if (ctx_.params.neighbour_candidates) TryNeighbours();
    if (best_sad_ > kPoorMatch) TryPictureShift();
}

void tInterDecision::TryNeighbours() {
    // Room for the predicted vector, four neighbours and the zero vector. The first is there just
    // to keep others away from it, as TryPredicted has dealt with it.
    h264e_mv tried[6] = {a_.predicted - a_.place};
    int count = 1;
    const auto offer = [&](h264e_mv mv) {
        if (h264e_mv_differs(a_.vector_limit, mv, {})) return;
        // The full-sample walk can cover such a small distance by itself.
        const auto is_close = [&](h264e_mv other) { return !h264e_mv_differs(4, mv, other); };
        if (std::any_of(tried, tried + count, is_close)) return;
        tried[count++] = mv;
    };
    // Left above, right above, left and above, in luma samples.
    constexpr int kOffsets[4][2] = {{-16, -16}, {16, -16}, {-16, 0}, {0, -16}};
    for (const auto& [dx, dy] : kOffsets) {
        offer(h264e_neighbour_mv(ctx_.mv_field, mb_.x, mb_.y, mb_.missing, dx, dy));
    }
    offer({});
    for (int i = 1; i < count; ++i) TryCandidate(a_.place + tried[i]);
}

// No descent from small vectors finds text that scrolls by more than a few rows at once.
void tInterDecision::TryPictureShift() {
    // Horizontal shifts are known for four bands of the height, vertical ones for four columns of
    // the width. In a picture 30 macroblocks high, row 20 has y = 320, and 320 / 4 / 30 is band 2.
    const int x = 4 * ctx_.shift.x[size_t(mb_.y / 4 / ctx_.mb_height)];
    const int y = 4 * ctx_.shift.y[size_t(mb_.x / 4 / ctx_.mb_width)];
    // The region may have moved in one direction only, so each is tried alone before both
    // together.
    for (const h264e_mv mv : {h264e_mv{0, y}, {x, 0}, {x, y}}) {
        if (mv != h264e_mv{} && !h264e_mv_differs(a_.vector_limit, mv, {}))
            TryCandidate(a_.place + mv);
    }
}

// The predicted vector costs no bits, so it may be a little worse than the skip vector.
void tInterDecision::TryPredicted(h264e_mv position) {
    // With a skip difference of 500 and a bias of 20, a difference of 515 is accepted, and its
    // cost is then 535.
    const int bias = a_.Rate(skip_ - position);
    uint16_t quarters[4];
    const int sad = a_.Sad16x16(quarters, position);
    if (sad <= best_sad_ + bias) {
        best_ = position;
        best_sad_ = sad;
        best_cost_ = sad + bias;
        a_.cost = uint16_t(sad);
    }
    // The quarters get the same bias. The motion field isn't touched here, unlike in TryCandidate.
    for (int k = 0; k < 4; ++k) {
        if (quarters[k] >= sad8_[k] + bias) continue;
        sad8_[k] = quarters[k];
        best8_[k] = position;
    }
}

void tInterDecision::TryCandidate(h264e_mv position) {
    uint16_t quarters[4];
    const int sad = a_.Sad16x16(quarters, position);
    // The rate counts twice: against a cost of 800, a difference of 740 wins with a rate of 24
    // (788), but not with 32 (804).
    const int cost = sad + 2 * a_.Rate(position - a_.predicted);
    if (cost < best_cost_) {
        best_ = position;
        best_sad_ = sad;
        best_cost_ = cost;
    }
    for (int k = 0; k < 4; ++k) {
        // Comes first to save the prediction, which can't help a quarter that is no better even
        // without its rate.
        if (quarters[k] >= sad8_[k]) continue;
        const int x = 8 * (k % 2), y = 8 * (k / 2);
        // The quarter's own prediction is used, as it would be sent with its own vector. What is
        // stored has no rate, so each newcomer must make up for its own in full.
        if (quarters[k] + 2 * a_.Rate(position - a_.Predict(x, y, 8, 8)) >= sad8_[k]) continue;
        sad8_[k] = quarters[k];
        best8_[k] = position;
        a_.Fill(x, y, 8, 8, position);  // the next quarter's prediction sees it
    }
}

// Adds up what belongs to one partition.
void FoldQuarters(h264e_mb_mode mode, const uint16_t* s, uint16_t* out) {
    // The quarters run left to right, then down: 0 and 1 are the upper half, 0 and 2 the left one.
    if (mode == h264e_mb_mode::P16x8) {
        const int top = s[0] + s[1], bottom = s[2] + s[3];
        out[0] = uint16_t(top);
        out[1] = uint16_t(bottom);
    } else if (mode == h264e_mb_mode::P8x16) {
        const int left = s[0] + s[2], right = s[1] + s[3];
        out[0] = uint16_t(left);
        out[1] = uint16_t(right);
    } else {
        std::copy_n(s, 4, out);
    }
}

void tInterDecision::ChoosePartitions() {
    a_.positions[0] = best_;
    const h264e_mv* q = best8_;
    const bool all_equal = q[0] == q[1] && q[0] == q[2] && q[0] == q[3];
    // A small difference isn't worth more vectors: at QP 30, anything up to 240 stays whole.
    if (8 * ctx_.rc.qp >= best_sad_ || !ctx_.params.partitions_enabled || all_equal) return;

    int total = 0, rate = 0;
    for (int k = 0; k < 4; ++k) {
        total += sad8_[k];
        rate += a_.Rate(q[k] - a_.Predict(8 * (k % 2), 8 * (k / 2), 8, 8));
    }
    if (total + rate >= best_sad_) return;
    // All four being equal was ruled out above, so the two halves really differ.
    if (q[0] == q[1] && q[2] == q[3]) {
        a_.mode = h264e_mb_mode::P16x8;
        a_.positions[0] = q[0];
        a_.positions[1] = q[2];
    } else if (q[0] == q[2] && q[1] == q[3]) {
        a_.mode = h264e_mb_mode::P8x16;
        a_.positions[0] = q[0];
        a_.positions[1] = q[1];
    } else if (total + 3 * rate < best_sad_) {
        // Four vectors must gain more. With 1000 for the whole and 800 for the quarters, a rate of
        // 60 passes (980), while 70 makes 1010 and the macroblock stays whole.
        a_.mode = h264e_mb_mode::P8x8;
        std::copy_n(q, 4, a_.positions);
    } else {
        return;
    }
    FoldQuarters(a_.mode, sad8_, a_.part_sad);
}

// False when the skip vector turned out to be the best, and good enough to test it once more.
bool tInterDecision::RefineWhole() {
    h264e_refwin& window = a_.Load(0, best_);
    window.ResetRanges();
    // A hasty search stops where the window's ranges end.
    const int reloads = ctx_.params.search_effort < 0 ? 0 : 3;
    const h264e_match match = ctx_.mbfunc->fullpel_refine(window, mb_.src_luma, uint16_t(best_sad_),
                                                          ctx_.rc.qp, a_.predicted, reloads);
    const h264e_mv found = RoundToSample(best_) + h264e_mv{4 * match.dx, 4 * match.dy};
    // The rate counts once here, but twice in TryCandidate. A full-sample candidate with
    // difference 740 and rate 24 entered with 788, so it passes with 764 even if the walk made no
    // step.
    const int cost = match.cost + a_.Rate(found - a_.predicted);
    bool reload = false;
    if (cost <= best_cost_) {
        best_ = found;
        best_sad_ = match.cost;
        best_cost_ = cost;
    } else {
        reload = true;
        // The walk gained nothing over the skip vector, and the test failed by its sum alone, not
        // by a single block. The walk may have moved the window, so it is loaded again.
        if (best_ == skip_ && 8 * a_.DcStep() > best_sad_ && !zero_.has_large_block &&
            zero_.has_large_sum) {
            a_.Load(0, skip_);
            return false;
        }
    }
    // BuildPrediction refines no window that has this flag, and the whole macroblock shall be
    // refined even if the walk ran out of range.
    window.edge_flag = false;
    best_ = h264e_clamp_mv(a_.vector_limit, reload, best_, a_.place);
    // Subpel refinement starts from the window, so it must not stay where the refused walk left
    // it.
    if (reload) a_.Load(0, best_);
    a_.positions[0] = best_;
    return true;
}

void tInterDecision::RefineParts() {
    const h264e_partitions parts(a_.mode);
    best_sad_ = 0;
    for (int p = 0; p < parts.count; ++p) {
        const int x = parts.x[p], y = parts.y[p];
        h264e_refwin& window = a_.Load(p, a_.positions[p], x, y);
        window.ResetRanges();
        const h264e_mv predicted = a_.Predict(8 * (p % 2), 8 * (p / 2), 8, 8);
        const int start_cost = a_.part_sad[p] + a_.Rate(a_.positions[p] - predicted);
        // The start cost serves as the bound and is capped to fit its 16 bits. Window places
        // include the partition's offset, so it is added to the prediction.
        const h264e_match match = ctx_.mbfunc->fullpel_refine_mv(
            parts.width, parts.height, window, a_.Source(x, y),
            uint16_t(std::min(start_cost, 65535)), predicted + h264e_mv{4 * x, 4 * y});
        const h264e_mv start = RoundToSample(a_.positions[p]);
        h264e_mv found = start + h264e_mv{4 * match.dx, 4 * match.dy};
        // A walk that doesn't pay for its vector is undone, back to the rounded start.
        bool reload = match.cost + a_.Rate(found - predicted) > start_cost;
        if (reload) found = start;
        found = h264e_clamp_mv(a_.vector_limit, reload, found, a_.place);
        if (reload) a_.Load(p, found, x, y);
        // The next partition's prediction reads this, so the partitions must be refined in order.
        a_.Fill(x, y, parts.width, parts.height, found);
        a_.positions[p] = found;
        best_sad_ += a_.part_sad[p];
    }
}

void tInterDecision::CompareWithIntra() {
    // TryCandidate doesn't update the cost, so a better difference found there or later comes in
    // here.
    a_.cost = std::min(a_.cost, uint16_t(best_sad_));
    if (ctx_.IsTwoPass()) {
        const uint32_t intra_est = h264e_intra_est(mb_, a_.cost);
        if (a_.cost <= intra_est) return;
        // The coding pass finds the real intra mode.
        a_.cost = uint16_t(intra_est);
        a_.mode = h264e_mb_mode::Intra16x16Vertical;
    } else if (a_.cost > 30 && h264e_intra_est(mb_, a_.cost - 30u) < a_.cost - 30u) {
        // Intra must look better by more than 30: against a cost of 400, an estimate of 369 gets
        // here, 370 doesn't. The test for more than 30 keeps the unsigned subtraction from
        // wrapping.
        const h264e_decision decision = h264e_intra_mode_decision(
            mb_, ReconAt(0, 0), ctx_.recon.Luma().pitch, uint32_t(a_.lambda), {a_.cost, a_.mode},
            ctx_.params.intra4x4_enabled, true);
        a_.cost = uint16_t(decision.cost);
        a_.mode = decision.mode;
    }
}

void tInterDecision::BuildPrediction() {
    if (!IsInter(a_.mode)) return;
    const h264e_partitions parts(a_.mode);
    uint16_t skip_sad[4];
    // Brings the skip differences into the shape of the partitions, so that both can be compared
    // one by one.
    FoldQuarters(a_.mode, skip_sad8_, skip_sad);
    for (int p = 0; p < parts.count; ++p) {
        h264e_mv position = a_.positions[p];
        // A partition whose walk ran out of range keeps its full-sample position.
        const bool can_refine = ctx_.params.subpel_enabled && !mb_.refwin[p].edge_flag;
        if (a_.mode != h264e_mb_mode::Skip && can_refine) {
            position =
                parts.count == 1 ? RefineWholeSubpel() : RefinePartSubpel(parts, p, skip_sad);
        }
        BuildPart(parts, p, position);
    }
    if (a_.mode == h264e_mb_mode::Skip) a_.cost = 0;
}

h264e_mv tInterDecision::RefineWholeSubpel() {
    const h264e_refwin& window = mb_.refwin[0];
    const h264e_match match =
        ctx_.mbfunc->subpel_refine16x16(mb_.src_luma, window.origin, window.plane->pitch, a_.cost);
    const h264e_mv sample{4 * window.x, 4 * window.y};
    const h264e_mv found = sample + h264e_mv{match.dx, match.dy};
    const int found_rate = a_.Rate(found - a_.predicted);
    // Between two samples their noise is averaged, which looks like a better match. A still picture
    // would be blurred so again and again.
    const int noise = int(zero_.sad) <= kPoorMatch ? match.cost / 16 : 0;
    // With 600 for the skip vector, a match of 560 with a rate of 20 counts as 10 + 560 + 35 = 605
    // and is refused.
    if (found_rate / 2 + match.cost + noise > int(zero_.sad)) {
        // Nothing found is worth its vector.
        const h264e_mv position = ctx_.rc.qp < kCheapVectorQp ? skip_ : a_.predicted;
        // BuildPart steps on from the window, so it has to be near the position returned.
        a_.Load(0, position);
        is_settled_ = true;
        a_.cost = uint16_t(zero_.sad);
        return position;
    }
    // The fraction must also make up for the longer vector compared with the full sample;
    // otherwise the cost stays as it was.
    if (found_rate + match.cost > a_.cost + a_.Rate(sample - a_.predicted)) return sample;
    a_.cost = match.cost;
    return found;
}

h264e_mv tInterDecision::RefinePartSubpel(const h264e_partitions& parts, int p,
                                          const uint16_t* skip_sad) {
    const int x = parts.x[p], y = parts.y[p];
    const h264e_refwin& window = mb_.refwin[p];
    const h264e_match match =
        ctx_.mbfunc->subpel_refine_part(parts.width, parts.height, a_.Source(x, y), window.origin,
                                        window.plane->pitch, a_.part_sad[p]);
    // Positions of partitions leave out their offset: window column 108 of a partition at 8 stands
    // for 4 * 100.
    const h264e_mv found{4 * (window.x - x) + match.dx, 4 * (window.y - y) + match.dy};
    const h264e_mv predicted = a_.Predict(x, y, parts.width, parts.height);
    // Both sides pay half of their rate, so a slightly worse match can win by its cheaper vector.
    if (match.cost + a_.Rate(found - predicted) / 2 <=
        skip_sad[p] + a_.Rate(skip_ - predicted) / 2) {
        a_.part_sad[p] = match.cost;
        return found;
    }
    a_.part_sad[p] = skip_sad[p];
    a_.Load(p, predicted, x, y);
    // BuildPart predicts the same vector again, so the difference to send is zero.
    return predicted;
}

void tInterDecision::BuildPart(const h264e_partitions& parts, int p, h264e_mv position) {
    const int x = parts.x[p], y = parts.y[p];
    h264e_refwin& window = mb_.refwin[p];
    StepToFloor(window, position + h264e_mv{4 * x, 4 * y});
    h264_qpel_table[4 * (position.y & 3) + (position.x & 3)](ReconAt(x, y), ctx_.recon.Luma().pitch,
                                                             window.origin, window.plane->pitch,
                                                             parts.width, parts.height);
    a_.positions[p] = position;
    // Must come before the next partition is built, as its own prediction depends on the vector
    // filled in below.
    mb_.mvd[p] =
        position - (parts.count == 1 ? a_.predicted : a_.Predict(x, y, parts.width, parts.height));
    a_.Fill(x, y, parts.width, parts.height, position);
}

void tInterDecision::MergeEqualParts() {
    if (!IsPartitioned(a_.mode)) return;
    const h264e_partitions parts(a_.mode);
    int total = 0;
    bool all_equal = true;
    for (int p = 0; p < parts.count; ++p) {
        total += a_.part_sad[p];
        all_equal &= a_.positions[p] == a_.positions[0];
    }
    // Replaces the cost of the whole macroblock by what the partitions came to.
    a_.cost = uint16_t(total);
    if (!all_equal) return;
    a_.mode = h264e_mb_mode::P16x16;
    // One vector does for equal parts, and the samples already built stay right. The difference is
    // taken anew, because the first partition's was against its own prediction, not the whole
    // macroblock's.
    mb_.mvd[0] = a_.positions[0] - a_.predicted;
}

}  // namespace

// Needs a reference picture in ctx. Besides the result, it leaves the vector differences in mb and
// the vectors in the motion field.
h264e_decision h264e_mb_inter_decision(h264e_context& ctx, h264e_mb_context& mb) {
    return tInterDecision(ctx, mb).Run();
}
