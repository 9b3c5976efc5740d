/*
 * Transforms and quantises a macroblock's residual, then adds the dequantised result to the
 * prediction in place. Luma 16x16 and chroma send the DC values through a second transform, put
 * the restored ones at the head of each block's dequantised values and leave the rest to AddAc;
 * the two 4x4 luma functions code whole blocks. A scan end of 0 marks a block whose levels weren't
 * written, so readers must look at it first.
 */
#include "vcodec/h264/coder/residual.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/coder/intra_prediction.h"
#include "vcodec/h264/coder/sse2.h"
#include "vcodec/h264/coder/transform.h"

namespace {

uint8_t* Block(uint8_t* recon, int pitch, int row, int column) {
    return recon + 4 * (row * pitch + column);
}

// Rounds the magnitude to the nearest level, so both signs behave alike. With a multiplier of 8192
// and qbits of 15, 100 gives 851968 >> 16 = 13, and -100 gives -13.
int QuantiseDc(int dc, const h264e_quant_record& record) {
    const int size = int((uint32_t(std::abs(dc)) * record.multiplier[0] + (1u << record.qbits)) >>
                         (record.qbits + 1));
    return dc < 0 ? -size : size;
}

// Sums of absolute differences of two neighbouring 4x4 blocks of a chroma plane.
struct tPairSad {
    uint32_t left, right;
};
tPairSad PairSad(const uint8_t* source, const uint8_t* recon, int pitch) {
    const auto rows = [](const uint8_t* p, int to_next) {
        // Interleaves two rows by four samples, so that the lower 8 bytes belong to the left block
        // and the upper 8 to the right one; _mm_sad_epu8 sums these halves apart.
        return _mm_unpacklo_epi32(Load8(p), Load8(p + to_next));
    };
    const __m128i upper = _mm_sad_epu8(rows(source, 8), rows(recon, pitch));
    const __m128i lower = _mm_sad_epu8(rows(source + 16, 8), rows(recon + 2 * pitch, pitch));
    const __m128i sum = _mm_add_epi32(upper, lower);
    return {LowSum(sum), HighSum(sum)};
}

// Whether nothing of a chroma plane's residual can count.
bool IsChromaZero(const uint8_t* source, const uint8_t* recon, int pitch,
                  const h264e_quant_record& record) {
    const auto [a, b] = PairSad(source, recon, pitch);
    const auto [c, d] = PairSad(source + 32, recon + 4 * pitch, pitch);
    // A chroma DC value is the sum of the plane's 64 differences with some signs turned, so its
    // magnitude can't exceed the four sums together.
    return std::max({a, b, c, d}) <= record.zero_sad && a + b + c + d <= uint32_t(record.dc_limit);
}

// `coef` had its DC value coded apart; the result is back in dequantised[0].
uint8_t AddAc(const int16_t* coef, const h264e_quant_record& record, const int16_t* limit,
              int rounding, int16_t* levels, int16_t* dequantised, uint8_t* recon, int pitch) {
    const int end = h264e_quant_block(coef, record, limit, rounding, 1, levels, dequantised);
    if (end != 0) {
        h264e_idct4x4_add(recon, pitch, dequantised);
    } else {
        // The DC value already holds the 32 for rounding, so it isn't added here as in the 4x4
        // functions.
        h264e_idct4x4_dc_add(recon, pitch, dequantised[0]);
    }
    return uint8_t(end);
}

}  // namespace

void h264e_quant_luma4x4(h264e_mb_context& mb, uint8_t* recon, int pitch, h264e_residual_dct dct) {
    const h264e_quant_record& record = *mb.qp_rec_luma;
    dct(mb.coef, mb.src_luma, recon, 16, pitch, 4, 4);
    // Returning here leaves the prediction as the reconstruction, which is what a macroblock
    // without levels decodes to.
    if (h264e_is_negligible(mb.coef, record)) {
        std::memset(mb.luma_nz, 0, sizeof mb.luma_nz);
        return;
    }
    for (int block = 0; block < 16; ++block) {
        int16_t* dequantised = mb.dequantised + 16 * block;
        const int end =
            h264e_quant_block(mb.coef + 16 * block, record, record.limit, record.rounding / 2, 0,
                              mb.luma_levels[block], dequantised);
        mb.luma_nz[block] = uint8_t(end);
        // Nothing was written to dequantised then, so it mustn't be added.
        if (end == 0) continue;
        // Half of 64, for the shift by 6 that ends the H.264 inverse transform; through the DC
        // value it reaches every sample.
        dequantised[0] += 32;
        h264e_idct4x4_add(Block(recon, pitch, block / 4, block % 4), pitch, dequantised);
    }
}

void h264e_encode_luma16x16(h264e_mb_context& mb, uint8_t* recon, int pitch,
                            h264e_residual_dct dct) {
    const h264e_quant_record& record = *mb.qp_rec_luma;
    dct(mb.coef, mb.src_luma, recon, 16, pitch, 4, 4);

    int16_t dc[16];
    h264e_luma_dc_hadamard(dc, mb.coef);
    // The values are in zig-zag order, so small ones at the back shorten the scan. Those before
    // the end are still quantised, and levels from the end on keep their old contents.
    int end = 16;
    while (end > 0 && std::abs(dc[end - 1]) <= record.dc_limit) --end;
    mb.luma_dc_end = uint8_t(end);

    // The scale holds 2^(QP / 6) already.
    int32_t values[16] = {};
    for (int k = 0; k < end; ++k) {
        const int level = QuantiseDc(dc[k], record);
        mb.luma_dc_levels[k] = int16_t(-level);
        values[k] = level * record.scale[0];
    }
    // Must come before AddAc, which reads each block's DC value. When no level is left it writes
    // 32 to each, which the last shift turns into no change.
    h264e_luma_dc_inverse(mb.dequantised, values, 2);

    for (int block = 0; block < 16; ++block) {
        mb.luma_nz[block] = AddAc(mb.coef + 16 * block, record, record.limit, record.rounding,
                                  mb.luma_levels[block], mb.dequantised + 16 * block,
                                  Block(recon, pitch, block / 4, block % 4), pitch);
    }
}

void h264e_encode_intra4x4(h264e_mb_context& mb, uint8_t* recon, int pitch,
                           h264e_residual_dct dct) {
    const h264e_quant_record& record = *mb.qp_rec_luma;
    // One block at a time, since a prediction may read the reconstruction of earlier blocks.
    // mb.coef and the front of mb.dequantised are used again for each.
    for (int block = 0; block < 16; ++block) {
        const int row = block / 4, column = block % 4;
        uint8_t* at = Block(recon, pitch, row, column);
        const bool has_left = column > 0 || !(mb.missing & kMissingLeft);
        const bool has_top = row > 0 || !(mb.missing & kMissingTop);
        // Only block 0 has its corner in the top-left macroblock. For block 1 it lies in the one
        // above, for block 4 in the left one.
        const bool has_corner =
            row > 0 || column > 0 ? has_left && has_top : !(mb.missing & kMissingTopLeft);
        const h264e_edges4x4 edges(at, pitch, has_left, has_top, has_corner, column < 3);
        alignas(16) uint8_t prediction[16];
        h264e_intra4x4_pred_table[mb.intra4x4_modes[block]](prediction, edges);
        for (int y = 0; y < 4; ++y) std::memcpy(at + y * pitch, prediction + 4 * y, 4);

        dct(mb.coef, mb.src_luma + 4 * (16 * row + column), at, 16, pitch, 1, 1);
        const int end = h264e_quant_block(mb.coef, record, record.wide_limit, record.rounding / 2,
                                          0, mb.luma_levels[block], mb.dequantised);
        mb.luma_nz[block] = uint8_t(end);
        if (end == 0) continue;
        mb.dequantised[0] += 32;
        h264e_idct4x4_add(at, pitch, mb.dequantised);
    }
}

void h264e_encode_chroma(h264e_mb_context& mb, uint8_t* const recon[2], int pitch, bool is_inter,
                         h264e_residual_dct dct) {
    const h264e_quant_record& record = *mb.qp_rec_chroma;
    if (IsChromaZero(mb.src_chroma[0], recon[0], pitch, record) &&
        IsChromaZero(mb.src_chroma[1], recon[1], pitch, record)) {
        std::memset(mb.chroma_ac_nz, 0, sizeof mb.chroma_ac_nz);
        mb.chroma_dc_coded[0] = mb.chroma_dc_coded[1] = false;
        return;
    }
    for (int plane = 0; plane < 2; ++plane) {
        dct(mb.coef + 64 * plane, mb.src_chroma[plane], recon[plane], 8, pitch, 2, 2);
    }

    int16_t dc[8];
    h264e_chroma_dc_hadamard(dc, mb.coef);
    int32_t values[8] = {};
    for (int plane = 0; plane < 2; ++plane) {
        bool& coded = mb.chroma_dc_coded[plane];
        coded = false;
        for (int i = 0; i < 4; ++i) coded |= std::abs(dc[4 * plane + i]) > record.dc_limit;
        // The plane's DC levels keep their old contents then, so the flag must be read first. Its
        // zeros in values still become DC values of 32 below, as AddAc needs.
        if (!coded) continue;
        for (int i = 0; i < 4; ++i) {
            const int level = QuantiseDc(dc[4 * plane + i], record);
            mb.chroma_dc_levels[plane][i] = int16_t(-level);
            values[4 * plane + i] = level * record.scale[0];
        }
    }
    h264e_chroma_dc_inverse(mb.dequantised, values, 1);

    const int16_t* limit = is_inter ? record.wide_limit : record.limit;
    const int rounding = is_inter ? record.rounding / 2 : record.rounding;
    for (int i = 0; i < 8; ++i) {
        // For example, 6 is block 2 of plane 1, the lower left one, with its coefficients from 96
        // on.
        const int plane = i / 4, block = i % 4;
        mb.chroma_ac_nz[plane][block] =
            AddAc(mb.coef + 16 * i, record, limit, rounding, mb.chroma_ac_levels[plane][block],
                  mb.dequantised + 16 * i, Block(recon[plane], pitch, block / 2, block % 2), pitch);
    }
}
