/*
 * Converts between LSPs, LSFs and filter coefficients, and rebuilds LSFs from residues and the
 * last four of them. Lsp_prev_extract takes the prediction out and Lsp_prev_compose puts it back;
 * both must see the same memory. Lsp_get_quant and ComposeNoiseLsf compose first, push the residue
 * second and stabilise last, so corrections to the LSFs never enter the memory.
 */
#include "codecs/g729/lsp.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int16_t kLowestLsf = 40;      // 0.005 in Q13
constexpr int16_t kHighestLsf = 25681;  // 3.135
constexpr int16_t kStableGap = 321;     // 0.039

// Where each LSP lies in the table of cosines; `slope` is called with the entry below and the way
// from there.
template <class F>
tLsp ForEachAngle(const tLsp& lsp, F angle) {
    tLsp result;
    // Not reset between LSPs: they are visited from the lowest cosine up, so one pass over the
    // table serves all ten. This relies on LSPs in falling order.
    int i = 63;
    for (int k = kOrder - 1; k >= 0; --k) {
        while (i > 0 && table2[i] < lsp[k]) --i;
        result[k] = angle(i, L_mult(sub(lsp[k], table2[i]), slope_acos[i]));
    }
    return result;
}

// One of the two polynomials (Q24) whose roots are every second LSP.
std::array<int32_t, 6> Get_lsp_pol(const int16_t* lsp) {
    std::array<int32_t, 6> f{};
    f[0] = 1 << 24;
    // 512 stands for 2 once L_msu has doubled the product: -2 lsp in Q24.
    f[1] = L_msu(0, lsp[0], 512);
    for (int i = 2; i <= 5; ++i) {
        const int16_t b = lsp[2 * (i - 1)];
        // Multiplies by 1 - 2 b z^-1 + z^-2. The polynomial so far is symmetric, so its
        // coefficient i, not stored yet, equals the one at i - 2.
        f[i] = f[i - 2];
        // Runs downwards because each coefficient needs the old values of the two below it; f[1]
        // comes last for the same reason.
        for (int k = i; k >= 2; --k) {
            const int32_t product = L_shl(Mpy_32_16(L_Extract(f[k - 1]), b), 1);
            f[k] = L_sub(L_add(f[k], f[k - 2]), product);
        }
        f[1] = L_msu(f[1], b, 512);
    }
    return f;
}

tLpc Lsp_Az(const tLsp& lsp) {
    std::array<int32_t, 6> f1 = Get_lsp_pol(&lsp[0]), f2 = Get_lsp_pol(&lsp[1]);
    // Puts back the roots at -1 and 1 that the halves lack, in place and so from the top down.
    for (int i = 5; i > 0; --i) {
        f1[i] = L_add(f1[i], f1[i - 1]);
        f2[i] = L_sub(f2[i], f2[i - 1]);
    }
    tLpc a;
    a[0] = 4096;
    for (int i = 1; i <= 5; ++i) {
        // 12 bits go from Q24 to Q12 and one more halves the sum; the difference gives the
        // mirrored coefficient.
        a[i] = extract_l(L_shr_r(L_add(f1[i], f2[i]), 13));
        a[kOrder + 1 - i] = extract_l(L_shr_r(L_sub(f1[i], f2[i]), 13));
    }
    return a;
}

}  // namespace

tLsfMemory InitialLsfMemory() {
    tLsfMemory memory;
    for (tLsp& row : memory) std::copy_n(freq_prev_reset, kOrder, row.begin());
    return memory;
}

tLsp Lsf_lsp2(const tLsp& lsf) {
    tLsp lsp;
    for (int i = 0; i < kOrder; ++i) {
        const int16_t angle = mult(lsf[i], 20861);  // 1 / (2 pi) in Q17
        // The upper bits choose the entry and the lower 8 the way to the next. A quarter turn,
        // 12868, becomes 8192: entry 32 with nothing to interpolate. The clamp keeps angles
        // outside the table at its ends.
        const int k = std::clamp(angle >> 8, 0, 63);
        lsp[i] = add(table2[k], extract_l(L_mult(slope_cos[k], angle & 0xFF) >> 13));
    }
    return lsp;
}

tLsp Lsp_lsf2(const tLsp& lsp) {
    return ForEachAngle(lsp, [](int i, int32_t way) {
        return mult(add(static_cast<int16_t>(i << 9), extract_l(way >> 12)), 25736);  // 2 pi in Q12
    });
}

tLsp Lsp_lsf(const tLsp& lsp) {
    return ForEachAngle(lsp, [](int i, int32_t way) {
        return add(L_round(L_shl(way, 3)), static_cast<int16_t>(i << 8));
    });
}

void Lsp_expand(tLsp& lsf, int16_t gap, int from, int to) {
    for (int i = from; i < to; ++i) {
        // Half of what is missing goes to each side: 100 and 104 with a gap of 10 become 97 and
        // 107. Moving a value down can bring it too near the one before, which this pass doesn't
        // revisit.
        const int16_t excess = add(sub(lsf[i - 1], lsf[i]), gap) >> 1;
        if (excess <= 0) continue;
        lsf[i - 1] = sub(lsf[i - 1], excess);
        lsf[i] = add(lsf[i], excess);
    }
}

tLsp Lsp_prev_compose(const tLsp& residue, const int16_t (&fg)[4][10], const int16_t (&fg_sum)[10],
                      const tLsfMemory& memory) {
    tLsp lsf;
    for (int i = 0; i < kOrder; ++i) {
        int32_t acc = L_mult(residue[i], fg_sum[i]);
        for (int k = 0; k < 4; ++k) acc = L_mac(acc, memory[k][i], fg[k][i]);
        lsf[i] = extract_h(acc);
    }
    return lsf;
}

tLsp Lsp_prev_extract(const tLsp& lsf, const int16_t (&fg)[4][10], const int16_t (&fg_sum_inv)[10],
                      const tLsfMemory& memory) {
    tLsp residue;
    for (int i = 0; i < kOrder; ++i) {
        int32_t acc = L_deposit_h(lsf[i]);
        for (int k = 0; k < 4; ++k) acc = L_msu(acc, memory[k][i], fg[k][i]);
        // Multiplies by the inverse of the residue's own weight, in Q12, hence the 3 bits up to
        // return to Q13.
        residue[i] = extract_h(L_shl(L_mult(extract_h(acc), fg_sum_inv[i]), 3));
    }
    return residue;
}

void Lsp_prev_update(const tLsp& residue, tLsfMemory& memory) {
    std::copy_backward(memory.begin(), memory.end() - 1, memory.end());
    memory[0] = residue;
}

void Lsp_stability(tLsp& lsf) {
    // A single pass that exchanges neighbours. Any disorder that is left goes in the gap pass,
    // which lifts each LSF to at least 321 above the one before.
    for (int i = 0; i < kOrder - 1; ++i)
        if (lsf[i + 1] < lsf[i]) std::swap(lsf[i], lsf[i + 1]);
    // Has to come before the gap pass, since lifting the first LSF can crowd the second.
    lsf[0] = std::max(lsf[0], kLowestLsf);
    for (int i = 0; i < kOrder - 1; ++i)
        if (lsf[i + 1] - lsf[i] < kStableGap) lsf[i + 1] = add(lsf[i], kStableGap);
    lsf[kOrder - 1] = std::min(lsf[kOrder - 1], kHighestLsf);
}

tLsp Lsp_get_quant(tLspIndexes indexes, tLsfMemory& memory) {
    // 133 is predictor 1 and entry 5; a second index of 70 is lower entry 2 and upper entry 6.
    const int predictor = (indexes.first >> 7) & 1;
    const int16_t* first = lspcb1[indexes.first & 127];
    const int16_t* lower = lspcb2[(indexes.second >> 5) & 31];
    const int16_t* upper = lspcb2[indexes.second & 31];
    tLsp residue;
    for (int i = 0; i < kOrder; ++i) residue[i] = add(first[i], (i < 5 ? lower : upper)[i]);
    // The second, narrower pass evens out pairs that the first one pushed together again.
    Lsp_expand(residue, 10);
    Lsp_expand(residue, 5);

    tLsp lsf = Lsp_prev_compose(residue, fg[predictor], fg_sum[predictor], memory);
    Lsp_prev_update(residue, memory);
    Lsp_stability(lsf);
    return lsf;
}

tLsp ComposeNoiseLsf(tLsp residue, int predictor, tLsfMemory& memory) {
    // Works on a copy of the caller's residue; the spread one is what enters the memory.
    Lsp_expand(residue, 10);
    tLsp lsf = Lsp_prev_compose(residue, noise_fg[predictor], noise_fg_sum[predictor], memory);
    Lsp_prev_update(residue, memory);
    Lsp_stability(lsf);
    return lsf;
}

tLpcPair Int_qlpc(const tLsp& lspOld, const tLsp& lspNew) {
    tLsp middle;
    // Each is halved before the addition, so that two values near 1 don't overflow.
    for (int i = 0; i < kOrder; ++i) middle[i] = add(lspNew[i] >> 1, lspOld[i] >> 1);
    return {Lsp_Az(middle), Lsp_Az(lspNew)};
}

}  // namespace g729
