#pragma once

#include <cstdint>

// Guesses from differences alone whether a macroblock's residual would quantise to nothing.
struct h264e_zero_test {
    uint32_t sad = 0;              // of the whole macroblock
    bool has_large_block = false;  // a 4x4 block stands out
    bool has_large_sum = false;

    bool IsZero() const { return !has_large_block && !has_large_sum; }
};

// `quarters` receives the sums of the 8x8 blocks. The source has a pitch of 16.
h264e_zero_test h264e_zero_block_test(const uint8_t* prediction, int pitch, const uint8_t* source,
                                      int qp, uint16_t* quarters);
// The stricter one of the single pass; it also looks at the last picture's QP.
h264e_zero_test h264e_zero_block_test16(const uint8_t* prediction, int pitch, const uint8_t* source,
                                        int qp, int previous_qp, uint16_t* quarters);
