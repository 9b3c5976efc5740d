/*
 * Holds the fixed-point filters that turn speech into excitation and back. Residu and Syn_filt are
 * inverse to each other and take the same coefficients, while Pred_lt_3, SharpenPitch and
 * TotalExcitation build an excitation from its own past and a code vector. History is either read
 * from just before the pointer passed in or kept in a memory that the caller owns, so subframes
 * have to be run in order.
 */
#include "codecs/g729/filters.h"

#include "codecs/g729/tables.h"

namespace g729 {

// Coefficient i is multiplied by gamma^i, the power being rounded at every step: a gamma of 24576
// (0.75) is followed by 18432 (0.5625).
tLpc Weight_Az(const tLpc& a, int16_t gamma) {
    tLpc weighted;
    weighted[0] = a[0];
    int16_t factor = gamma;
    for (int i = 1; i <= kOrder; ++i) {
        weighted[i] = L_round(L_mult(a[i], factor));
        factor = L_round(L_mult(factor, gamma));
    }
    return weighted;
}

void Residu(const tLpc& a, const int16_t* x, int16_t* y) {
    for (int i = 0; i < kSubframe; ++i) {
        int32_t acc = L_mult(x[i], a[0]);
        for (int k = 1; k <= kOrder; ++k) acc = L_mac(acc, a[k], x[i - k]);
        // Q12 coefficients and the doubling of L_mult leave the sum in Q13; 3 more bits put the
        // sample in the upper half.
        y[i] = L_round(L_shl(acc, 3));
    }
}

bool Syn_filt(const tLpc& a, const int16_t* x, int16_t* y, int n, const tFilterMemory& memory) {
    // Outputs follow the memory here, so feedback reads one continuous run and x may be
    // overwritten at the end. n must not exceed kSubframe.
    int16_t buffer[kOrder + kSubframe];
    std::copy(memory.begin(), memory.end(), buffer);
    bool overflow = false;
    for (int i = 0; i < n; ++i) {
        int16_t* out = buffer + kOrder + i;
        int32_t acc = L_mult(x[i], a[0]);
        for (int k = 1; k <= kOrder; ++k) {
            // The sum is formed in 64 bits, so a difference after saturation shows the overflow.
            // Filtering goes on with the limited value.
            const int64_t sum = acc - int64_t{2} * a[k] * out[-k];
            acc = Sat32(sum);
            overflow |= acc != sum;
        }
        const int64_t sum = int64_t{acc} * 8 + 0x8000;
        overflow |= Sat32(sum) != sum;
        *out = extract_h(Sat32(sum));
    }
    std::copy_n(buffer + kOrder, n, y);
    return overflow;
}

void Syn_filt_update(const tLpc& a, const int16_t* x, int16_t* y, tFilterMemory& memory) {
    Syn_filt(a, x, y, kSubframe, memory);
    std::copy_n(y + kSubframe - kOrder, kOrder, memory.begin());
}

void Pred_lt_3(int16_t* exc, tLag lag) {
    const int16_t* x = exc - lag.lag;
    // The delay is split into whole samples and a forward part of 0 to 2 thirds. Lag 50 with
    // fraction 1 becomes 51 samples back and 2/3 forward, which is 50 1/3.
    int fraction = -lag.fraction;
    if (fraction < 0) {
        fraction += 3;
        --x;
    }
    // A lag below a subframe reads samples that this loop has written.
    for (int i = 0; i < kSubframe; ++i, ++x) {
        int32_t acc = 0;
        for (int k = 0; k < 10; ++k) {
            acc = L_mac(acc, x[-k], inter_3l[fraction + 3 * k]);
            acc = L_mac(acc, x[k + 1], inter_3l[3 - fraction + 3 * k]);
        }
        exc[i] = L_round(acc);
    }
}

void TotalExcitation(int16_t gainPitch, int16_t gainCode, const tSubframe& code, int16_t* exc) {
    for (int i = 0; i < kSubframe; ++i)
        exc[i] = L_round(L_shl(L_mac(L_mult(exc[i], gainPitch), code[i], gainCode), 1));
}

void SharpenPitch(int16_t sharp, int lag, tSubframe& code) {
    const int16_t factor = shl(sharp, 1);
    // Going upwards lets a repeated pulse be repeated again. A lag of 40 or more changes nothing.
    for (int i = lag; i < kSubframe; ++i) code[i] = add(code[i], mult(code[i - lag], factor));
}

void tHighPass::Run(int16_t* signal, const int16_t (&b)[3], const int16_t (&a)[3], int scale,
                    int gainShift) {
    for (int i = 0; i < kFrame; ++i) {
        int32_t acc = L_add(Mpy_32_16(y[0], a[1]), Mpy_32_16(y[1], a[2]));
        acc = L_mac(acc, signal[i], b[0]);
        acc = L_mac(acc, x[0], b[1]);
        acc = L_mac(acc, x[1], b[2]);
        acc = L_shl(acc, scale);
        x = {signal[i], x[0]};
        // The state is kept before gainShift is applied, so doubling the output does not enter the
        // feedback.
        y = {L_Extract(acc), y[0]};
        signal[i] = L_round(L_shl(acc, gainShift));
    }
}

}  // namespace g729
