/*
 * Works on decoded speech one subframe at a time. Run takes the residue behind the numerator
 * filter, lets FilterPitch strengthen its period if it is speech, evens out the tilt, and
 * synthesises again through the denominator filter, before agc restores the loudness. Residues,
 * filter memory, last sample and gain carry over from one subframe to the next, so subframes must
 * come in order.
 */
#include "codecs/g729/post_filter.h"

namespace g729 {

namespace {

int32_t Correlate(const int16_t* x, const int16_t* y, int32_t start = 0) {
    for (int i = 0; i < kSubframe; ++i) start = L_mac(start, x[i], y[i]);
    return start;
}

int32_t QuarterEnergy(const int16_t* x) {
    int32_t energy = 0;
    for (int i = 0; i < kSubframe; ++i) energy = L_mac(energy, x[i] >> 2, x[i] >> 2);
    return energy;
}

}  // namespace

void tPostFilter::Run(const int16_t* synth, const tLpcPair& a, const std::array<int16_t, 2>& lags,
                      bool speech, int16_t* out) {
    for (int i = 0; i < 2; ++i, synth += kSubframe, out += kSubframe) {
        const tLpc numerator = Weight_Az(a[i], 18022);    // 0.55
        const tLpc denominator = Weight_Az(a[i], 22938);  // 0.7

        int16_t* res2 = &res2_[kMaxLag];
        Residu(numerator, synth, res2);
        // Quarter samples make the correlations 16 times smaller, so they saturate less readily.
        for (int k = 0; k < kSubframe; ++k) scalRes2_[kMaxLag + k] = res2[k] >> 2;

        std::copy_n(res2, kSubframe, out);
        if (speech) FilterPitch(lags[i], out);
        CompensateTilt(numerator, denominator, out);
        Syn_filt_update(denominator, out, out, synthMemory_);
        agc(synth, out);

        // Moves on in noise as well, so that the past is there when speech returns.
        std::copy(res2_.begin() + kSubframe, res2_.end(), res2_.begin());
        std::copy(scalRes2_.begin() + kSubframe, scalRes2_.end(), scalRes2_.begin());
    }
}

// Adds the residue of one pitch period ago, as far as the two are alike.
void tPostFilter::FilterPitch(int lag, int16_t* out) const {
    // Seven delays, none beyond the stored past: a lag of 142 tries 137 to 143.
    const int last = std::min(lag + 3, kMaxLag);
    const int16_t* scaled = &scalRes2_[kMaxLag];
    int32_t best = INT32_MIN;
    int delay = last - 6;
    for (int candidate = last - 6; candidate <= last; ++candidate) {
        const int32_t correlation = Correlate(scaled, scaled - candidate);
        if (correlation <= best) continue;
        best = correlation;
        delay = candidate;
    }
    best = std::max(best, 0);
    const int32_t delayed = Correlate(scaled - delay, scaled - delay, 1);
    const int32_t current = Correlate(scaled, scaled, 1);
    // One shift for all three keeps their ratios. The energies start at 1, so there is always
    // something to normalise.
    const int shift = norm_l(std::max({best, delayed, current}));
    const int16_t common = L_round(best << shift);
    const int16_t en = L_round(delayed << shift), en0 = L_round(current << shift);

    // Less than 3 dB of gain by prediction: no pitch.
    if (L_mult(common, common) < L_mult(en, en0) >> 1) return;

    int16_t gain = 10923, rest = 21845;  // 1/3 and 2/3, the most that is mixed in
    if (common <= en) {
        // The gain is common / (common + 2 en), which reaches 1/3 when both are equal. For 8192
        // and 16384, part is 2048 and sum 10240, so a fifth of the delayed residue is mixed with
        // four fifths of the present one.
        const int16_t part = mult(common, 16384) >> 1;
        const int16_t sum = add(part, en >> 1);
        gain = sum > 0 ? div_s(part, sum) : int16_t{0};
        rest = sub(32767, gain);
    }
    const int16_t* res2 = &res2_[kMaxLag];
    for (int i = 0; i < kSubframe; ++i)
        out[i] = add(mult(rest, res2[i]), mult(gain, res2[i - delay]));
}

void tPostFilter::CompensateTilt(const tLpc& numerator, const tLpc& denominator, int16_t* signal) {
    // The first 22 samples of the response of both filters together; how much neighbours resemble
    // each other there is the tilt. A negative one is left alone.
    int16_t h[22] = {};
    std::copy(numerator.begin(), numerator.end(), h);
    Syn_filt(denominator, h, h, 22, {});
    int32_t energy = 0, neighbours = 0;
    for (int i = 0; i < 22; ++i) energy = L_mac(energy, h[i], h[i]);
    for (int i = 0; i < 21; ++i) neighbours = L_mac(neighbours, h[i], h[i + 1]);
    int16_t tilt = 0;
    if (extract_h(neighbours) > 0)
        tilt = div_s(mult(extract_h(neighbours), 26214), extract_h(energy));  // 0.8

    const int16_t last = signal[kSubframe - 1];
    // Runs backwards, because each sample needs its neighbour before the change. memPre_ likewise
    // holds the unchanged last sample of the subframe before.
    for (int i = kSubframe - 1; i > 0; --i) signal[i] = sub(signal[i], mult(tilt, signal[i - 1]));
    signal[0] = sub(signal[0], mult(tilt, memPre_));
    memPre_ = last;
}

// Gives the output the level of the input.
void tPostFilter::agc(const int16_t* in, int16_t* out) {
    const int32_t energyOut = QuarterEnergy(out), energyIn = QuarterEnergy(in);
    if (energyOut == 0) {
        pastGain_ = 0;
        return;
    }
    int16_t target = 0;
    if (energyIn != 0) {
        // One bit less for the output keeps the numerator of div_s from exceeding the denominator;
        // the difference of the shifts is undone below.
        const int shiftOut = norm_l(energyOut) - 1, shiftIn = norm_l(energyIn);
        const int16_t ratio =
            div_s(L_round(L_shl(energyOut, shiftOut)), L_round(L_shl(energyIn, shiftIn)));
        const int32_t scaled = L_shr(L_shl(ratio, 7), shiftOut - shiftIn);
        target = mult(L_round(L_shl(Inv_sqrt(scaled), 9)), 3276);  // 0.1
    }
    int16_t gain = pastGain_;
    for (int i = 0; i < kSubframe; ++i) {
        // A tenth of the target gain and nine tenths of the old one settle near the target without
        // a jump. A gain of 4096 gives the sample back unchanged: x 2^13, x 2^3, then the upper
        // half.
        gain = add(mult(gain, 29491), target);  // 0.9
        out[i] = extract_h(L_shl(L_mult(out[i], gain), 3));
    }
    pastGain_ = gain;
}

}  // namespace g729
