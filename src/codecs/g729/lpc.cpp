/*
 * Turns a window of samples into a prediction filter, and the filter into LSPs. Autocorr gives
 * normalised correlations, Lag_window scales them in place, Levinson solves for the filter and
 * Az_lsp searches for the roots of two polynomials made from it. Both later steps have a fallback:
 * Levinson leaves the caller's last filter as it was, and Az_lsp returns the old LSPs.
 */
#include "codecs/g729/lpc.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

// Their roots are the LSPs. Coefficients are in Q11, or in Q10 where they don't fit.
struct tPolynomials {
    std::array<std::array<int16_t, 6>, 2> f;  // sum and difference
    int headroom;                             // 0 for Q11, 1 for Q10
};

// Adds and subtracts mirrored coefficients, and divides out the fixed roots at -1 and 1 by
// carrying the previous result along. Returns false when a coefficient had to be clipped to 16
// bits; Az_lsp then repeats the split with one bit of headroom.
bool SplitFilter(const tLpc& a, int headroom, tPolynomials& p) {
    p.headroom = headroom;
    std::array<int, 2> last = {2048 >> headroom, 2048 >> headroom};
    p.f[0][0] = p.f[1][0] = static_cast<int16_t>(last[0]);
    bool fits = true;
    for (int i = 1; i <= 5; ++i) {
        last = {((a[i] + a[kOrder + 1 - i]) >> (1 + headroom)) - last[0],
                ((a[i] - a[kOrder + 1 - i]) >> (1 + headroom)) + last[1]};
        for (int k = 0; k < 2; ++k) {
            fits &= last[k] == Sat16(last[k]);
            last[k] = p.f[k][i] = Sat16(last[k]);
        }
    }
    return fits;
}

// The polynomial at x = cos(angle), as a sum of Chebyshev polynomials.
int16_t Chebps(int16_t x, const std::array<int16_t, 6>& f, int headroom) {
    // Clenshaw's recurrence, b0 = 2 x b1 - b2 + f[i], in Q24 less the headroom. The last step
    // takes x b1 and half of f[5] instead, and the result is in Q14 for either headroom.
    int32_t b2 = (1 << 24) >> headroom;
    int32_t b1 = L_mac(L_mult(x, static_cast<int16_t>(512 >> headroom)), f[1], 4096);
    for (int i = 2; i < 5; ++i) {
        const int32_t twice = L_shl(Mpy_32_16(L_Extract(b1), x), 1);
        const int32_t b0 = L_mac(L_sub(twice, b2 & ~1), f[i], 4096);
        b2 = b1;
        b1 = b0;
    }
    const int32_t sum = L_mac(L_sub(Mpy_32_16(L_Extract(b1), x), b2 & ~1), f[5], 2048);
    return extract_h(L_shl(sum, 6 + headroom));
}

// Where the line from (xlow, ylow) to (xhigh, yhigh) crosses 0.
int16_t Cross(int16_t xlow, int16_t ylow, int16_t xhigh, int16_t yhigh) {
    const int16_t dx = sub(xhigh, xlow), dy = sub(yhigh, ylow);
    if (dy == 0) return xlow;
    const int exponent = norm_s(abs_s(dy));
    // The divisor is normalised to at least 16384, so 16383 stays below it, as div_s needs.
    const int16_t reciprocal = div_s(16383, shl(abs_s(dy), exponent));
    // The slope dx / dy in Q10. From (100, -20) to (140, 20) it is 1023, and the crossing comes
    // out at 100 + 20 = 120.
    int16_t slope = extract_l(L_shr(L_mult(dx, reciprocal), 20 - exponent));
    if (dy < 0) slope = negate(slope);
    return sub(xlow, extract_l(L_mult(ylow, slope) >> 11));
}

}  // namespace

tAutocorrelation Autocorr(const int16_t* window) {
    std::array<int16_t, kWindow> y;
    for (int i = 0; i < kWindow; ++i) y[i] = mult_r(window[i], hamwindow[i]);

    int exponent = 1;
    int64_t energy;
    for (;;) {
        energy = 0;
        for (const int16_t sample : y) energy += sample * sample;
        // The added 1 keeps silence from giving 0, which couldn't be normalised.
        energy = 2 * energy + 1;
        if (energy <= INT32_MAX) break;
        // A quarter of the amplitude is a sixteenth of the energy, so the exponent grows by 4. The
        // loop repeats until the energy fits 32 bits.
        for (int16_t& sample : y) sample >>= 2;
        exponent += 4;
    }

    // No lag's sum of products exceeds the energy, so plain sums do.
    const int shift = norm_l(static_cast<int32_t>(energy));
    tAutocorrelation result;
    result.exponent = exponent - shift;
    result.r[0] = L_Extract(static_cast<int32_t>(energy) << shift);
    for (int lag = 1; lag <= kLags; ++lag) {
        int32_t sum = 0;
        for (int i = lag; i < kWindow; ++i) sum += y[i] * y[i - lag];
        result.r[lag] = L_Extract((2 * sum) << shift);
    }
    return result;
}

// r[0] is left as it is, so lag i uses entry i - 1 of the tables.
void Lag_window(tAutocorrelation& autocorrelation) {
    for (int i = 1; i <= kLags; ++i)
        autocorrelation.r[i] =
            L_Extract(Mpy_32(autocorrelation.r[i], {lag_h[i - 1], lag_l[i - 1]}));
}

void Levinson(const tDouble* r, tStableFilter& filter, int16_t& energy) {
    // Coefficients and reflection in Q27 and Q31.
    std::array<int32_t, kOrder + 1> a{}, next{};
    std::array<int16_t, 2> rc{};
    tDouble rest = r[0];  // at full scale
    // How far `rest` has been shifted up to stay at full scale. The quotient below is too small by
    // that power of two and is shifted back.
    int restExponent = 0;
    for (int i = 1; i <= kOrder; ++i) {
        int32_t sum = 0;
        for (int k = 1; k < i; ++k) sum = L_add(sum, Mpy_32(r[k], L_Extract(a[i - k])));
        // Q31 times Q27 leaves Q27; 4 bits up match r[i].
        sum = L_add(L_shl(sum, 4), L_Comp(r[i]));
        int32_t k31 = Div_32(L_abs(sum), rest);
        if (sum > 0) k31 = -k31;
        k31 = L_shl(k31, restExponent);
        const tDouble k = L_Extract(k31);
        if (i <= 2) rc[i - 1] = k.hi;
        // A reflection this near 1 (0.9995) means an unstable filter. Nothing has been written to
        // `filter` or `energy` yet, so returning here keeps the old ones.
        if (abs_s(k.hi) > 32750) return;

        // Each new coefficient needs the old one at the mirrored place, so the results go to a
        // second array first.
        for (int j = 1; j < i; ++j) next[j] = L_add(Mpy_32(k, L_Extract(a[i - j])), a[j]);
        next[i] = k31 >> 4;
        std::copy_n(next.begin() + 1, i, a.begin() + 1);

        // Each order leaves 1 - k^2 of the energy.
        const int32_t left = Mpy_32(rest, L_Extract(L_sub(INT32_MAX, L_abs(Mpy_32(k, k)))));
        const int shift = norm_l(left);
        rest = L_Extract(left << shift);
        restExponent += shift;
    }
    energy = shr(rest.hi, restExponent);
    filter.rc = rc;
    for (int i = 1; i <= kOrder; ++i) filter.a[i] = L_round(L_shl(a[i], 1));
}

tLsp Az_lsp(const tLpc& a, const tLsp& lspOld) {
    tPolynomials p;
    if (!SplitFilter(a, 0, p)) SplitFilter(a, 1, p);

    // The roots of both polynomials take turns.
    tLsp lsp;
    int found = 0;
    const auto evaluate = [&](int16_t x) { return Chebps(x, p.f[found % 2], p.headroom); };
    int16_t xlow = grid[0], ylow = evaluate(xlow);
    // The grid is walked downwards in x, so the LSPs come out in falling order, and finding one
    // switches to the other polynomial.
    for (int i = 1; i <= 50 && found < kOrder; ++i) {
        int16_t xhigh = xlow, yhigh = ylow;
        xlow = grid[i];
        ylow = evaluate(xlow);
        if (int32_t{ylow} * yhigh > 0) continue;
        for (int bisection = 0; bisection < 2; ++bisection) {
            // Halving before adding keeps the sum within 16 bits. Two rounds narrow the interval
            // to a quarter, and Cross interpolates within it.
            const int16_t xmid = add(xlow >> 1, xhigh >> 1), ymid = evaluate(xmid);
            if (int32_t{ylow} * ymid <= 0) {
                xhigh = xmid;
                yhigh = ymid;
            } else {
                xlow = xmid;
                ylow = ymid;
            }
        }
        xlow = Cross(xlow, ylow, xhigh, yhigh);
        lsp[found++] = xlow;
        // The next root belongs to the other polynomial, so its value is needed here: the search
        // goes on from this root to the next grid point.
        ylow = evaluate(xlow);
    }
    return found == kOrder ? lsp : lspOld;
}

}  // namespace g729
