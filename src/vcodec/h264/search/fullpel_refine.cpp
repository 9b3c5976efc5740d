/*
 * Moves a search window one full sample at a time towards the smallest difference, until no step
 * pays for its distance from the predicted vector. Walk holds the loop and is given the difference
 * function: Refine passes a 16x16 kernel with a penalty that follows the QP, RefinePartition a sum
 * of 8x8 kernels with a fixed penalty. The exported functions pick the plain or the SSE2 kernel.
 * The caller's window itself is moved, so it ends at the place that the returned steps lead to.
 */
#include "vcodec/h264/search/fullpel_refine.h"

#include <bit>
#include <cstdlib>

#include "vcodec/h264/search/sad.h"

namespace {

// Indexed by QP; where the entry is 0, distance is free and the base alone counts.
constexpr uint8_t kFullpelLambda[52] = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 4, 4, 5, 5,
};

// Grows with the binary digits of the distance: at QP 40 a distance of 5 costs 2 * 3 + 10 = 16.
struct tPenalty {
    uint32_t per_digit, base;

    uint32_t operator()(int distance) const {
        return per_digit * uint32_t(std::bit_width(uint32_t(std::abs(distance)))) + base;
    }
};

// The values index h264e_cross_sad, so their order must match the kernels' results.
enum tDirection { kLeft, kUp, kRight, kDown, kStay };

template <class CrossSad>
h264e_match Walk(h264e_refwin& w, uint32_t bound, h264e_mv predicted, tPenalty penalty, int reloads,
                 CrossSad cross_sad) {
    // From quarter samples to the nearest full one: 6 becomes 2, -6 becomes -1.
    const int wanted_x = (predicted.x + 2) >> 2, wanted_y = (predicted.y + 2) >> 2;
    const int start_x = w.x, start_y = w.y;
    uint32_t best = bound;
    w.edge_flag = false;
    for (;;) {
        const h264e_cross_sad sad = cross_sad(w.origin, w.plane->pitch);
        tDirection direction = kStay;
        // What wins sets the mark without its penalty.
        const auto consider = [&](tDirection to, int distance) {
            // Each win lowers the mark, so the walk must end. With a penalty of 16 and a mark of
            // 1000, 980 up wins; then 970 to the left makes 986 and loses to 980.
            if (sad[to] + penalty(distance) >= best) return;
            best = sad[to];
            direction = to;
        };
        // The distance is the one after the step, along the axis of the step.
        consider(kUp, w.y - wanted_y - 1);
        consider(kLeft, w.x - wanted_x - 1);
        consider(kRight, w.x - wanted_x + 1);
        consider(kDown, w.y - wanted_y + 1);

        uint8_t left_in_range = 0;
        switch (direction) {
            case kUp:
                left_in_range = --w.range_up;
                ++w.range_down;
                h264e_refwin_step(w, 0, -1);
                break;
            case kLeft:
                left_in_range = --w.range_left;
                ++w.range_right;
                h264e_refwin_step(w, -1, 0);
                break;
            case kRight:
                left_in_range = --w.range_right;
                ++w.range_left;
                h264e_refwin_step(w, 1, 0);
                break;
            case kDown:
                left_in_range = --w.range_down;
                ++w.range_up;
                h264e_refwin_step(w, 0, 1);
                break;
            case kStay:
                return {uint16_t(best), int8_t(w.x - start_x), int8_t(w.y - start_y)};
        }
        if (left_in_range > 0) continue;
        // The step is already made, so window and difference agree here.
        if (reloads-- <= 0) {
            w.edge_flag = true;
            return {uint16_t(best), int8_t(w.x - start_x), int8_t(w.y - start_y)};
        }
        // The start stays as it was, so the returned steps also count those before a reload.
        h264e_refwin_load(w, 4 * w.x, 4 * w.y);
        w.ResetRanges();
    }
}

template <h264e_cross_sad Sad16x16(const uint8_t*, const uint8_t*, int)>
h264e_match Refine(h264e_refwin& window, const uint8_t* current, uint16_t bound, int32_t qp,
                   h264e_mv predicted, int32_t reloads) {
    const tPenalty penalty{2u * kFullpelLambda[qp], uint32_t(qp / 4)};
    return Walk(
        window, bound, predicted, penalty, reloads,
        [current](const uint8_t* origin, int pitch) { return Sad16x16(current, origin, pitch); });
}

template <h264e_cross_sad Sad8x8(const uint8_t*, const uint8_t*, int)>
h264e_match RefinePartition(int32_t width, int32_t height, h264e_refwin& window,
                            const uint8_t* current, uint16_t bound, h264e_mv predicted) {
    // The window's place includes the partition's offset, so the predicted position must too.
    return Walk(window, bound, predicted, {2, 0}, 0, [=](const uint8_t* origin, int pitch) {
        h264e_cross_sad sum{};
        for (int y = 0; y < height; y += 8) {
            for (int x = 0; x < width; x += 8) {
                // The source macroblock has a pitch of 16; width and height are multiples of 8.
                const h264e_cross_sad part =
                    Sad8x8(current + 16 * y + x, origin + pitch * y + x, pitch);
                for (size_t i = 0; i < 4; ++i) sum[i] += part[i];
            }
        }
        return sum;
    });
}

}  // namespace

h264e_match h264e_fullpel_refine_plain(h264e_refwin& window, const uint8_t* current, uint16_t bound,
                                       int32_t qp, h264e_mv predicted, int32_t reloads) {
    return Refine<h264e_cross_sad16x16_plain>(window, current, bound, qp, predicted, reloads);
}

h264e_match h264e_fullpel_refine_sse2(h264e_refwin& window, const uint8_t* current, uint16_t bound,
                                      int32_t qp, h264e_mv predicted, int32_t reloads) {
    return Refine<h264e_cross_sad16x16_sse2>(window, current, bound, qp, predicted, reloads);
}

h264e_match h264e_fullpel_refine_mv_plain(int32_t width, int32_t height, h264e_refwin& window,
                                          const uint8_t* current, uint16_t bound,
                                          h264e_mv predicted) {
    return RefinePartition<h264e_cross_sad8x8_plain>(width, height, window, current, bound,
                                                     predicted);
}

h264e_match h264e_fullpel_refine_mv_sse2(int32_t width, int32_t height, h264e_refwin& window,
                                         const uint8_t* current, uint16_t bound,
                                         h264e_mv predicted) {
    return RefinePartition<h264e_cross_sad8x8_sse2>(width, height, window, current, bound,
                                                    predicted);
}
