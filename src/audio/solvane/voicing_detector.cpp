/*
 * Decides block by block whether 16-bit audio holds voiced speech. Process shifts the samples into
 * histories split by parity, has a correlator update a running product for each lag, then compares
 * the strongest with the running energy and smooths that verdict into voicing_. Histories and
 * averages carry over between calls, so blocks must come in order, after an Init that sets the
 * lags and smoothing rates.
 */
#include "audio/solvane/voicing_detector.h"

#include <algorithm>
#include <cmath>

#include "platform/sse2.h"

namespace {

constexpr float kOffset = 0.1f;  // keeps silence out of the denormal numbers
constexpr float kLeastEnergy = 250;
constexpr float kPeriodic = 0.65f;

}  // namespace

void tVoicingDetector::Init(uint32_t rate, float level, float noiseFactor) {
    *this = {};
    // Lags count in pairs of samples. At 16000 Hz they run from 40 to 119 pairs, 80 to 238
    // samples, and their count is 80, which fills correlations: a higher rate would not fit.
    const size_t shortest = 80 * rate / 16000 / 2;
    const size_t end = 240 * rate / 16000 / 2;
    longestLag_ = end - 1;
    lags_.count = end - shortest;
    lags_.alpha = 1 / (0.04f * static_cast<float>(rate));
    beta_ = 1 / static_cast<float>(rate);
    minEnergy_ = level * level;
    noiseFactor_ = noiseFactor;
}

void tVoicingDetector::CorrelatePlain(tLags& lags, const float* even, const float* odd,
                                      size_t offset, size_t pairs) {
    for (size_t i = 0; i < pairs; ++i) {
        for (const float* history : {even + i, odd + i}) {
            const float x = history[offset];
            for (size_t lag = 0; lag < lags.count; ++lag) {
                float& c = lags.correlations[lag];
                c += (x * history[lag] - c) * lags.alpha;
            }
        }
    }
}

void tVoicingDetector::CorrelateVector(tLags& lags, const float* even, const float* odd,
                                       size_t offset, size_t pairs) {
    constexpr size_t kVectors = 5;  // at a time: they hide each other's latency
    const __m128 alpha = _mm_set1_ps(lags.alpha);
    // The loops are swapped against the plain form. Each lag's average is independent and still
    // meets its samples in the same order, so the results agree.
    for (size_t lag = 0; lag < lags.count; lag += 4 * kVectors) {
        __m128 c[kVectors];
        for (size_t v = 0; v < kVectors; ++v) c[v] = _mm_load_ps(&lags.correlations[lag + 4 * v]);
        for (size_t i = 0; i < pairs; ++i) {
            for (const float* history : {even + i, odd + i}) {
                const __m128 x = _mm_set1_ps(history[offset]);
                for (size_t v = 0; v < kVectors; ++v) {
                    const __m128 product = _mm_mul_ps(x, _mm_loadu_ps(history + lag + 4 * v));
                    c[v] = _mm_add_ps(c[v], _mm_mul_ps(_mm_sub_ps(product, c[v]), alpha));
                }
            }
        }
        for (size_t v = 0; v < kVectors; ++v) _mm_store_ps(&lags.correlations[lag + 4 * v], c[v]);
    }
}

void tVoicingDetector::FollowEnergy(std::span<const int16_t> samples) {
    // The whole block is judged against the noise level at its start. The estimate falls twice as
    // fast as it rises, which draws it towards the quiet stretches.
    const float noise = noise_;
    for (const int16_t sample : samples) {
        const float power = static_cast<float>(sample) * static_cast<float>(sample);
        energy_ += (power - energy_) * lags_.alpha;
        noise_ += (power - noise_) * (power > noise ? beta_ : 2 * beta_);
    }
}

bool tVoicingDetector::Process(std::span<const int16_t> samples, tCorrelate* correlate) {
    const size_t pairs = samples.size() / 2;
    const size_t start = kHistory / 2 - pairs;
    for (size_t parity = 0; parity < 2; ++parity) {
        auto& history = history_[parity];
        std::copy(history.begin() + pairs, history.end(), history.begin());
        for (size_t i = 0; i < pairs; ++i) history[start + i] = samples[2 * i + parity] + kOffset;
    }
    // For 32 samples at 16000 Hz, start is 184 and oldest 65, so index 0 stands for lag 119 and
    // index 79 for lag 40.
    const size_t oldest = start - longestLag_;
    correlate(lags_, &history_[0][oldest], &history_[1][oldest], longestLag_, pairs);

    float strongest = 0;
    for (size_t lag = 0; lag < lags_.count; ++lag) {
        float& c = lags_.correlations[lag];
        if (std::fabs(c) < 1e-10f) c = 0;
        strongest = std::max(strongest, std::fabs(c));
    }
    FollowEnergy(samples);
    const bool periodic = strongest / std::max(energy_, kLeastEnergy) > kPeriodic;
    // From zero, three periodic blocks in a row pass the 0.2 mark: 0.1, 0.19, 0.271. The tiny
    // target in place of 0 keeps the decay out of the denormal numbers.
    voicing_ -= (voicing_ - (periodic ? 1.0f : 1e-8f)) * 0.1f;
    return voicing_ > 0.2f && energy_ > std::min(noise_ * noiseFactor_, minEnergy_);
}
