/*
 * Tries to replace a macroblock's single 16x16 vector with one for each partition. The quarter
 * sums at the start position suggest a split, then each partition gets its own full-sample search,
 * and the split is adopted only if it beats the whole block by a margin that includes vector
 * rates. Until that last test `a.mode` and `a.cost` stay as they were.
 */
#include <algorithm>

#include "vcodec/h264/search/inter_analysis.h"

namespace {

// The split whose parts differ most, if they differ enough; P16x16 for none. Adds up the quarters'
// sums for its partitions.
h264e_mb_mode ChooseSplit(uint16_t* s, int threshold) {
    const int top = s[0] + s[1], bottom = s[2] + s[3], left = s[0] + s[2], right = s[1] + s[3];
    const int rows = std::max(top, bottom), columns = std::max(left, right);
    const int diagonals = std::max(s[0] + s[3], s[1] + s[2]);
    // The two sums of a pair always add up to the same total, so the larger maximum marks the more
    // uneven split. Quarters 900, 800, 200, 100 give rows 1700, columns 1100 and diagonals 1000:
    // P16x8, with 1700 and 300 left in s[0] and s[1].
    if (rows > columns && rows > diagonals) {
        if (rows <= threshold) return h264e_mb_mode::P16x16;
        s[0] = uint16_t(top);
        s[1] = uint16_t(bottom);
        return h264e_mb_mode::P16x8;
    }
    if (rows < columns && columns > diagonals) {
        if (columns <= threshold) return h264e_mb_mode::P16x16;
        s[0] = uint16_t(left);
        s[1] = uint16_t(right);
        return h264e_mb_mode::P8x16;
    }
    const bool stands_out = rows < diagonals / 2 && columns < diagonals / 2;
    return stands_out && diagonals > threshold ? h264e_mb_mode::P8x8 : h264e_mb_mode::P16x16;
}

}  // namespace

void h264e_mb_split_search(h264e_inter_analysis& a) {
    // A copy, because the loop overwrites positions[0] and the final comparison still needs the
    // start.
    const h264e_mv start = a.positions[0];

    const int sad16 = a.Sad16x16(a.part_sad, start);
    a.mb.refwin[0].edge_flag = false;
    const h264e_mb_mode mode = ChooseSplit(a.part_sad, 2 * a.DcStep());
    // At QP 30 a sum of 300 or less isn't worth splitting.
    if (mode == h264e_mb_mode::P16x16 || 10 * a.ctx.rc.qp >= sad16) return;

    const h264e_partitions parts(mode);
    const int w = parts.width, h = parts.height;
    int rate = 0, total = 0;
    h264e_mv current = start;  // each partition starts where the one before it ended
    for (int p = 0; p < parts.count; ++p) {
        const int x = parts.x[p], y = parts.y[p];
        h264e_refwin& window = a.Load(p, current, x, y);
        window.ResetRanges();
        const h264e_mv predicted = a.Predict(x, y, w, h);
        const int start_rate = a.Rate(current - a.predicted);
        const h264e_match match = a.ctx.mbfunc->fullpel_refine_mv(
            w, h, window, a.Source(x, y), a.part_sad[p], predicted + h264e_mv{4 * x, 4 * y});
        // Vectors count quarter samples and the match counts full ones, hence the rounding and the
        // factor 4.
        current = RoundToSample(current);
        const h264e_mv found = current + h264e_mv{4 * match.dx, 4 * match.dy};
        const int found_rate = a.Rate(found - predicted);

        // The new position must win with its rate included: 480 + 25 doesn't beat 500, and a tie
        // keeps the start.
        bool reload = a.part_sad[p] <= match.cost + found_rate;
        if (reload) {
            rate += start_rate;
        } else {
            rate += found_rate;
            a.part_sad[p] = match.cost;
            current = found;
        }
        current = h264e_clamp_mv(a.vector_limit, reload, current, a.place);
        // Loads for the final vector, so it has to follow the clamp.
        if (reload || window.edge_flag) {
            a.Load(p, current, x, y);
            window.edge_flag = false;
        }
        a.positions[p] = current;
        a.Fill(x, y, w, h, current);
        total += a.part_sad[p];
    }

    const bool all_equal = std::all_of(a.positions, a.positions + parts.count,
                                       [&](h264e_mv v) { return v == a.positions[0]; });
    const int rate16 = a.Rate(start - a.predicted);
    // The rate weighs three times on the split side. With 2000 + 20 for the whole block and a
    // total of 1800, a rate of 50 gives 1960 and is accepted, while 70 gives 2020 and is refused.
    // By then `a.positions` and `a.part_sad` already hold the partitions' values.
    if (all_equal || sad16 + rate16 <= 3 * rate + total + 10) return;
    a.mode = mode;
    a.cost = uint16_t(total);
}
