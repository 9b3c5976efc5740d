#pragma once

#include <array>
#include <cstdint>

#include "vcodec/h264/params.h"

// Everything that depends on one QP. Tables are in the order of a block's coefficients.
struct h264e_quant_record {
    int qp;
    int qbits;
    int rounding;  // 2^(qbits - 1)
    uint16_t multiplier[16];
    int16_t scale[16];  // a level times this is its coefficient again

    // A coefficient whose magnitude lies above the limit counts; the second one is wider.
    int16_t limit[16], wide_limit[16];
    int16_t large_limit[16];  // twice the first limit
    int dc_limit;
    // With a sum of absolute differences up to this, no coefficient of a 4x4 block can count.
    uint32_t zero_sad;
    int zero_count;  // fewer counting coefficients than this in an inter macroblock are dropped
};

using h264e_quant_records = std::array<h264e_quant_record, kMaxQp + 1>;
const h264e_quant_records& h264e_init_quant_tables();

// Codes one block: writes its levels, negated and in zig-zag order, and the coefficients that a
// decoder makes of them. Returns the scan end: the index after the last level, 0 without any;
// nothing is written then. `first` is 1 where the DC value is coded elsewhere; its dequantised
// value is then left alone.
int h264e_quant_block(const int16_t* coef, const h264e_quant_record& record, const int16_t* limit,
                      int rounding, int first, int16_t* levels, int16_t* dequantised);

// Whether a macroblock's 16 blocks have so few coefficients that count, and no large one, that they
// aren't worth their bits.
bool h264e_is_negligible(const int16_t* coef, const h264e_quant_record& record);
