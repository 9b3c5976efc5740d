/*
 * Quantises noise levels and makes the excitation that stands in for speech in a pause.
 * Calc_exc_rand has FillSubframe build two subframes in turn: random draws choose a lag, a weak
 * pitch gain, four pulses and some noise, and a quadratic then gives the pulses the gain that
 * brings the sum to the wanted energy. The random values come from the caller's seed, so two ends
 * that start from the same seed, gain and past excitation agree only if the number and order of
 * draws stay as they are. Both forms of Qua_Sidgain scale their energies and leave the choice of a
 * step to Quant_Energy.
 */
#include "codecs/g729/comfort_noise.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int16_t kMaxPulseGain = 5000;

// The energy is scaled by 2^shift, so shift comes off its logarithm. The lower steps are 4 dB
// apart and the upper ones 2 dB: level 4762 gives index 5 and 12 dB, level 4763 gives index 6 and
// 16 dB, and level 22111 gives index 31 and 66 dB. The two max calls keep the ranges from sliding
// into the step below.
tSidLevel Quant_Energy(int32_t energy, int shift) {
    const auto [exponent, fraction] = Log2(energy);
    // 1024 to the octave.
    const int16_t level = add(shl(Sat16(exponent - shift), 10), mult_r(fraction, 1024));
    if (level <= -2721) return {-12, 0};
    if (level > 22111) return {66, 31};
    if (level <= 4762) {
        const int16_t index = std::max<int16_t>(mult(add(level, 3401), 24), 1);
        return {static_cast<int16_t>(4 * index - 8), index};
    }
    const int16_t index =
        std::max<int16_t>(static_cast<int16_t>((mult(sub(level, 340), 193) >> 2) - 1), 6);
    return {static_cast<int16_t>(2 * index + 4), index};
}

// floor(sqrt(x / 2)), even.
int16_t Sqrt(int32_t x) {
    int16_t root = 0;
    // A bit stays if 2 x next^2 still fits in x, and the loop ends before bit 0, which makes the
    // root even. For x = 100, 8 gives 128 and is dropped, 4 gives 32 and 6 gives 72, so the root
    // is 6. A zero or negative x gives 0.
    for (int16_t bit = 0x4000; bit > 1; bit >>= 1) {
        const int16_t next = root + bit;
        if (L_mult(next, next) <= x) root = next;
    }
    return root;
}

struct tPulses {
    std::array<int, 4> position;
    std::array<bool, 4> positive;

    // Sum of x at the pulses, each with its sign.
    int16_t Correlate(const int16_t* x, int shift) const {
        int16_t sum = 0;
        for (int i = 0; i < 4; ++i) {
            const int16_t value = shr(x[position[i]], shift);
            sum = positive[i] ? add(sum, value) : sub(sum, value);
        }
        return sum;
    }
};

// Everything that is drawn for a subframe.
struct tDraw {
    tLag lag;
    tPulses pulses;
    int16_t gainPitch;  // Q14, below 0.5

    // Fields are taken from the low end of a word. The first word is used up: 2 + 6 bits for the
    // lag and 2 x 4 for two pulses. Lags run from 40 to 103, and a fraction drawn as 3 counts as
    // 0. The pulses lie on different remainders modulo 5, so no two share a sample.
    explicit tDraw(int16_t& seed) {
        uint16_t bits = static_cast<uint16_t>(Random(seed));
        const auto take = [&](int width) {
            const int value = bits & ((1 << width) - 1);
            bits >>= width;
            return value;
        };
        const int fraction = take(2) - 1;
        lag.fraction = static_cast<int16_t>(fraction == 2 ? 0 : fraction);
        lag.lag = static_cast<int16_t>(take(6) + 40);
        for (int i = 0; i < 2; ++i) {
            pulses.position[i] = 5 * take(3) + i;
            pulses.positive[i] = take(1);
        }
        bits = static_cast<uint16_t>(Random(seed));
        pulses.position[2] = 5 * take(3) + 2;
        pulses.positive[2] = take(1);
        const int track = take(1) + 3;
        pulses.position[3] = 5 * take(3) + track;
        pulses.positive[3] = take(1);
        gainPitch = Random(seed) & 0x1FFF;
    }
};

// Gaussian noise with half the gain, that is a quarter of the energy.
tSubframe DrawNoise(int16_t gain, int16_t& seed) {
    tSubframe noise;
    int32_t energy = 0;
    for (int16_t& sample : noise) {
        int32_t sum = 0;
        // A sum of twelve uniform values is close to Gaussian. It stays within 12 x 32768, so
        // after the shift by 7 a sample is at most 3072 in size.
        for (int i = 0; i < 12; ++i) sum += Random(seed);
        sample = extract_l(sum >> 7);
        energy = L_mac(energy, sample, sample);
    }
    // gain x sqrt(40) / 2, over the root of the energy
    const int16_t wanted = add(gain, mult_r(gain, 19043));
    const int32_t factor = Mpy_32_16(L_Extract(Inv_sqrt(energy >> 1)), wanted);
    const int shift = norm_l(factor);
    // Normalising first keeps the most bits in the upper half. The loop takes the shift out again,
    // and a negative count there shifts left.
    const int16_t normal = extract_h(factor << shift);
    for (int16_t& sample : noise) sample = shr_r(mult_r(sample, normal), shift - 14);
    return noise;
}

void FillSubframe(int16_t gain, int16_t* exc, int16_t& seed, tTaming* taming) {
    // The draw must come before the noise, since both move the same seed on.
    tDraw draw(seed);
    const tSubframe noise = DrawNoise(gain, seed);

    Pred_lt_3(exc, draw.lag);
    int16_t peak = 0;
    for (int i = 0; i < kSubframe; ++i) {
        exc[i] = add(mult_r(exc[i], shl(draw.gainPitch, 1)), noise[i]);
        peak = std::max(peak, abs_s(exc[i]));
    }

    // The pulses' gain g brings the subframe to the wanted energy: with b the excitation at the
    // pulses, 4 g^2 + 2 b g + (energy - wanted) = 0. All of it is scaled by powers of 2.
    int shift = peak ? std::max(3 - norm_s(peak), 0) : 0;
    // After the shift no sample exceeds 4096 in size, so 40 doubled squares reach at most 80 x
    // 2^24, about 1.34e9, and fit in 32 bits.
    int32_t energy = 0;
    for (int i = 0; i < kSubframe; ++i) {
        const int16_t scaled = exc[i] >> shift;
        energy = L_mac(energy, scaled, scaled);
    }
    const int32_t wanted = L_mult(gain, extract_l(L_mult(gain, kSubframe) >> 6));
    int16_t b = draw.pulses.Correlate(exc, shift) >> 1;
    int32_t delta = L_mac(L_sub(wanted >> (1 + 2 * shift), energy), b, b);
    ++shift;
    if (delta < 0) {
        // Too loud already: the noise alone has a solution.
        std::copy(noise.begin(), noise.end(), exc);
        int bits = 0;
        // Four samples are about to be summed in 16 bits: halving is enough while they are below
        // 16384, otherwise they are quartered.
        for (const int position : draw.pulses.position) bits |= abs_s(noise[position]);
        shift = bits & 0x4000 ? 2 : 1;
        b = draw.pulses.Correlate(exc, shift);
        // The noise holds a quarter of the wanted energy, so three quarters are left for the
        // pulses: 24576 / 32768 = 0.75.
        delta = L_mac(Mpy_32_16(L_Extract(wanted), 24576) >> (2 * shift - 1), b, b);
        // The past excitation has been overwritten, so the taming must see no pitch gain.
        draw.gainPitch = 0;
    }
    const int16_t root = Sqrt(delta);
    // These are twice the two solutions, still scaled. The one smaller in size is used, and the
    // shift by 2 - shift removes both the factor 2 and the scale.
    const int16_t x1 = sub(root, b), x2 = negate(add(b, root));
    const int16_t pulseGain = std::clamp<int16_t>(shr_r(abs_s(x2) < abs_s(x1) ? x2 : x1, 2 - shift),
                                                  -kMaxPulseGain, kMaxPulseGain);
    for (int i = 0; i < 4; ++i) {
        int16_t& sample = exc[draw.pulses.position[i]];
        sample = draw.pulses.positive[i] ? add(sample, pulseGain) : sub(sample, pulseGain);
    }
    if (taming) taming->update_exc_err(draw.gainPitch, draw.lag.lag);
}

}  // namespace

tSidLevel Qua_Sidgain(int16_t ener, int shift) {
    return Quant_Energy(Mpy_32_16(L_Extract(L_shl(ener, shift)), fact[0]), 0);
}

tSidLevel Qua_Sidgain(std::span<const int16_t> ener, std::span<const int16_t> shift) {
    const size_t count = ener.size();
    // At least one energy is needed, and the count also picks the entries of marg and fact. With
    // shifts 3 and 5 the energies move left by 16 - marg[2] and 14 - marg[2], which puts them on
    // one scale before they are added.
    const int common = *std::min_element(shift.begin(), shift.end()) + 16 - marg[count];
    int32_t sum = 0;
    for (size_t i = 0; i < count; ++i) sum = L_add(sum, L_shl(ener[i], common - shift[i]));
    return Quant_Energy(Mpy_32_16(L_Extract(sum), fact[count]), common);
}

int16_t SmoothNoiseGain(int16_t current, int16_t sent) {
    // The weights are 7/8 and 1/8 in Q15: from 800 towards 1600 the next gain is 700 + 200 = 900.
    return add(mult_r(current, 28672), mult_r(sent, 4096));
}

void Calc_exc_rand(int16_t gain, int16_t* exc, int16_t& seed, tTaming* taming) {
    // Silence draws nothing, so the seed stays where it was, but the taming still has to move on
    // by two subframes.
    if (gain == 0) {
        std::fill_n(exc, kFrame, int16_t{0});
        for (int i = 0; taming && i < 2; ++i) taming->update_exc_err(0, kSubframe + 1);
        return;
    }
    for (int i = 0; i < kFrame; i += kSubframe) FillSubframe(gain, exc + i, seed, taming);
}

}  // namespace g729
