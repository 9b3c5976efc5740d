/*
 * Predicts vectors from the blocks to the left, above and above right, with the one above left
 * standing in for the last. The field holds one vector per 8x8 block, so steps in it are blocks,
 * not samples, and intra blocks are known by the x of kIntraMv.
 */
#include "vcodec/h264/search/mv_prediction.h"

namespace {

int Median(int a, int b, int c) {
    // For 3, -1 and 7 this is max(-1, min(3, 7)) = 3.
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

}  // namespace

h264e_mv h264e_predict_mv(const h264e_mv_field& field, int x, int y, int width, int height,
                          uint8_t missing) {
    const bool at_left = (x & 8) == 0, at_top = (y & 8) == 0;
    const bool at_right = (x & 8) + width == 16;
    const h264e_mv* block = field.At(x, y);
    const h264e_mv* above = block - field.Pitch();

    // An intra neighbour counts like a missing one, but keeps the block above left from standing in
    // for it.
    const auto read = [](bool exists, const h264e_mv* mv) { return exists ? *mv : kIntraMv; };
    const bool has_left = !at_left || !(missing & kMissingLeft);
    const bool has_top = !at_top || !(missing & kMissingTop);
    // At the right edge of the lower half, the block above right belongs to a macroblock that
    // comes later, so it never counts. Away from the right edge it lies in the same macroblock as
    // the block above.
    const bool has_top_right = at_right ? at_top && !(missing & kMissingTopRight) : has_top;
    const bool has_top_left =
        at_left ? !(missing & (at_top ? kMissingTopLeft : kMissingLeft)) : has_top;

    h264e_mv a = read(has_left, block - 1);
    h264e_mv b = read(has_top, above);
    h264e_mv c = has_top_right ? above[width / 8] : read(has_top_left, above - 1);
    const bool use_a = a.x != kIntraMv.x, use_b = b.x != kIntraMv.x, use_c = c.x != kIntraMv.x;

    // Halves look at one neighbour first: the upper one above, the lower one left, the left one
    // left, the right one above right. If that is unusable, they fall through to the median.
    if (width == 16 && height == 8) {
        if (at_top && use_b) return b;
        if (!at_top && use_a) return a;
    } else if (width == 8 && height == 16) {
        if (at_left && use_a) return a;
        if (!at_left && use_c) return c;
    }
    // A single usable neighbour is taken as it is. Otherwise unusable ones count as zero: x of 8
    // and 4 with the third missing gives 4.
    if (use_a + use_b + use_c == 1) return use_a ? a : use_b ? b : c;
    if (!use_a) a = {};
    if (!use_b) b = {};
    if (!use_c) c = {};
    return {Median(a.x, b.x, c.x), Median(a.y, b.y, c.y)};
}

h264e_mv h264e_pskip_mv(const h264e_mv_field& field, int x, int y, uint8_t missing,
                        h264e_mv predicted) {
    if (missing & (kMissingLeft | kMissingTop)) return {};
    const h264e_mv* block = field.At(x, y);
    if (block[-1] == h264e_mv{} || block[-field.Pitch()] == h264e_mv{}) return {};
    return predicted;
}

h264e_mv h264e_neighbour_mv(const h264e_mv_field& field, int x, int y, uint8_t missing, int dx,
                            int dy) {
    // The offset has to point left or up: with dy zero the left macroblock is checked, with any
    // other dy the row above.
    const uint8_t needed = dy == 0   ? kMissingLeft
                           : dx == 0 ? kMissingTop
                           : dx > 0  ? kMissingTopRight
                                     : kMissingTopLeft;
    if (missing & needed) return {};
    const h264e_mv mv = *field.At(x + dx, y + dy);
    return mv.x == kIntraMv.x ? h264e_mv{} : mv;
}
