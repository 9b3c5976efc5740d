/*
 * Computes the prediction filters of a frame and codes its spectrum. Each analysis windows the
 * speech, takes its autocorrelation and solves for the coefficients; zant_code_spectrum spreads
 * the two results over four subframes. From them it derives the weighted filters and, unless the
 * frame is of type Sid or None, the quantised ones, which are interpolated from the last quantised
 * spectrum to the new one. Both last spectra are kept in the state, so frames must come in order.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_kernels.h"

// Linear prediction: two analyses for each frame, at its middle and at its end.

namespace {

constexpr int kWindow = 400;
constexpr int kWindowTail = 80;

// Where speech is loud, errors are heard less, and more of them are let through. By that rule a
// tone would be left out altogether: beeps, alarms, whistling. It is told by how well a few poles
// predict it; those of speech do so at low frequencies only.
constexpr float kSpeechWeighting = 0.95f;
// Applied as a power that grows with the coefficient: 0.7, 0.49 and so on for a tone, against
// 0.95, 0.9025 for speech.
constexpr float kToneWeighting = 0.7f;
constexpr int kToneOrder = 4;
constexpr double kToneGain = 100;
constexpr double kLowTone = 0.94;  // the correlation of neighbouring samples at 900 Hz

struct tWindows {
    float middle[kWindow];
    float end[kWindow];
    double lag[kZantOrder + 1];

    tWindows() {
        using std::numbers::pi;
        for (int n = 0; n < kWindow; ++n) {
            const int half = std::min(n, kWindow - 1 - n);
            middle[n] = static_cast<float>(0.54 - 0.46 * std::cos(2 * pi * half / (kWindow - 1)));
            // The end window rises over 320 samples and falls within 80, so it puts its weight on
            // the newest speech. Its cosine goes from 1 to nearly 0, since 2 * pi * 79 / 319 is
            // close to pi / 2.
            const int tail = n - (kWindow - kWindowTail);
            end[n] = static_cast<float>(tail < 0 ? 0.54 - 0.46 * std::cos(2 * pi * n / 639)
                                                 : std::cos(2 * pi * tail / 319));
        }
        lag[0] = 1.0001f;  // a floor of white noise
        for (int k = 1; k <= kZantOrder; ++k) {
            // Damps the higher lags by a Gaussian, which widens each peak by about 60 Hz at 16000
            // samples a second and keeps the recursion below well behaved.
            const double spread = 2 * pi * 60 * k / 16000;
            lag[k] = static_cast<float>(std::exp(-0.5 * spread * spread));
        }
    }
};

const tWindows& Windows() {
    static const tWindows windows;
    return windows;
}

tZantSpectrum Analyse(const float* speech, const float* window) {
    float x[kWindow];
    for (int n = 0; n < kWindow; ++n) x[n] = speech[n] * window[n];
    double r[kZantOrder + 1];
    for (int k = 0; k <= kZantOrder; ++k) r[k] = zant_dot(x, x + k, kWindow - k);
    // In silence the autocorrelation is 1 and zeros, which gives coefficients of 0 instead of a
    // division by nothing.
    r[0] = std::max(r[0], 1.0);
    for (int k = 0; k <= kZantOrder; ++k) r[k] *= Windows().lag[k];

    // Levinson and Durbin
    tZantSpectrum result;
    double a[kZantOrder + 1] = {1}, error = r[0];
    for (int order = 1; order <= kZantOrder; ++order) {
        double sum = 0;
        for (int k = 0; k < order; ++k) sum += a[k] * r[order - k];
        const double reflection = -sum / std::max<double>(error, FLT_MIN);
        a[order] = 0;
        // Works in place from both ends, so the two old values are read before either is written.
        // The middle one, where k meets m, must be updated once only.
        for (int k = 1, m = order - 1; k <= m; ++k, --m) {
            const double ak = a[k], am = a[m];
            a[k] = ak + reflection * am;
            if (k != m) a[m] = am + reflection * ak;
        }
        a[order] = reflection;
        error *= 1 - reflection * reflection;
        // The error at this point is what four poles leave. A tone leaves less than a hundredth of
        // the energy, and its neighbouring samples are less alike than at 900 Hz.
        if (order == kToneOrder) result.isTone = r[0] > kToneGain * error && r[1] < kLowTone * r[0];
    }

    for (int k = 0; k < kZantOrder; ++k) result.lpc[k] = static_cast<float>(a[k + 1]);
    result.valid = zant_lpc_to_lsf(result.lpc, result.lsf);
    return result;
}

tZantLsf Halfway(const tZantLsf& a, const tZantLsf& b) {
    tZantLsf lsf;
    for (int i = 0; i < kZantOrder; ++i) lsf[i] = 0.5f * (a[i] + b[i]);
    return lsf;
}

uint32_t ChoosePattern(const tZantLsf& from, const tZantLsf& to,
                       const tZantLsf (&targets)[kZantSubframes], const tZantLsf& weights) {
    uint32_t best = 0;
    float bestError = FLT_MAX;
    // Compares with the spectra before quantisation, so the pattern also makes up for some of the
    // quantisation error. The lower pattern wins a tie.
    for (uint32_t pattern = 0; pattern < 4; ++pattern) {
        float error = 0;
        for (int s = 0; s < kZantSubframes; ++s) {
            const float factor = kZantInterpolation[pattern][s];
            for (int i = 0; i < kZantOrder; ++i) {
                const float d = factor * (to[i] - from[i]) + from[i] - targets[s][i];
                error += weights[i] * d * d;
            }
        }
        if (error >= bestError) continue;
        best = pattern;
        bestError = error;
    }
    return best;
}

}  // namespace

tZantSpectrum zant_analyse_middle(const tZantEncState& state) {
    // Starts 40 samples earlier than the other. This window peaks about 240 samples before the end
    // of the speech and the other about 80, so they are 160 samples or 10 ms apart.
    return Analyse(std::end(state.speech) - kWindow - 40, Windows().middle);
}

tZantSpectrum zant_analyse_end(const tZantEncState& state) {
    return Analyse(std::end(state.speech) - kWindow, Windows().end);
}

tZantFilters zant_code_spectrum(tZantEncState& state, tZantFrameParams& frame) {
    // Copied, because the state gets the new spectrum before the targets are formed.
    const tZantLsf previous = state.previousLsf;
    tZantSpectrum middle = zant_analyse_middle(state);
    // A spectrum that couldn't be converted is replaced by the one before it in time.
    if (!middle.valid) middle.lsf = previous;
    tZantSpectrum end = zant_analyse_end(state);
    if (!end.valid) end.lsf = middle.lsf;
    state.previousLsf = end.lsf;

    const tZantLsf targets[kZantSubframes] = {Halfway(previous, middle.lsf), middle.lsf,
                                              Halfway(middle.lsf, end.lsf), end.lsf};
    const tZantLpcSets lpc = {zant_lsf_to_lpc(targets[0]), middle.lpc, zant_lsf_to_lpc(targets[2]),
                              end.lpc};

    tZantFilters filters;
    filters.isTone = end.isTone;
    const float weighting = end.isTone ? kToneWeighting : kSpeechWeighting;
    for (int s = 0; s < kZantSubframes; ++s) {
        float expansion = 1;
        for (int k = 0; k < kZantOrder; ++k)
            filters.weighted[s][k] = lpc[s][k] * (expansion *= weighting);
    }
    // Nothing is quantised here, and frame.lsf and frame.pattern stay untouched. The next frame
    // still needs a spectrum to interpolate from, so the unquantised one is kept.
    if (frame.type == tZantFrameType::Sid || frame.type == tZantFrameType::None) {
        filters.quantised = lpc;
        state.previousQuantisedLsf = end.lsf;
        return filters;
    }

    const tZantLsf weights = zant_lsf_weights(end.lpc, end.lsf);
    // A reference into the state: the state may only be overwritten after the pattern and the
    // filters are done, or they would interpolate from the new spectrum to itself.
    const tZantLsf& last = state.previousQuantisedLsf;
    tZantLsf quantised;
    // Sets the index and the decoded spectrum together, so that the filters come from what is
    // sent. False means that the result couldn't be made stable.
    const auto code = [&](const tZantLsf& lsf) {
        frame.lsf = zant_lsf_quantise(lsf, weights);
        quantised = zant_lsf_dequantise(frame.lsf.index);
        return zant_lsf_stabilise(quantised);
    };
    // The spectra of some tones are too crowded. The decoder then stays with its last one, which
    // after a loss is the wrong one: it needs ours again.
    if (!code(end.lsf) && !code(last)) quantised = last;
    frame.pattern = ChoosePattern(last, quantised, targets, weights);
    filters.quantised = zant_lsf_interp_lpc(last, quantised, frame.pattern);
    state.previousQuantisedLsf = quantised;
    return filters;
}
