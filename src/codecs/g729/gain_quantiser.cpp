/*
 * Finds the pair of table entries whose pitch and code gains leave the least error. Corr_xy2 turns
 * correlations into the five coefficients of that error; Qua_gain solves for the ideal gains, lets
 * Gbk_presel pick a window in each table and tries the 4 x 8 pairs inside. The winner goes through
 * ComposeGains, which also updates the memory, so the prediction has to be made before that.
 */
#include "codecs/g729/gain_quantiser.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int kFirstCandidates = 4;   // of 8 in gbk1
constexpr int kSecondCandidates = 8;  // of 16 in gbk2

tScaled Correlate(const tSubframe& x, const tSubframe& y, int exponent) {
    // L_mac adds twice each product, so starting at 1 keeps the sum odd: it can't cancel to 0,
    // which has no leading bit to normalise by.
    int32_t sum = 1;
    for (int i = 0; i < kSubframe; ++i) sum = L_mac(sum, x[i], y[i]);
    const int shift = norm_l(sum);
    return {L_round(L_shl(sum, shift)), shift + exponent};
}

struct tWide {
    int32_t value;
    int exponent;
};

// L_mult doubles the product, which the extra 1 in the exponent makes up for.
tWide Multiply(tScaled a, tScaled b) {
    return {L_mult(a.value, b.value), a.exponent + b.exponent + 1};
}

// a - b, brought to 16 bits; the sum has `headroom` bits to spare.
tScaled Subtract(tWide a, tWide b, int headroom) {
    // Both terms are shifted down to the smaller exponent, so aligning them can't overflow.
    const int exponent = std::min(a.exponent, b.exponent) - headroom;
    const int32_t difference =
        L_sub(L_shr(a.value, a.exponent - exponent), L_shr(b.value, b.exponent - exponent));
    const int shift = norm_l(difference);
    return {extract_h(L_shl(difference, shift)), exponent + shift - 16};
}

struct tBestGains {
    int16_t pitch;  // Q9
    int16_t code;   // Q2
};

// Where the error is least without quantisers. False where both vectors point the same way, so that
// any split between them is as good.
bool SolveGains(const tGainError& c, bool tame, tBestGains& best) {
    tWide squares = Multiply(c[0], c[2]);
    // Lowering an exponent by 2 multiplies the value by 4 without touching its bits.
    squares.exponent -= 2;  // 4 c0 c2
    const tScaled denominator = Subtract(squares, Multiply(c[4], c[4]), 0);
    if (denominator.value <= 0) return false;
    // The denominator is normalised and positive, so it is at least 16384, as div_s needs. The
    // quotient is 2^29 / value, hence the 29; the minus sign of the solution is put in here.
    const tScaled inverse = {negate(div_s(16384, denominator.value)), 29 - denominator.exponent};

    // Setting both derivatives to 0 gives gp = -(2 c2 c1 - c3 c4) / (4 c0 c2 - c4^2); gc is the
    // same with c0 and c2, and c1 and c3, exchanged.
    const auto solve = [&](tScaled square, tScaled own, tScaled other, int format) {
        tWide twice = Multiply(square, own);
        --twice.exponent;
        const tWide product = Multiply(Subtract(twice, Multiply(other, c[4]), 1), inverse);
        return extract_h(L_shr(product.value, product.exponent - 16 - format));
    };
    best = {solve(c[2], c[1], c[3], 9), solve(c[0], c[3], c[1], 2)};
    if (tame) best.pitch = std::min<int16_t>(best.pitch, 481);  // 0.94
    return true;
}

// Where the windows start. At most 4 and 8, so that windows of 4 and 8 entries stay inside tables
// of 8 and 16.
struct tCandidates {
    int first = 0;
    int second = 0;
};

// Both quantisers are ordered along a line each; only entries near the best gains are tried.
// Numbers after a name are its format.
tCandidates Gbk_presel(tBestGains best, int16_t gcode0) {
    const int32_t pitch20 = L_mult(coef[0][0], best.pitch);

    int16_t part = extract_h(L_add(pitch20, L_coef[1][1] >> 15));
    int32_t acc = L_sub(L_shl(best.code, 7), L_mult(part, gcode0));
    const int32_t x15 = L_mult(extract_h(L_shl(acc, 2)), -17103);

    part = mult(extract_h(L_sub(pitch20, L_coef[0][1] >> 10)), gcode0);
    acc = L_sub(L_mult(part, coef[1][0]), L_mult(coef[0][0], best.code) >> 3);
    const int32_t y16 = L_mult(extract_h(L_shl(acc, 2)), -17103);

    // The thresholds are ratios to gcode0, multiplied out to avoid a division; a negative gcode0
    // turns the comparison round.
    const auto isBeyond = [&](int32_t way, int16_t threshold, int shift) {
        const int32_t limit = L_mult(threshold, gcode0) >> shift;
        return gcode0 > 0 ? way > limit : way < limit;
    };
    tCandidates candidates;
    while (candidates.first < 4 && isBeyond(y16, thr1[candidates.first], 3)) ++candidates.first;
    while (candidates.second < 8 && isBeyond(x15, thr2[candidates.second], 5)) ++candidates.second;
    return candidates;
}

}  // namespace

tGainError Corr_xy2(const tPitchGain& pitch, const tSubframe& xn, const tSubframe& y1,
                    const tSubframe& y2) {
    tSubframe scaled;  // Q9
    // With y2 in Q9, a product with xn has exponent 9 + 1 for the doubling - 16 for the upper half
    // = -6. The cross terms count twice in the error, which makes it -7.
    for (int i = 0; i < kSubframe; ++i) scaled[i] = y2[i] >> 3;
    const tScaled xny2 = Correlate(xn, scaled, -7);
    return {pitch.y1y1,
            {negate(pitch.xny1.value), pitch.xny1.exponent - 1},
            Correlate(scaled, scaled, 3),
            {negate(xny2.value), xny2.exponent},
            Correlate(y1, scaled, -7)};
}

tQuantisedGains Qua_gain(const tSubframe& code, const tGainError& error, bool tame,
                         tGainMemory& memory) {
    const tPredictedGain predicted = Gain_predict(memory, code);
    const int16_t gcode0 = predicted.gcode0;
    const int exponent = predicted.exp_gcode0;

    // Stays at the start of both tables when there is no single best pair.
    tCandidates from;
    if (tBestGains best; SolveGains(error, tame, best))
        from = Gbk_presel(best, extract_h(L_shl(gcode0, 20 - exponent)));  // Q4

    // The coefficients at one scale, for gains in the formats of the loop below.
    const std::array<int, 5> exponents = {
        error[0].exponent + 13, error[1].exponent + 14, error[2].exponent + 2 * exponent - 21,
        error[3].exponent + exponent - 3, error[4].exponent + exponent - 4};
    // The coefficient with the least exponent keeps its bits and the others are shifted down to
    // it, so the five products below can be added directly.
    const int least = *std::min_element(exponents.begin(), exponents.end());
    std::array<tDouble, 5> c;
    for (int i = 0; i < 5; ++i)
        c[i] = L_Extract(L_shr(L_deposit_h(error[i].value), exponents[i] - least));

    int32_t smallest = INT32_MAX;
    int best1 = from.first, best2 = from.second;
    for (int i = from.first; i < from.first + kFirstCandidates; ++i) {
        for (int k = from.second; k < from.second + kSecondCandidates; ++k) {
            const int16_t gp = add(gbk1[i][0], gbk2[k][0]);  // Q14
            if (tame && gp >= 16383) continue;
            // Q12 times Q[exponent] gives Q[exponent - 3]. Its square is then in Q[2 exponent -
            // 21] and its product with gp in Q[exponent - 4], the offsets used in the exponents
            // above.
            const int16_t gc = mult(gcode0, extract_l((gbk1[i][1] + gbk2[k][1]) >> 1));
            int32_t sum = Mpy_32_16(c[0], mult(gp, gp));
            sum = L_add(sum, Mpy_32_16(c[1], gp));
            sum = L_add(sum, Mpy_32_16(c[2], mult(gc, gc)));
            sum = L_add(sum, Mpy_32_16(c[3], gc));
            sum = L_add(sum, Mpy_32_16(c[4], mult(gc, gp)));
            if (sum >= smallest) continue;
            smallest = sum;
            best1 = i;
            best2 = k;
        }
    }
    // The tables are searched in their own order, and map1 and map2 turn positions into the
    // indexes sent. ComposeGains wants the positions, not the mapped values.
    return {static_cast<int16_t>(map1[best1] * 16 + map2[best2]),
            ComposeGains(best1, best2, predicted, memory)};
}

}  // namespace g729
