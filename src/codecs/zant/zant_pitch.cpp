/*
 * Finds how strongly the signal repeats and codes that repetition. zant_open_loop_pitch looks for
 * a rough lag in a weighted signal at half the rate, and zant_classify_pitch refines it on the
 * signal itself to decide which subframes get a pitch. zant_search_adaptive then picks lag,
 * smoothing and gain for a subframe and leaves in the target what they don't explain. The gain is
 * capped by tZantTaming, which follows how far an error in the past excitation could grow, so its
 * Update has to follow the subframes in order.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_kernels.h"

// Periodicity: a rough lag for each half frame, whether it is worth coding, and the exact lag.

namespace {

constexpr int kFractionalLags = 169;  // from here on only whole lags are coded

// Correlation between whole lags, in units of 1/32768.
constexpr float kCorrelationFilter[13] = {29519, 24906, 13896, 2755, -3459, -3969, -1561,
                                          534,   1023,  516,   0,    -194,  0};

float Normalised(float correlation, float energy) {
    return energy > 0 ? correlation / std::sqrt(energy) : correlation;
}

struct tRange {
    int from, to;
};

tRange RangeAround(int lag, int below, int length) {
    // At either end the range is moved rather than cut, so it always has length + 1 lags and the
    // relative lag code keeps its span.
    const int from = std::max(lag - below, kZantMinLag);
    return from + length > kZantMaxLag ? tRange{kZantMaxLag - length, kZantMaxLag}
                                       : tRange{from, from + length};
}

int OpenLoopLag(const float* x) {
    // Half a frame at half the rate. The search reads up to 143 samples before x.
    constexpr int kHalf = kZantFrame / 4;
    constexpr tRange kRanges[] = {{80, 143}, {40, 79}, {20, 39}};
    int chosen = 0;
    float chosenValue = 0;
    for (const tRange& range : kRanges) {
        int best = range.to;
        float bestCorrelation = -FLT_MAX;
        for (int lag = range.to; lag >= range.from; --lag) {
            const float correlation = zant_dot(x, x - lag, kHalf);
            // Lags run downwards and equal values replace the best, so a tie goes to the shorter
            // lag.
            if (correlation < bestCorrelation) continue;
            best = lag;
            bestCorrelation = correlation;
        }
        const float energy = zant_energy(x - best, kHalf);
        const float value = energy > 0 ? bestCorrelation / std::sqrt(energy) : 0;
        // Shorter lags are preferred: multiples of the period correlate as well.
        if (chosen == 0 || (energy > 0 && value > 0.85f * chosenValue)) {
            chosen = best;
            chosenValue = value;
        }
    }
    // Back to the full rate: 20 to 143 here are lags of 40 to 286.
    return 2 * chosen;
}

// Correlation of the target with the past excitation at each lag, after the filter `h`.
class tLagCorrelation {
public:
    // Interpolation reads from lag - 4 to lag + 4, so that many values are needed beyond both ends
    // of the range.
    static constexpr int kMargin = 4;

    tLagCorrelation(tRange range, const float* excitation, const tZantVector& target,
                    const tZantVector& h)
        : first_(range.from - kMargin) {
        // Only the first lag is convolved in full. The next one shifts the vector by a sample and
        // lets an older one in at the front, so y moves up by one and gains next * h. The loop
        // over n runs downwards because it needs the old y[n - 1]. Lags shorter than a subframe
        // also read excitation[0] and on, so the search has to come before that is overwritten.
        tZantVector y;
        zant_convolve(excitation - first_, h.data(), y.data());
        for (int lag = first_; lag <= range.to + kMargin; ++lag) {
            values_[lag - first_] = Normalised(zant_dot(target.data(), y.data(), kZantSubframe),
                                               zant_energy(y.data(), kZantSubframe));
            const float next = excitation[-lag - 1];
            for (int n = kZantSubframe - 1; n > 0; --n) y[n] = y[n - 1] + next * h[n];
            y[0] = next * h[0];
        }
    }

    float At(int lag) const { return values_[lag - first_]; }

    float At(int lag, int thirds) const {
        // Two thirds below 60 are one third above 59; the filter is only laid out for 0 to 2
        // thirds.
        if (thirds < 0) {
            --lag;
            thirds += 3;
        }
        // The filter's scale of 32768 is left in. Such sums may be compared with each other but
        // not with the plain At(lag).
        float sum = 0;
        for (int i = 0; i <= 3; ++i) sum += At(lag - i) * kCorrelationFilter[thirds + 3 * i];
        for (int i = 1; i <= 4; ++i) sum += At(lag + i) * kCorrelationFilter[3 * i - thirds];
        return sum;
    }

private:
    const int first_;
    // Room for 21 lags and both margins, which is the widest range that is asked for.
    std::array<float, 20 + 1 + 2 * kMargin> values_;
};

struct tLag {
    int lag, fraction;
};

tLag SearchLag(const tLagCorrelation& correlation, tRange range, bool relative) {
    // The best whole lag comes first, the longer one in a tie, and then thirds are tried around it
    // only.
    int lag = range.from;
    for (int k = range.from; k <= range.to; ++k)
        if (correlation.At(k) >= correlation.At(lag)) lag = k;
    if (!relative && lag >= kFractionalLags) return {lag, 0};

    // At the ends of what can be coded, the step of two thirds is left out, since it would lead to
    // a lag outside.
    const int lowest = lag == (relative ? range.from : kZantMinLag) ? -1 : -2;
    const bool atTop = relative ? lag == range.to && lag != range.from : lag == kFractionalLags - 1;
    const int highest = atTop ? 1 : 2;
    int fraction = lowest;
    float best = correlation.At(lag, lowest);
    for (int f = lowest + 1; f <= highest; ++f) {
        const float value = correlation.At(lag, f);
        if (value <= best) continue;
        best = value;
        fraction = f;
    }

    // Fractions are coded as -1, 0 or 1, so two thirds move to the neighbour: 60 + 2/3 becomes 61
    // - 1/3.
    if (fraction == -2) {
        --lag;
        fraction = 1;
    } else if (fraction == 2) {
        ++lag;
        fraction = -1;
    }
    if (lag > kZantMaxLag) return {kZantMaxLag, 1};
    if (lag < kZantMinLag) return {kZantMinLag, -1};
    if (lag >= kFractionalLags && !relative) return {lag, 0};
    return {lag, fraction};
}

// The adaptive vector's filtered form, its quantised gain, and the target without it.
struct tAdaptiveCandidate {
    uint32_t gainIndex = 0;
    tZantVector rest;

    tAdaptiveCandidate(const float* vector, const tZantVector& h, const tZantVector& target,
                       uint32_t maxGainIndex) {
        tZantVector y;
        zant_convolve(vector, h.data(), y.data());
        // The 0.01 keeps a silent vector from dividing by zero. A negative correlation gives gain
        // 0, as the sign can't be coded.
        const float gain = std::max(0.f, zant_dot(target.data(), y.data(), kZantSubframe) /
                                             (zant_energy(y.data(), kZantSubframe) + 0.01f));
        // The nearest gain up to the limit is taken, the lower index in a tie.
        for (uint32_t i = 1; i <= maxGainIndex; ++i)
            if (std::fabs(kZantPitchGains[i] - gain) < std::fabs(kZantPitchGains[gainIndex] - gain))
                gainIndex = i;
        for (int n = 0; n < kZantSubframe; ++n)
            rest[n] = target[n] - kZantPitchGains[gainIndex] * y[n];
    }

    float Error() const { return zant_energy(rest.data(), kZantSubframe); }
};

}  // namespace

void tZantRangeTracker::Update(float value) {
    constexpr float kRate = 0.01f;
    const auto approach = [value](float& level, float rate) { level += rate * (value - level); };
    // Only the end nearer to the value follows it, ten times faster when the value lies outside. A
    // value in the upper half also draws the lower end up slowly: with 0 and 1, a value of 0.8
    // gives 0.00008 and 0.9998.
    if (value > (low + high) / 2) {
        approach(high, value > high ? kRate : kRate / 10);
        approach(low, kRate / 100);
    } else {
        approach(low, low > value ? kRate : kRate / 10);
    }
}

float tZantRangeTracker::Normalise(float value) const {
    return std::clamp((value - low) / std::max(high - low, FLT_EPSILON), 0.f, 1.f);
}

uint32_t tZantTaming::MaxGainIndex(int lag) const {
    constexpr float kMaxError = 200;
    if (gainLimitCounter >= kZantGainLimitCount) return kZantLimitedGain;
    const float worst = WorstError(lag);
    // Goes down from the highest gain until gain times error is at most 200: an error of 250
    // allows gains up to 0.8. It stops at kZantLimitedGain even if that is still too much.
    uint32_t index = std::size(kZantPitchGains) - 1;
    while (index > kZantLimitedGain && kZantPitchGains[index] * worst > kMaxError) --index;
    return index;
}

void tZantTaming::Update(int lag, uint32_t gainIndex) {
    float gain = kZantPitchGains[gainIndex];
    // Each subframe adds an error of 1 to what it takes over from the past. A steady gain of 0.5
    // settles at 2, while a gain of 1 grows without end. The figure must be computed before the
    // shift, as lags count from the old subframes.
    const float error = 1 + gain * WorstError(lag);
    std::copy_backward(errors.begin(), errors.end() - 1, errors.end());
    errors[0] = error;
    zant_limit_pitch_gain(gainIndex, gain, gainLimitCounter);
}

// A lag reaches into two subframes. One figure for all would miss chords, whose subframes may form
// two chains, one with high gains and one with low ones.
float tZantTaming::WorstError(int lag) const {
    // errors[0] is the latest subframe. The first index belongs to the newest sample that the lag
    // reaches, the second to the oldest; below a subframe the first is held at 0.
    return std::max(errors[std::max(lag - kZantSubframe, 0) / kZantSubframe],
                    errors[(lag - 1) / kZantSubframe]);
}

tZantOpenLoopLags zant_open_loop_pitch(tZantEncState& state, const tZantLpcSets& weighted) {
    float x[3 + kZantFrame];
    // The filter below has five taps, so the first output needs the last three samples of the
    // frame before.
    std::copy_n(state.decimation, 3, x);
    for (int s = 0; s < kZantSubframes; ++s) {
        float* subframe = x + 3 + s * kZantSubframe;
        zant_fir_filter(state.Coded() + s * kZantSubframe, subframe, weighted[s], kZantSubframe);
        zant_first_order(subframe, 0.68f, state.weightingTilt);
    }
    for (int i = 0; i < 3; ++i) {
        const float last = x[kZantFrame + i];
        state.decimation[i] = std::fabs(last) < 1e-10f ? 0.f : last;
    }

    float* decimated = state.decimated + kZantDecimatedPast;
    for (int n = 0; n < kZantFrame / 2; ++n) {
        const float* b = x + 2 * n;
        // The taps add up to 1, so the level is kept while the signal is smoothed for dropping
        // every second sample.
        decimated[n] = 0.13f * (b[0] + b[4]) + 0.23f * (b[1] + b[3]) + 0.28f * b[2];
    }
    return {OpenLoopLag(decimated), OpenLoopLag(decimated + kZantFrame / 4)};
}

void zant_classify_pitch(tZantEncState& state, const tZantOpenLoopLags& lags, bool isTone,
                         tZantFrameParams& frame) {
    int lag = 0;
    for (int s = 0; s < kZantSubframes; ++s) {
        const float* x = state.Coded() + s * kZantSubframe;
        // Even subframes start from the open-loop lag of their half frame, odd ones from the lag
        // just found for the subframe before.
        const tRange range = RangeAround(s % 2 ? lag : lags[s / 2], 10, 20);
        float best = -FLT_MAX;
        for (int k = range.from; k <= range.to; ++k) {
            const float value =
                Normalised(zant_dot(x, x - k, kZantSubframe), zant_energy(x - k, kZantSubframe));
            if (value < best) continue;
            best = value;
            lag = k;
        }

        tZantVector prediction;
        // Where the lag is shorter than the subframe, the prediction repeats itself instead of
        // reading samples it should predict.
        for (int n = 0; n < kZantSubframe; ++n)
            prediction[n] = n < lag ? x[n - lag] : prediction[n - lag];
        const float rho =
            std::sqrt(std::max(0.f, zant_dot(x, prediction.data(), kZantSubframe) /
                                        (zant_energy(prediction.data(), kZantSubframe) + 0.01f)));
        // The share of the signal that the prediction leaves, as a ratio of amplitudes: 0 when it
        // fits exactly, and 1 when there is no positive correlation.
        float error = 1;
        if (rho >= 1e-10f) {
            const float energy = zant_energy(x, kZantSubframe);
            float sum = 0;
            for (int n = 0; n < kZantSubframe; ++n) {
                const float d = x[n] - rho * prediction[n];
                sum += d * d;
            }
            error = std::min(std::sqrt(sum / (energy < 1e-10f ? 1.f : energy)), 1.f);
        }
        // The range must know this value before it is normalised, so that the threshold adapts to
        // the signal at hand.
        state.pitchRange.Update(error);
        // Of a tone the range knows only one value, which tells nothing.
        frame.pitch[s] = isTone || state.pitchRange.Normalise(error) < 0.7f;
        frame.onset[s] = rho > 1.f;

        // One subframe after a periodic one is still coded with a pitch: found 1, 0, 0 becomes 1,
        // 1, 0.
        if (frame.pitch[s]) {
            state.pitchHangover = 0;
        } else if (state.pitchHangover < 1) {
            ++state.pitchHangover;
            frame.pitch[s] = 1;
        }
    }
}

void zant_search_adaptive(tZantFrameParams& frame, int subframe, int openLoopLag,
                          const tZantVector& response, float* excitation, tZantVector& target,
                          const tZantTaming& taming, int& previousLag) {
    const bool relative = frame.HasRelativeLag(subframe);
    const tRange range =
        relative ? RangeAround(previousLag, 10, 20) : RangeAround(openLoopLag, 6, 12);
    const tLag found =
        SearchLag(tLagCorrelation(range, excitation, target, response), range, relative);
    previousLag = found.lag;

    tZantPitchCode& code = frame.pitchCode[subframe];
    // The three forms of the code. Whole lags start at 169 + 220 = 389, above the last fractional
    // one, 3 * 168 + 1 - 118 = 387. Relative codes run from 1 to 3 * 20 + 1 + 2 = 63, counted from
    // a range that follows from previousLag, so whoever decodes them needs the same one.
    int lagCode = found.lag + 220;
    if (relative)
        lagCode = 3 * (found.lag - range.from) + found.fraction + 2;
    else if (found.lag < kFractionalLags)
        lagCode = 3 * found.lag + found.fraction - 118;
    code.lagCode = static_cast<uint32_t>(lagCode);

    zant_adaptive_vector(excitation, found.lag, found.fraction);
    tZantVector smooth;
    zant_smooth_vector(excitation, smooth.data());
    const uint32_t maxGainIndex = taming.MaxGainIndex(found.lag);
    // Both forms are tried with their own best gain under the same limit; in a tie the plain one
    // stays.
    const tAdaptiveCandidate plain(excitation, response, target, maxGainIndex),
        smoothed(smooth.data(), response, target, maxGainIndex);
    code.smoothing = plain.Error() > smoothed.Error();
    if (code.smoothing) std::ranges::copy(smooth, excitation);
    const tAdaptiveCandidate& chosen = code.smoothing ? smoothed : plain;
    code.gainIndex = chosen.gainIndex;
    // What remains is the target for whatever is searched next, so it must be taken from the form
    // that was chosen.
    target = chosen.rest;
    for (int n = 0; n < kZantSubframe; ++n) excitation[n] *= kZantPitchGains[code.gainIndex];
}
