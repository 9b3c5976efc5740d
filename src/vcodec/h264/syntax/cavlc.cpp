/*
 * Writes macroblocks as CAVLC syntax: skip run, type, prediction, coded block pattern, QP change,
 * then luma and chroma residuals. What later macroblocks need to know is kept in a left edge and
 * one top edge per macroblock column, which hold 4x4 modes and numbers of levels. These are read
 * as predictions and overwritten along the way, so macroblocks must come in coding order, and
 * skipped ones have to pass through here too. In the edges a number of levels is stored plus 1,
 * leaving 0 for a missing neighbour.
 */
#include "vcodec/h264/syntax/cavlc.h"

#include <bit>
#include <cstdlib>

#include "vcodec/h264/coder/sse2.h"
#include "vcodec/h264/syntax/cavlc_tables.h"

namespace {

constexpr int kChromaDc = 4;  // the capacity tells it from other blocks

// A bit for each level before `end` that isn't zero.
uint32_t NonZero(const int16_t* levels, int end) {
    // Callers that leave out the DC level can pass -1, which would be an invalid shift below.
    if (end <= 0) return 0;
    const __m128i zero = _mm_setzero_si128();
    const __m128i zeros = _mm_packs_epi16(_mm_cmpeq_epi16(Load16(levels), zero),
                                          _mm_cmpeq_epi16(Load16(levels + 8), zero));
    return ~uint32_t(_mm_movemask_epi8(zeros)) & ((1u << end) - 1);
}

void Put(h264e_bitstream& bs, h264e_code code) {
    bs.Put(code.bits, code.code);
}

const h264e_code* CoeffTokenTable(int left, int top) {
    const int sum = left + top;
    // With 3 levels on the left and 4 on top, 4 + 5 = 9 gives 5, which stands for 4 expected
    // levels and selects table 2. If one neighbour is missing, the sum is already the other one's
    // number plus 1.
    const int expected = left == 0 || top == 0 ? sum : (sum + 1) >> 1;  // levels + 1
    return kCoeffToken[expected <= 2 ? 0 : expected <= 4 ? 1 : expected <= 8 ? 2 : 3];
}

// A level that is written with a prefix of zeros and a suffix.
void PutLevel(h264e_bitstream& bs, uint32_t code, uint32_t suffix_length) {
    if (suffix_length == 0) {
        // The code itself is the number of zeros before the 1.
        if (code < 14) {
            bs.Put(code + 1, 1);
            return;
        }
        if (code < 30) {
            // Fourteen zeros, a 1 and four bits for codes 14 to 29.
            bs.Put(19, 1u << 4 | (code - 14));
            return;
        }
        code -= 30;
    } else {
        // Code 13 with a suffix of 2 bits has a prefix of 3 zeros, a 1 and the suffix 01: 000101.
        if (code < 15u << suffix_length) {
            const uint32_t suffix = code & ((1u << suffix_length) - 1);
            bs.Put((code >> suffix_length) + 1 + suffix_length, 1u << suffix_length | suffix);
            return;
        }
        code -= 15u << suffix_length;
    }
    bs.Put(16, 1);
    bs.Put(12, code);  // which is enough from kMinQp on
}

void PutLevels(h264e_bitstream& bs, const int16_t* levels, int total, int ones) {
    uint32_t suffix_length = total > 10 && ones < 3 ? 1 : 0;
    for (int i = ones; i < total; ++i) {
        const int level = levels[i];
        // Interleaves the signs: 1, -1, 2, -2 become 0, 1, 2, 3.
        uint32_t code = 2 * uint32_t(std::abs(level)) - (level > 0 ? 2 : 1);
        // The first one is known to be larger than 1 if it could have been a trailing one.
        if (i == ones && ones < 3) code -= 2;
        PutLevel(bs, code, suffix_length);

        if (suffix_length == 0) suffix_length = 1;
        // The suffix grows with the levels seen so far. It may go from 0 straight to 2: a first
        // level of 5 raises it to 1 and then exceeds 3.
        if (suffix_length < 6 && std::abs(level) > 3 << (suffix_length - 1)) ++suffix_length;
    }
}

void PutIntra4x4Modes(h264e_mb_context& mb, h264e_cavlc_edge& top) {
    int8_t* left_modes = mb.cavlc.left.intra4x4_modes;
    int8_t* top_modes = top.intra4x4_modes;
    for (int k = 0; k < 16; ++k) {
        // Swaps bits 1 and 2 of k, so k = 2 is block 4, the start of the second row, and k = 4 is
        // block 2.
        const int block = (k & 9) | (k & 4) >> 1 | (k & 2) << 1;  // quadrant by quadrant
        int8_t& left = left_modes[block >> 2];
        int8_t& above = top_modes[block & 3];
        const int smaller = std::min(left, above);
        // A negative neighbour makes the prediction mode 2.
        const int predicted = smaller < 0 ? 2 : smaller;
        const int mode = mb.intra4x4_modes[block];
        if (mode == predicted) {
            mb.bs.Put(1, 1);
        } else {
            // The predicted mode can't occur here, so the modes above it move down by one. The
            // value then fits three bits, and the fourth is the leading 0 that tells it from the
            // single 1 above.
            mb.bs.Put(4, uint32_t(mode - (mode > predicted)));
        }
        // The next blocks to the right and below predict from this one.
        left = above = int8_t(mode);
    }
}

void PutPrediction(h264e_mb_context& mb, h264e_mb_mode mode, h264e_cavlc_edge& top) {
    h264e_cavlc_edge& left = mb.cavlc.left;
    if (mode == h264e_mb_mode::Intra4x4) {
        PutIntra4x4Modes(mb, top);
    } else {
        // To its neighbours a macroblock without 4x4 modes counts as mode 2.
        std::fill_n(left.intra4x4_modes, 4, int8_t(2));
        std::fill_n(top.intra4x4_modes, 4, int8_t(2));
    }

    if (!IsInter(mode)) {
        constexpr uint8_t kChromaModeCode[4] = {2, 1, 0, 3};
        h264e_put_ue(mb.bs, kChromaModeCode[mb.chroma_pred_mode]);
        return;
    }
    if (mode == h264e_mb_mode::P8x8) mb.bs.Put(4, 15);  // four times sub_mb_type 0
    const int partitions = mode == h264e_mb_mode::P8x8 ? 4 : IsPartitioned(mode) ? 2 : 1;
    for (int p = 0; p < partitions; ++p) {
        h264e_put_se(mb.bs, mb.mvd[p].x);
        h264e_put_se(mb.bs, mb.mvd[p].y);
    }
}

void PutLuma(h264e_mb_context& mb, bool is_16x16, h264e_cavlc_edge& top, uint8_t* counts) {
    h264e_cavlc_edge& left = mb.cavlc.left;
    if (is_16x16) {
        // The DC block is coded with the neighbours of block 0, but its own number isn't entered
        // in the edges.
        h264e_cavlc_write_block(mb.bs, mb.luma_dc_levels, mb.luma_dc_end, 16, left.luma[0],
                                top.luma[0]);
    }
    // With separate DC levels the blocks begin at level 1 and have room for 15.
    const int first = is_16x16 ? 1 : 0;
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
        const int row = quadrant & 2, column = (quadrant & 1) * 2;
        if ((mb.cbp_luma >> quadrant & 1) == 0) {
            // Nothing is written, which counts as no levels. The entries of `counts` for this
            // quadrant aren't touched.
            left.luma[row] = left.luma[row + 1] = 1;
            top.luma[column] = top.luma[column + 1] = 1;
            continue;
        }
        for (int i = 0; i < 4; ++i) {
            const int r = row + i / 2, c = column + i % 2, block = 4 * r + c;
            const uint8_t count = h264e_cavlc_write_block(mb.bs, mb.luma_levels[block] + first,
                                                          mb.luma_nz[block] - first, 16 - first,
                                                          left.luma[r], top.luma[c]);
            left.luma[r] = top.luma[c] = count;
            if (counts) counts[block] = uint8_t(count - 1);
        }
    }
}

void PutChroma(h264e_mb_context& mb, h264e_cavlc_edge& top) {
    // A pattern of 1 means DC levels alone, 2 means AC levels as well. The DC blocks of both
    // planes come before any AC block.
    if (mb.cbp_chroma != 0) {
        for (int plane = 0; plane < 2; ++plane) {
            h264e_cavlc_write_block(mb.bs, mb.chroma_dc_levels[plane],
                                    mb.chroma_dc_coded[plane] ? 4 : 0, kChromaDc, 0, 0);
        }
    }
    for (int plane = 0; plane < 2; ++plane) {
        uint8_t* left = mb.cavlc.left.chroma[plane];
        uint8_t* above = top.chroma[plane];
        if (mb.cbp_chroma < 2) {
            left[0] = left[1] = above[0] = above[1] = 1;
            continue;
        }
        for (int block = 0; block < 4; ++block) {
            const int r = block / 2, c = block % 2;
            left[r] = above[c] =
                h264e_cavlc_write_block(mb.bs, mb.chroma_ac_levels[plane][block] + 1,
                                        mb.chroma_ac_nz[plane][block] - 1, 15, left[r], above[c]);
        }
    }
}

uint32_t MbType(const h264e_mb_context& mb, h264e_mb_mode mode, bool is_idr) {
    // In a P slice the intra types follow five inter types.
    const uint32_t intra = is_idr ? 0 : 5;
    switch (mode) {
        case h264e_mb_mode::P16x16:
            return 0;
        case h264e_mb_mode::P16x8:
            return 1;
        case h264e_mb_mode::P8x16:
            return 2;
        case h264e_mb_mode::P8x8:
            return 4;  // without reference indexes
        case h264e_mb_mode::Intra4x4:
            return intra;
        default:
            // With pattern 1 for chroma and coded luma, prediction 2 in a P slice becomes 5 + 1 +
            // 2 + 4 + 12 = 24.
            return intra + 1 + uint32_t(mode) + 4u * mb.cbp_chroma + (mb.cbp_luma != 0 ? 12 : 0);
    }
}

}  // namespace

uint8_t h264e_cavlc_write_block(h264e_bitstream& bs, const int16_t* levels, int end, int capacity,
                                int left, int top) {
    // From the last level to the first.
    int16_t found[16];
    uint8_t position[16];
    int total = 0;
    for (uint32_t left_over = NonZero(levels, end); left_over != 0;) {
        const int i = std::bit_width(left_over) - 1;
        left_over ^= 1u << i;
        // The levels arrive negated, so this restores their sign.
        found[total] = int16_t(-levels[i]);
        position[total++] = uint8_t(i);
    }

    int ones = 0;
    uint32_t signs = 0;
    // Up to three levels of 1 or -1 at the high end are sent as bare sign bits. The first other
    // level ends the run.
    while (ones < 3 && ones < total && std::abs(found[ones]) == 1) {
        signs = signs << 1 | (found[ones] < 0 ? 1 : 0);
        ++ones;
    }

    const h264e_code* tokens =
        capacity == kChromaDc ? kChromaDcCoeffToken : CoeffTokenTable(left, top);
    Put(bs, tokens[4 * total + ones]);
    if (total == 0) return 1;
    if (ones > 0) bs.Put(uint32_t(ones), signs);
    PutLevels(bs, found, total, ones);

    // The zeros below the last level. Levels at 0, 1 and 4 leave 5 - 3 = 2.
    int zeros_left = position[0] + 1 - total;
    // A full block has no zeros to report.
    if (total < capacity) {
        Put(bs, capacity == kChromaDc ? kChromaDcTotalZeros[total - 1][zeros_left]
                                      : kTotalZeros[total - 1][zeros_left]);
    }
    // Stops once no zeros are left, and the lowest level's run is never sent because it is
    // whatever remains. In the example above, the run of 2 between 4 and 1 ends it.
    for (int i = 0; i + 1 < total && zeros_left > 0; ++i) {
        const int run = position[i] - position[i + 1] - 1;
        Put(bs, kRunBefore[std::min(zeros_left, 7) - 1][run]);
        zeros_left -= run;
    }
    return uint8_t(total + 1);
}

uint32_t h264e_cavlc_write_mb(h264e_mb_context& mb, h264e_mb_mode mode, bool is_idr,
                              uint8_t* counts) {
    h264e_cavlc_edge& left = mb.cavlc.left;
    h264e_cavlc_edge& top = mb.cavlc.top[size_t(mb.x) / 16];
    if (mode == h264e_mb_mode::Skip) {
        // Writes nothing; the run goes out ahead of the next macroblock that isn't skipped.
        ++mb.skip_run;
        left = top = h264e_cavlc_edge::Plain();
        return 0;
    }

    h264e_bitstream& bs = mb.bs;
    const uint32_t before = bs.BitsWritten();
    if (!is_idr) {
        h264e_put_ue(bs, mb.skip_run);
        mb.skip_run = 0;
    }
    if (mb.x == 0) left = h264e_cavlc_edge::Missing();

    h264e_put_ue(bs, MbType(mb, mode, is_idr));
    PutPrediction(mb, mode, top);

    const bool is_16x16 = IsIntra16x16(mode);
    if (is_16x16) {
        // The type only tells whether there are luma AC levels at all, so PutLuma must write all
        // four quadrants.
        if (mb.cbp_luma != 0) mb.cbp_luma = 15;
    } else {
        const auto& codes = mode == h264e_mb_mode::Intra4x4 ? kIntraCbpCode : kInterCbpCode;
        h264e_put_ue(bs, codes[mb.cbp_luma + 16 * mb.cbp_chroma]);
    }
    // A 16x16 intra macroblock always has a DC block, so its QP change is sent even when the
    // patterns are 0.
    if (is_16x16 || mb.cbp_luma != 0 || mb.cbp_chroma != 0) h264e_put_se(bs, mb.qp_delta);
    PutLuma(mb, is_16x16, top, counts);
    PutChroma(mb, top);
    return bs.BitsWritten() - before;
}
