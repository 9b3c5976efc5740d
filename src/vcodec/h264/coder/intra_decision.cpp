/*
 * Picks a macroblock's intra mode by the sum of absolute differences plus a fixed charge scaled by
 * lambda. The 16x16 modes run first and predict from the reconstruction; the sixteen 4x4 blocks
 * follow on request and predict from a scratch copy of the source. The cost to beat passes through
 * both stages, and a tie leaves the earlier choice in place. What doesn't fit in the returned
 * decision goes into the macroblock context.
 */
#include "vcodec/h264/coder/intra_decision.h"

#include <cstring>

#include "vcodec/h264/coder/intra_prediction.h"
#include "vcodec/h264/coder/sse2.h"

namespace {

uint32_t Sad16x16(const uint8_t* a, const uint8_t* b) {
    __m128i sum = _mm_setzero_si128();
    for (int i = 0; i < 256; i += 16)
        sum = _mm_add_epi32(sum, _mm_sad_epu8(Load16(a + i), Load16(b + i)));
    return WholeSum(sum);
}

h264e_decision Try16x16(h264e_mb_context& mb, const uint8_t* recon, int pitch, uint32_t lambda,
                        h264e_decision best) {
    // Each trial writes to the buffer that best_pred doesn't name, and only a win flips the index,
    // so the best prediction survives later trials without a copy.
    const auto consider = [&](h264e_mb_mode mode, auto predict) {
        uint8_t* prediction = mb.pred_luma[mb.best_pred ^ 1];
        predict(prediction);
        const uint32_t cost = Sad16x16(mb.src_luma, prediction) + 5 * lambda;
        if (cost >= best.cost) return;
        best = {cost, mode};
        mb.chroma_pred_mode = uint8_t(mode);
        mb.best_pred ^= 1;
    };
    if (!(mb.missing & kMissingTop)) {
        consider(h264e_mb_mode::Intra16x16Vertical,
                 [&](uint8_t* out) { h264e_pred16x16_v(out, recon, pitch); });
    }
    if (!(mb.missing & kMissingLeft)) {
        consider(h264e_mb_mode::Intra16x16Horizontal,
                 [&](uint8_t* out) { h264e_pred16x16_h(out, recon, pitch); });
    }
    consider(h264e_mb_mode::Intra16x16Dc,
             [&](uint8_t* out) { h264e_pred16x16_dc(out, recon, pitch, mb.missing); });
    if (!(mb.missing & (kMissingLeft | kMissingTop | kMissingTopLeft))) {
        consider(h264e_mb_mode::Intra16x16Plane,
                 [&](uint8_t* out) { h264e_pred16x16_plane(out, recon, pitch); });
    }
    return best;
}

// Bit m: mode m has the neighbours it needs, for the macroblock's blocks at its edges.
uint32_t AllowedModes(uint8_t missing) {
    // The masks stack: with left and top both missing, only bit 2, the DC mode, is left. No mask
    // clears that bit, so a block always has a candidate.
    uint32_t modes = 0x1FF;
    if (missing & kMissingLeft) modes &= 1 << 0 | 1 << 2 | 1 << 3 | 1 << 7;
    if (missing & kMissingTop) modes &= 1 << 1 | 1 << 2 | 1 << 8;
    if (missing & kMissingTopRight) modes &= ~(1u << 3 | 1u << 7);
    if (missing & kMissingTopLeft) modes &= ~(1u << 4 | 1u << 5 | 1u << 6);
    return modes;
}

// Chooses a mode for every 4x4 block, with the source in place of what isn't reconstructed yet.
uint32_t Choose4x4Modes(h264e_mb_context& mb, const uint8_t* recon, int pitch) {
    constexpr int kPitch = 32;
    alignas(16) uint8_t guess[17 * kPitch + 16];
    // One row and 16 bytes in, which leaves room for the row above and the column on the left.
    // Missing neighbours stay uninitialised, so the flags given to the edges must keep them from
    // being read.
    uint8_t* block0 = guess + kPitch + 16;
    if (!(mb.missing & kMissingTop)) std::memcpy(block0 - kPitch, recon - pitch, 16);
    if (!(mb.missing & kMissingTopLeft)) block0[-kPitch - 1] = recon[-pitch - 1];
    for (int y = 0; y < 16; ++y) {
        if (!(mb.missing & kMissingLeft)) block0[y * kPitch - 1] = recon[y * pitch - 1];
        std::memcpy(block0 + y * kPitch, mb.src_luma + 16 * y, 16);
    }

    const uint32_t allowed = AllowedModes(mb.missing);
    uint32_t total = 0;
    for (int block = 0; block < 16; ++block) {
        const int row = block / 4, column = block % 4;
        const bool has_left = column > 0 || !(mb.missing & kMissingLeft);
        const bool has_top = row > 0 || !(mb.missing & kMissingTop);
        const bool has_corner =
            row > 0 || column > 0 ? has_left && has_top : !(mb.missing & kMissingTopLeft);
        const uint8_t* at = block0 + 4 * (row * kPitch + column);
        const h264e_edges4x4 edges(at, kPitch, has_left, has_top, has_corner, column < 3);

        alignas(16) uint8_t source[16];
        for (int y = 0; y < 4; ++y) std::memcpy(source + 4 * y, at + y * kPitch, 4);
        const __m128i wanted = Load16(source);

        // Blocks whose upper right neighbour comes after them.
        const bool lacks_top_right = column == 3 || (row & column & 1);
        // Modes 3 and 7 are the ones that read the upper right. Row 1, column 1 loses them because
        // the block at row 0, column 2 is coded later; row 2, column 1 can keep them.
        const uint32_t modes = lacks_top_right ? allowed & ~(1u << 3 | 1u << 7) : allowed;
        // Above the largest difference of a 4x4 block, 16 * 255 = 4080, so the first mode tried
        // always sets an entry.
        uint32_t best = 65535;
        for (int mode = 0; mode < 9; ++mode) {
            if (!(modes >> mode & 1)) continue;
            alignas(16) uint8_t prediction[16];
            h264e_intra4x4_pred_table[mode](prediction, edges);
            const uint32_t cost = WholeSum(_mm_sad_epu8(wanted, Load16(prediction)));
            if (cost >= best) continue;
            best = cost;
            mb.intra4x4_modes[block] = uint8_t(mode);
        }
        total += best;
    }
    return total;
}

}  // namespace

h264e_decision h264e_intra_mode_decision(h264e_mb_context& mb, const uint8_t* recon, int pitch,
                                         uint32_t lambda, h264e_decision best, bool try_intra4x4,
                                         bool chroma_dc_on_4x4) {
    best = Try16x16(mb, recon, pitch, lambda, best);
    if (!try_intra4x4) return best;

    // Charged once for the macroblock. At lambda 4 it is 832 against 20 for a 16x16 mode, so the
    // blocks must save more than 812 in differences to beat one.
    const uint32_t cost = Choose4x4Modes(mb, recon, pitch) + 208 * lambda;
    if (best.cost <= cost) return best;
    if (chroma_dc_on_4x4) mb.chroma_pred_mode = uint8_t(h264e_mb_mode::Intra16x16Dc);
    return {cost, h264e_mb_mode::Intra4x4};
}
