/*
 * Rates how well a frame repeats itself one pitch period later, as 1 minus the share of its energy
 * that the prediction misses. Analyze slides the frame in behind the last 120 samples, finds a
 * rough lag for each half of 80 samples, refines it for both subframes of 40 and sums their
 * squared errors. The only state is signal_, so frames must come in order and without gaps; after
 * a break, Reset clears the history.
 */
#include "media/pitch_gain_analyzer.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/dot.h"

namespace {

// With a reference of 100, a shorter lag wins from just above 85.
constexpr float kShorterLagBonus = 0.85f;
// A sum of squares over 160 samples: 640 is an effective level of 2. Quieter frames rate 0, which
// also keeps the division from a zero energy.
constexpr float kSilentEnergy = 640;

}  // namespace

float tPitchGainAnalyzer::Analyze(std::span<const float, kFrame> frame) {
    std::copy(signal_.end() - kMaxLag, signal_.end(), signal_.begin());
    std::copy(frame.begin(), frame.end(), signal_.begin() + kMaxLag);
    const float* const current = signal_.data() + kMaxLag;

    float error = 0;
    for (size_t half = 0; half < kFrame; half += kHalf) {
        const float* const subframe = current + half;
        const size_t openLoop = OpenLoopLag(subframe);
        const size_t lag = RefineLag(subframe, openLoop - 3, 6);
        error += PredictionError(subframe, lag);
        // The second subframe searches 6 lags to either side of the first one's result, as the
        // pitch drifts little in 5 ms.
        error +=
            PredictionError(subframe + kSubframe, RefineLag(subframe + kSubframe, lag - 6, 12));
    }
    const float energy = Dot(current, current, kFrame);
    // The error can exceed the energy when the match is poor, hence the clamp at 0.
    return energy > kSilentEnergy ? std::clamp(1 - error / energy, 0.0f, 1.0f) : 0.0f;
}

// The best of the long lags, unless a shorter one is nearly as good: multiples of the period match
// as well as the period.
size_t tPitchGainAnalyzer::OpenLoopLag(const float* half) const {
    // The energy of the half itself is left out, since it is the same for all lags compared.
    const auto likeness = [half](size_t lag, float product) {
        const float energy = Dot(half - lag, half - lag, kHalf);
        return energy > 0 ? product / std::sqrt(energy) : 0.0f;
    };
    size_t chosen = kMaxLag;
    float reference = likeness(kMaxLag, Dot(half, half - kMaxLag, kHalf));
    size_t longest = kMaxLag - 1;
    // Two ranges, 119 to 60 and then 59 to 30, measured against the winner so far.
    for (const size_t shortest : {kMaxLag / 2, kMinLag}) {
        size_t best = longest;
        float bestProduct = std::numeric_limits<float>::lowest();
        for (size_t lag = longest; lag >= shortest; --lag) {
            const float product = Dot(half, half - lag, kHalf);
            if (product < bestProduct) continue;
            bestProduct = product;
            best = lag;
        }
        const float found = likeness(best, bestProduct);
        if (found > kShorterLagBonus * reference) {
            chosen = best;
            reference = found;
        }
        longest = shortest - 1;
    }
    return chosen;
}

size_t tPitchGainAnalyzer::RefineLag(const float* subframe, size_t low, size_t range) const {
    // Keeps the whole range within 30 to 120: a rough lag of 30 asks for 27 to 33 and gets 30 to
    // 36.
    low = std::clamp(low, kMinLag, kMaxLag - range);
    size_t best = low;
    float bestScore = std::numeric_limits<float>::lowest();
    for (size_t lag = low; lag <= low + range; ++lag) {
        const float energy = Dot(subframe - lag, subframe - lag, kSubframe);
        const float product = Dot(subframe, subframe - lag, kSubframe);
        const float score = energy > 0 ? product / std::sqrt(energy) : product;
        if (score < bestScore) continue;
        bestScore = score;
        best = lag;
    }
    return best;
}

// The energy that is left when the subframe is foretold from one lag earlier.
float tPitchGainAnalyzer::PredictionError(const float* subframe, size_t lag) const {
    std::array<float, kSubframe> prediction;
    // A lag shorter than the subframe repeats the prediction, not the sound being foretold: with
    // lag 30, samples 30 to 39 are predictions 0 to 9.
    for (size_t i = 0; i < kSubframe; ++i)
        prediction[i] =
            i < lag ? subframe[std::ptrdiff_t(i) - std::ptrdiff_t(lag)] : prediction[i - lag];
    const float match = Dot(subframe, prediction.data(), kSubframe);
    // A negative match gives gain 0, so the error is then the subframe's whole energy; the 0.01
    // prevents a division by zero.
    const float gain = std::sqrt(
        std::max(0.0f, match / (Dot(prediction.data(), prediction.data(), kSubframe) + 0.01f)));
    float error = 0;
    for (size_t i = 0; i < kSubframe; ++i) {
        const float difference = gain * prediction[i] - subframe[i];
        error += difference * difference;
    }
    return error;
}
