/*
 * Turns filter coefficients into line spectral frequencies and back, repairs them and hands them
 * to the quantiser. The frequencies are roots of two polynomials, a sum and a difference built
 * from the filter, and belong to them in turn; both conversions rest on that and on ascending
 * order. A dequantised vector may break the order, so zant_lsf_stabilise comes before
 * zant_lsf_interp_lpc, which mixes two spectra into a filter for each subframe.
 */
#include "codecs/zant/zant_lsf.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <complex>
#include <numbers>
#include <utility>

#include "codecs/zant/zant_lsf_quantiser.h"

const tZantLsf kZantInitialLsf = {
    0.0492514f, 0.0718119f, 0.1075882f, 0.1548493f, 0.2037676f, 0.2471404f, 0.3014981f,
    0.3463093f, 0.3975251f, 0.4453434f, 0.4924962f, 0.5378902f, 0.5871485f, 0.6362748f,
    0.6883588f, 0.7412840f, 0.7952161f, 0.8465378f, 0.9001682f, 0.9542929f,
};

// Share of the current spectrum, by pattern and subframe. Values above 1 go a little beyond it:
// pattern 0 ends at 1.0083 of the way from the previous one.
const float kZantInterpolation[4][kZantSubframes] = {
    {0.2862f, 0.5983f, 0.8451f, 1.0083f},
    {0.2909f, 0.7535f, 0.9526f, 1.0184f},
    {0.1436f, 0.4315f, 0.8394f, 1.0303f},
    {0.0558f, 0.1632f, 0.4601f, 0.9728f},
};

namespace {

constexpr int kGrid = 120;

const tZantLsfQuantiser& Quantiser() {
    static const tZantLsfQuantiser quantiser(kZantLsfTables);
    return quantiser;
}

// One of the two polynomials that share the roots, as a Chebyshev series.
using tSeries = std::array<float, kZantOrder / 2 + 1>;

// Clenshaw's recurrence: f[0] belongs to the highest term, T10, and the last entry is the
// constant.
float Evaluate(const tSeries& f, float x) {
    float b1 = 0, b2 = 0;
    for (int i = 0; i < kZantOrder / 2; ++i) b2 = std::exchange(b1, 2 * x * b1 - b2 + f[i]);
    return x * b1 - b2 + f[kZantOrder / 2];
}

}  // namespace

tZantLpc zant_lsf_to_lpc(const tZantLsf& lsf) {
    // Both polynomials as products of factors 1 - 2 cos(w) z^-1 + z^-2.
    double polynomial[2][kZantOrder + 2] = {};
    for (int odd = 0; odd < 2; ++odd) {
        double* p = polynomial[odd];
        p[0] = 1;
        int degree = 0;
        for (int i = odd; i < kZantOrder; i += 2, degree += 2) {
            const double c = -2 * std::cos(std::numbers::pi * lsf[i]);
            // Downwards, so that p[k - 1] and p[k - 2] still belong to the product before this
            // factor; p[1] follows last for the same reason.
            for (int k = degree + 2; k >= 2; --k) p[k] += c * p[k - 1] + p[k - 2];
            p[1] += c;
        }
        const double sign = odd ? -1 : 1;
        // Brings in the root at z = -1 for the sum and at z = 1 for the difference. At index 21
        // the two then hold 1 and -1 and cancel, which leaves order 20.
        for (int k = kZantOrder + 1; k >= 1; --k) p[k] += sign * p[k - 1];
    }
    tZantLpc lpc;
    for (int k = 0; k < kZantOrder; ++k)
        lpc[k] = static_cast<float>((polynomial[0][k + 1] + polynomial[1][k + 1]) / 2);
    return lpc;
}

bool zant_lpc_to_lsf(const tZantLpc& lpc, tZantLsf& lsf) {
    static const auto grid = [] {
        std::array<float, kGrid + 1> points;
        for (int k = 0; k <= kGrid; ++k)
            points[k] = static_cast<float>(std::cos(std::numbers::pi * k / kGrid));
        return points;
    }();

    tSeries f[2];
    f[0][0] = f[1][0] = 1;
    for (int i = 1; i <= kZantOrder / 2; ++i) {
        const float a = lpc[i - 1], b = lpc[kZantOrder - i];
        // Divides out the fixed roots, 1 + z^-1 from the sum and 1 - z^-1 from the difference.
        f[0][i] = a + b - f[0][i - 1];
        f[1][i] = a - b + f[1][i - 1];
    }
    f[0].back() /= 2;
    f[1].back() /= 2;

    int found = 0;
    float high = grid[0], atHigh = Evaluate(f[0], high);
    for (int k = 1; k <= kGrid;) {
        // The grid falls from 1 to -1, so the roots come out in ascending frequency, the first
        // from f[0], then in turn.
        const tSeries& series = f[found % 2];
        float low = grid[k], atLow = Evaluate(series, low);
        if (atLow * atHigh > 0) {
            high = low;
            atHigh = atLow;
            ++k;
            continue;
        }
        for (int i = 0; i < 4; ++i) {
            const float middle = (low + high) / 2, atMiddle = Evaluate(series, middle);
            if (atLow * atMiddle <= 0) {
                high = middle;
                atHigh = atMiddle;
            } else {
                low = middle;
                atLow = atMiddle;
            }
        }
        // The product isn't positive here, so equal values mean that both are zero, and the
        // division would be 0 / 0.
        const float root = atHigh == atLow ? low : low - atLow * (high - low) / (atHigh - atLow);
        // Half-angle form of acos(root) / pi: a root of 0 gives 2 * (pi / 4) / pi = 0.5.
        lsf[found++] = static_cast<float>(2 * std::atan(std::sqrt((1 - root) / (1 + root))) /
                                          std::numbers::pi);
        if (found == kZantOrder) return true;
        // The next root belongs to the other polynomial and may lie within the same interval.
        high = root;
        atHigh = Evaluate(f[found % 2], root);
    }
    return false;
}

bool zant_lsf_stabilise(tZantLsf& lsf) {
    constexpr float kGap = 0.009375f;
    constexpr int kLast = kZantOrder - 1;

    bool sorted = false;
    for (int pass = 0; pass < 10 && !sorted; ++pass) {
        sorted = true;
        for (int i = 0; i < kLast; ++i) {
            if (lsf[i] <= lsf[i + 1]) continue;
            std::swap(lsf[i], lsf[i + 1]);
            sorted = false;
        }
    }
    // A pass without swaps is what proves the order, so a vector that still needed one in the
    // tenth pass is refused.
    if (!sorted) return false;

    // A neighbour gives way only as far as its own gap allows.
    const auto room = [](float gap, float wanted) {
        if (gap < kGap) return 0.f;
        // Half the surplus leaves the neighbour's gap above kGap: a gap of 0.013375 gives 0.002
        // and keeps 0.011375.
        return gap < 2 * kGap ? (gap - kGap) / 2 : wanted;
    };
    for (int round = 0; round < 10; ++round) {
        for (int i = 0; i < kLast; ++i) {
            const float distance = lsf[i + 1] - lsf[i];
            if (distance >= kGap) continue;
            float down = (kGap - distance) / 2, up = down;
            if (i > 0)
                down = room(lsf[i] - lsf[i - 1], down);
            else if (lsf[0] < kGap)
                down = lsf[0] / 2;
            if (i < kLast - 1)
                up = room(lsf[i + 2] - lsf[i + 1], up);
            else if (lsf[kLast] > 1 - kGap)
                up = (1 - lsf[kLast]) / 2;
            lsf[i] -= down;
            lsf[i + 1] += up;
        }
    }
    // Accepts 99% of kGap, as ten rounds may end just short of it. On false, lsf may already be
    // changed, so the caller needs its own copy of the old spectrum.
    for (int i = 0; i < kLast; ++i)
        if (static_cast<double>(lsf[i + 1]) - lsf[i] < 0.00928125) return false;
    return true;
}

tZantLpcSets zant_lsf_interp_lpc(const tZantLsf& previous, const tZantLsf& current,
                                 uint32_t pattern) {
    tZantLpcSets sets;
    for (int s = 0; s < kZantSubframes; ++s) {
        tZantLsf lsf;
        for (int i = 0; i < kZantOrder; ++i)
            lsf[i] = previous[i] + kZantInterpolation[pattern][s] * (current[i] - previous[i]);
        sets[s] = zant_lsf_to_lpc(lsf);
    }
    return sets;
}

tZantLsf zant_lsf_weights(const tZantLpc& lpc, const tZantLsf& lsf) {
    tZantLsf weights;
    for (int i = 0; i < kZantOrder; ++i) {
        const float angle = std::numbers::pi_v<float> * lsf[i];
        const std::complex<float> delay(std::cos(angle), -std::sin(angle));
        std::complex<float> sum = 0;
        // Horner's scheme from a20 down, so that sum + 1 is A(z) at this frequency.
        for (int k = kZantOrder - 1; k >= 0; --k)
            sum = std::complex<float>(
                (sum.real() + lpc[k]) * delay.real() - sum.imag() * delay.imag(),
                (sum.real() + lpc[k]) * delay.imag() + sum.imag() * delay.real());
        const float below = i > 0 ? lsf[i] - lsf[i - 1] : FLT_MAX;
        const float above = i < kZantOrder - 1 ? lsf[i + 1] - lsf[i] : FLT_MAX;
        const float power = std::norm(sum + 1.f);
        // Envelope power to the 0.3, divided by the distance to the nearer neighbour; at the ends
        // FLT_MAX leaves that to the one neighbour there is. The floors bound the result: a power
        // of 1e-10 gives a factor of 1000.
        weights[i] =
            std::pow(std::max(power, 1e-10f), -0.3f) / std::max(std::min(below, above), 1e-5f);
    }
    return weights;
}

tZantLsfIndex zant_lsf_quantise(const tZantLsf& lsf, const tZantLsf& weights) {
    return Quantiser().Quantise(lsf, weights);
}

tZantLsf zant_lsf_dequantise(uint64_t index) {
    return Quantiser().Dequantise(index);
}
