/*
 * Smooths block edges one line of samples at a time, in integer arithmetic. The two kernels walk
 * along an edge and look up each line's segment strength: 4 selects the strong filter, 1 to 3 the
 * one limited by tc0, and 0 leaves the line alone. h264e_deblock_plane supplies edges, strengths
 * and limits, so the strengths must be in the context beforehand. Filtering is in place, so later
 * edges read what earlier ones wrote.
 */
#include <algorithm>
#include <cstdlib>

#include "vcodec/h264/coder/deblock_plane.h"

namespace {

using tLimits = h264e_deblock_limits;

int Limit(int value, int limit) {
    return std::clamp(value, -limit, limit);
}

bool IsFiltered(const uint8_t* q, ptrdiff_t step, const tLimits& limits) {
    // The tests are strict, so an alpha or beta of 0 filters nothing. A larger difference counts
    // as picture content and stays.
    return std::abs(q[-step] - q[0]) < limits.alpha &&
           std::abs(q[-2 * step] - q[-step]) < limits.beta &&
           std::abs(q[step] - q[0]) < limits.beta;
}

// One line across an edge; `step` leads away from it on the q side.
void FilterLuma(uint8_t* q, ptrdiff_t step, const tLimits& limits, int tc0) {
    if (!IsFiltered(q, step, limits)) return;
    const int p0 = q[-step], p1 = q[-2 * step], p2 = q[-3 * step];
    const int q0 = q[0], q1 = q[step], q2 = q[2 * step];
    // Each smooth side widens the limit for p0 and q0 by one, while p1 and q1 keep to tc0. With 60
    // on the p side, 68 on the q side and tc0 1, tc becomes 3 and the inner samples 61 63 65 67.
    int tc = tc0;
    if (std::abs(p2 - p0) < limits.beta) {
        ++tc;
        // Needs no Clip1, as the result lies between p1 and a mean of other samples.
        q[-2 * step] = uint8_t(p1 + Limit((p2 + ((p0 + q0 + 1) >> 1) - 2 * p1) >> 1, tc0));
    }
    if (std::abs(q2 - q0) < limits.beta) {
        ++tc;
        q[step] = uint8_t(q1 + Limit((q2 + ((p0 + q0 + 1) >> 1) - 2 * q1) >> 1, tc0));
    }
    const int delta = Limit((4 * (q0 - p0) + (p1 - q1) + 4) >> 3, tc);
    q[-step] = Clip1(p0 + delta);
    q[0] = Clip1(q0 - delta);
}

void FilterLumaStrong(uint8_t* q, ptrdiff_t step, const tLimits& limits) {
    if (!IsFiltered(q, step, limits)) return;
    const int p0 = q[-step], p1 = q[-2 * step], p2 = q[-3 * step], p3 = q[-4 * step];
    const int q0 = q[0], q1 = q[step], q2 = q[2 * step], q3 = q[3 * step];
    const bool is_smooth = std::abs(p0 - q0) < (limits.alpha >> 2) + 2;
    if (is_smooth && std::abs(p2 - p0) < limits.beta) {
        // The weights add up to 8 or 4, so results fit a byte. Flat sides of 60 and 68 become 60
        // 61 62 63 65 66 67 68 if alpha is at least 28.
        q[-step] = uint8_t((p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
        q[-2 * step] = uint8_t((p2 + p1 + p0 + q0 + 2) >> 2);
        q[-3 * step] = uint8_t((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
    } else {
        q[-step] = uint8_t((2 * p1 + p0 + q1 + 2) >> 2);
    }
    if (is_smooth && std::abs(q2 - q0) < limits.beta) {
        q[0] = uint8_t((q2 + 2 * q1 + 2 * q0 + 2 * p0 + p1 + 4) >> 3);
        q[step] = uint8_t((q2 + q1 + q0 + p0 + 2) >> 2);
        q[2 * step] = uint8_t((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
    } else {
        q[0] = uint8_t((2 * q1 + q0 + p1 + 2) >> 2);
    }
}

void FilterChroma(uint8_t* q, ptrdiff_t step, const tLimits& limits, int tc) {
    if (!IsFiltered(q, step, limits)) return;
    const int delta = Limit((4 * (q[0] - q[-step]) + (q[-2 * step] - q[step]) + 4) >> 3, tc);
    q[-step] = Clip1(q[-step] + delta);
    q[0] = Clip1(q[0] - delta);
}

void FilterChromaStrong(uint8_t* q, ptrdiff_t step, const tLimits& limits) {
    if (!IsFiltered(q, step, limits)) return;
    const int p0 = q[-step], p1 = q[-2 * step], q0 = q[0], q1 = q[step];
    q[-step] = uint8_t((2 * p1 + p0 + q1 + 2) >> 2);
    q[0] = uint8_t((2 * q1 + q0 + p1 + 2) >> 2);
}

// Whole edges, 16 luma or 8 chroma samples long. `step` crosses the edge, `along` follows it.
struct tPlainLuma {
    static constexpr int kSize = 16;
    static void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* bs,
                     const tLimits& limits) {
        for (int i = 0; i < 16; ++i, q += along) {
            const int strength = bs[i / 4];
            if (strength == 4)
                FilterLumaStrong(q, step, limits);
            else if (strength > 0)
                FilterLuma(q, step, limits, limits.tc0[strength - 1]);
        }
    }
};

struct tPlainChroma {
    static constexpr int kSize = 8;
    static void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* bs,
                     const tLimits& limits) {
        for (int i = 0; i < 8; ++i, q += along) {
            // A segment covers 2 chroma samples. The limit gets its 1 here because FilterChroma
            // has no smooth sides to widen it.
            const int strength = bs[i / 2];
            if (strength == 4)
                FilterChromaStrong(q, step, limits);
            else if (strength > 0)
                FilterChroma(q, step, limits, limits.tc0[strength - 1] + 1);
        }
    }
};

}  // namespace

void h264e_deblock_luma_plain(h264e_context& ctx) {
    h264e_deblock_plane<tPlainLuma>(ctx, ctx.recon.Luma()).Run();
}

void h264e_deblock_chroma_plain(h264e_context& ctx) {
    h264e_deblock_plane<tPlainChroma>(ctx, ctx.recon.Cb()).Run();
    h264e_deblock_plane<tPlainChroma>(ctx, ctx.recon.Cr()).Run();
}
