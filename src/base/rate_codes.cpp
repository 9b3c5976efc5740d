/*
 * Converts between rate codes, rates and media time; the code is the index into one table.
 */
#include "base/rate_codes.h"

#include <array>

namespace {

// In tenths of Hz, so that 5512.5 stays exact.
constexpr std::array<uint32_t, 10> kRatesX10 = {0,      55125,  80000,  110250, 160000,
                                                220500, 240000, 320000, 441000, 480000};

}  // namespace

uint32_t GetSampleRateX10(uint32_t code) {
    return code < kRatesX10.size() ? kRatesX10[code] : 0;
}

uint32_t GetSampleRateHz(uint32_t code) {
    return GetSampleRateX10(code) / 10;
}

uint32_t GetSampleRateCode(uint32_t hz) {
    for (uint32_t code = 1; code < kRatesX10.size(); ++code) {
        if (GetSampleRateHz(code) == hz) return code;
    }
    return kRateNone;
}

bool IsValidSampleRateCode(uint32_t code, uint32_t* out) {
    const bool valid = code >= ZEL_RATE_5512 && code <= ZEL_RATE_48000;
    if (out) *out = valid ? code : kRateNone;
    return valid;
}

uint32_t PcmBytesToTicks8k(uint32_t bytes, uint32_t rateX10) {
    // Two bytes make a sample: 882 bytes at 441000 give 160 / 2 = 80 ticks. In 32 bits the product
    // would overflow from 53688 bytes on.
    return rateX10 ? static_cast<uint32_t>(uint64_t{bytes} * 80000 / rateX10 / 2) : 0;
}
