#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "vcodec/h264/coder/deblock_tables.h"
#include "vcodec/h264/context.h"

// What an edge's QP allows.
struct h264e_deblock_limits {
    int alpha, beta;
    const uint8_t* tc0;
};

// Filters a plane, macroblock by macroblock and edge by edge. The kernel filters one edge: 16
// samples of luma or 8 of chroma, which is its kSize. `step` crosses the edge, `along` follows it:
//     static void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* strengths,
//                      const h264e_deblock_limits& limits);
template <class Kernel>
class h264e_deblock_plane {
public:
    h264e_deblock_plane(const h264e_context& ctx, const h264e_plane& plane)
        : ctx_(ctx), plane_(plane) {}

    void Run() {
        int index = 0;
        for (int row = 0; row < ctx_.mb_height; ++row) {
            for (int column = 0; column < ctx_.mb_width; ++column) Macroblock(index++, column, row);
        }
    }

private:
    static constexpr bool kIsLuma = Kernel::kSize == 16;

    int Qp(int index) const {
        const uint8_t qp = ctx_.mb_qp[size_t(index)];
        return kIsLuma ? qp : kChromaQp[qp];
    }

    void Edge(uint8_t* q, ptrdiff_t step, ptrdiff_t along, const uint8_t* bs, int qp) {
        uint32_t strengths;
        std::memcpy(&strengths, bs, 4);
        if (strengths == 0 || qp < kFirstDeblockedQp) return;
        const int i = qp - kFirstDeblockedQp;
        Kernel::Edge(q, step, along, bs, {kDeblockAlpha[i], kDeblockBeta[i], kDeblockTc0[i]});
    }

    void Macroblock(int index, int column, int row) {
        const h264e_edge_strengths& bs = ctx_.mb_bs[size_t(index)];
        constexpr h264e_edge_strengths kNone{};
        if (std::memcmp(&bs, &kNone, sizeof bs) == 0) return;
        uint8_t* at = plane_.At(Kernel::kSize * column, Kernel::kSize * row);
        const ptrdiff_t pitch = plane_.pitch;
        const int qp = Qp(index);
        // Chroma has every second of luma's edges, at half the distance.
        constexpr int kNextEdge = kIsLuma ? 1 : 2;

        if (column > 0) Edge(at, 1, pitch, bs.vertical[0], (Qp(index - 1) + qp + 1) >> 1);
        for (int e = kNextEdge; e < 4; e += kNextEdge) {
            Edge(at + 4 * e / kNextEdge, 1, pitch, bs.vertical[e], qp);
        }
        if (row > 0)
            Edge(at, pitch, 1, bs.horizontal[0], (Qp(index - ctx_.mb_width) + qp + 1) >> 1);
        for (int e = kNextEdge; e < 4; e += kNextEdge) {
            Edge(at + 4 * e / kNextEdge * pitch, pitch, 1, bs.horizontal[e], qp);
        }
    }

    const h264e_context& ctx_;
    const h264e_plane& plane_;
};
