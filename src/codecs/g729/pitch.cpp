/*
 * Finds the pitch lag from coarse to fine, and then its gain. Pitch_ol_fast gives one rough lag
 * for the frame, and FirstLagRange turns it into a few candidates; SecondLagRange does so around
 * the lag found for the first subframe. Pitch_fr3_fast picks the candidate that matches the target
 * best, to a third of a sample where the index allows it, and leaves its excitation in place.
 * Enc_lag3 makes the index, and G_pitch fits the filtered vector to the target.
 */
#include "codecs/g729/pitch.h"

#include <cstdlib>

namespace g729 {

namespace {

int32_t Dot(const int16_t* x, const int16_t* y, int n, int step = 1, int32_t start = 0) {
    for (int i = 0; i < n; i += step) start = L_mac(start, x[i], y[i]);
    return start;
}

// The best lag of a section, with its correlation over the root of the energy.
struct tSection {
    int lag;
    int32_t correlation = INT32_MIN;
    int16_t normalised = 0;

    void Try(const int16_t* signal, int candidate) {
        const int32_t sum = Dot(signal, signal - candidate, kFrame, 2);
        if (sum <= correlation) return;
        correlation = sum;
        lag = candidate;
    }

    void Normalise(const int16_t* signal) {
        // Starts at 1, so that silence does not hand Inv_sqrt a zero. Needs the final lag, so it
        // runs after the last Try.
        const int32_t energy = Dot(signal - lag, signal - lag, kFrame, 2, 1);
        normalised = extract_l(Mpy_32(L_Extract(correlation), L_Extract(Inv_sqrt(energy))));
    }
};

// Sum of products, brought to full scale. Returns false when it leaves 32 bits on the way.
bool Correlate(const tSubframe& x, const tSubframe& y, int32_t start, tScaled& result) {
    int64_t sum = start;
    for (int i = 0; i < kSubframe; ++i) {
        sum += int64_t{2} * x[i] * y[i];
        if (sum != Sat32(sum)) return false;
    }
    const int32_t whole = static_cast<int32_t>(sum);
    const int shift = norm_l(whole);
    result = {L_round(whole << shift), shift};
    return true;
}

}  // namespace

int Pitch_ol_fast(const int16_t* wsp) {
    int64_t energy = 0;
    for (int i = -kMaxLag; i < kFrame; i += 2) energy += 2 * wsp[i] * int64_t{wsp[i]};
    // Three bits change the energy by a factor of 64: 2^20 grows to 2^26 and still fits.
    const int shift = energy > INT32_MAX ? -3 : energy < 1 << 20 ? 3 : 0;
    int16_t scaled[kMaxLag + kFrame];
    for (int i = 0; i < kMaxLag + kFrame; ++i) scaled[i] = shl(wsp[i - kMaxLag], shift);
    const int16_t* signal = scaled + kMaxLag;

    tSection s1{20}, s2{40}, s3{80};
    for (int lag = 20; lag < 40; ++lag) s1.Try(signal, lag);
    for (int lag = 40; lag < 80; ++lag) s2.Try(signal, lag);
    for (int lag = 80; lag < kMaxLag; lag += 2) s3.Try(signal, lag);
    // Kept apart because Try may move s3.lag. The odd neighbours can reach 79 and 143, which the
    // loop does not visit.
    const int even = s3.lag;
    s3.Try(signal, even + 1);
    s3.Try(signal, even - 1);
    for (tSection* section : {&s1, &s2, &s3}) section->Normalise(signal);

    // A lag whose double or triple is good as well is likely to be the pitch itself.
    int16_t max1 = s1.normalised, max2 = s2.normalised;
    const int16_t max3 = s3.normalised;
    // Lags of 50 and 101 are 1 apart once the first is doubled, so max2 gains a quarter of max3.
    // This goes before s1, which takes its fifth (6554 in Q15) from the raised max2.
    if (std::abs(2 * s2.lag - s3.lag) < 5) max2 = add(max2, max3 >> 2);
    if (std::abs(3 * s2.lag - s3.lag) < 7) max2 = add(max2, max3 >> 2);
    if (std::abs(2 * s1.lag - s2.lag) < 5) max1 = add(max1, mult(max2, 6554));
    if (std::abs(3 * s1.lag - s2.lag) < 7) max1 = add(max1, mult(max2, 6554));

    int lag = s1.lag;
    // Equal values stay with the shorter lag.
    if (max1 < max2) {
        max1 = max2;
        lag = s2.lag;
    }
    return max1 < max3 ? s3.lag : lag;
}

tLagRange FirstLagRange(int openLoopLag) {
    // Clamped so that seven lags remain at the upper end too: 142 gives 137 to 143.
    const int min = std::clamp(openLoopLag - 3, kMinLag, kMaxLag - 6);
    return {min, min + 6};
}

tLagRange SecondLagRange(int lag) {
    const int min = std::clamp(lag - 5, kMinLag, kMaxLag - 9);
    return {min, min + 9};
}

tSubframe Cor_h_X(const tSubframe& h, const tSubframe& x) {
    std::array<int32_t, kSubframe> sums;
    int32_t peak = 0;
    for (int i = 0; i < kSubframe; ++i) {
        sums[i] = Dot(&x[i], &h[0], kSubframe - i);
        peak = std::max(peak, L_abs(sums[i]));
    }
    // A peak of 2^24 has 6 spare bits, moves down by 12 and leaves 4096. Capping at 16 keeps the
    // shift from turning negative on faint input.
    const int shift = 18 - std::min(norm_l(peak), 16);
    tSubframe result;
    for (int i = 0; i < kSubframe; ++i) result[i] = extract_l(sums[i] >> shift);
    return result;
}

tLag Pitch_fr3_fast(int16_t* exc, const tSubframe& target, const tSubframe& h, tLagRange range,
                    int subframe) {
    // Correlating this with the plain excitation equals correlating the target with the filtered
    // one, which saves a filtering for each lag.
    const tSubframe backward = Cor_h_X(h, target);
    tLag best{};
    int32_t most = INT32_MIN;
    for (int lag = range.min; lag <= range.max; ++lag) {
        // Lags below 40 read on into exc[0] and beyond, so what the caller left there counts.
        const int32_t correlation = Dot(&backward[0], exc - lag, kSubframe);
        if (correlation <= most) continue;
        most = correlation;
        best.lag = static_cast<int16_t>(lag);
    }
    Pred_lt_3(exc, best);
    if (subframe == 0 && best.lag > 84) return best;

    tSubframe vector;
    std::copy_n(exc, kSubframe, vector.begin());
    // Measured again on the output of Pred_lt_3, so that all three fractions compare alike. Each
    // try overwrites exc, hence the copy of the best in `vector`.
    most = Dot(&backward[0], exc, kSubframe);
    for (const int16_t fraction : {-1, 1}) {
        Pred_lt_3(exc, {best.lag, fraction});
        const int32_t correlation = Dot(&backward[0], exc, kSubframe);
        if (correlation <= most) continue;
        most = correlation;
        best.fraction = fraction;
        std::copy_n(exc, kSubframe, vector.begin());
    }
    std::copy(vector.begin(), vector.end(), exc);
    return best;
}

int16_t Enc_lag3(tLag lag, int shortest, int subframe) {
    // From a shortest lag of 55, 60 - 1/3 gives 3 x 5 + 2 - 1 = 16. In the first subframe 85 gives
    // 197, 86 gives 198 and 143 gives 255, without a gap where the thirds end.
    if (subframe == 1) return static_cast<int16_t>(3 * (lag.lag - shortest) + 2 + lag.fraction);
    return static_cast<int16_t>(lag.lag <= 85 ? 3 * lag.lag - 58 + lag.fraction : lag.lag + 112);
}

tPitchGain G_pitch(const tSubframe& xn, const tSubframe& y1) {
    tSubframe quiet;
    for (int i = 0; i < kSubframe; ++i) quiet[i] = y1[i] >> 2;
    tScaled y1y1, xny1;
    if (!Correlate(y1, y1, 1, y1y1)) {
        // Quartering both factors makes the sum 16 times smaller, which takes 4 off the exponent;
        // below, one factor takes 2.
        Correlate(quiet, quiet, 1, y1y1);
        y1y1.exponent -= 4;
    }
    if (!Correlate(xn, y1, 0, xny1)) {
        Correlate(xn, quiet, 0, xny1);
        xny1.exponent -= 2;
    }
    // Outside, the exponents are those of the plain products.
    tPitchGain result = {0, {y1y1.value, y1y1.exponent - 15}, {xny1.value, xny1.exponent - 15}};
    if (xny1.value <= 0) {
        result.xny1.exponent = 15;
        return result;
    }
    // Halving keeps the numerator below the normalised y1y1, as div_s needs, and makes the
    // quotient Q14. With equal exponents, 24576 over 16384 is 1.5 and gets cut to 1.2.
    const int16_t gain = div_s(xny1.value >> 1, y1y1.value);
    result.gain = std::min<int16_t>(shr(gain, xny1.exponent - y1y1.exponent), 19661);  // 1.2
    return result;
}

}  // namespace g729
