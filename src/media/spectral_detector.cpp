/*
 * Scores each window by comparing its power spectrum with a running noise estimate. Score smooths
 * a copy of the spectrum to track minima, which tell UpdateNoise where speech is likely; the
 * unsmoothed power then feeds the noise estimate and the likelihood. The noise update must come
 * before Likelihood, which divides by it. Since all estimates carry over, windows have to arrive
 * in order, and Reset starts a new stream.
 */
#include "media/spectral_detector.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "media/real_fft.h"

namespace {

constexpr uint32_t kMinimumWindows = 64;
constexpr uint32_t kUnsureCalls = 3;
constexpr float kMaxRatio = 1e9f;  // after digital silence anything is infinitely louder

const std::array<float, tSpectralDetector::kWindow>& WindowTable() {
    static const auto table = [] {
        std::array<float, tSpectralDetector::kWindow> window;
        for (size_t i = 0; i < window.size(); ++i) {
            // Counting from 1 to 160 out of 161 keeps the end samples slightly above zero, so none
            // is lost.
            const double s = std::sin(std::numbers::pi * double(i + 1) / double(window.size() + 1));
            window[i] = float(s * s);
        }
        return window;
    }();
    return table;
}

template <size_t N>
void SmoothAcross(std::array<float, N>& bands) {
    // Smoothing is done in place, so the old value of the lower neighbour has to be kept aside.
    float before = bands[0];
    bands[0] = 0.67f * bands[0] + 0.33f * bands[1];
    for (size_t k = 1; k + 1 < N; ++k) {
        const float current = bands[k];
        bands[k] = 0.25f * (before + bands[k + 1]) + 0.5f * current;
        before = current;
    }
    bands[N - 1] = 0.67f * bands[N - 1] + 0.33f * before;
}

}  // namespace

void tSpectralDetector::PowerSpectrum(std::span<const float, kWindow> samples, tBands& power) {
    const auto& window = WindowTable();
    std::array<float, 256> padded{};
    for (size_t i = 0; i < kWindow; ++i) padded[i] = samples[i] * window[i];
    std::array<std::complex<float>, kBands> bins;
    RealFft256(padded, bins);
    for (size_t k = 0; k < kBands; ++k) power[k] = std::norm(bins[k]) * (1.0f / 16384);
    // Hum and rumble say nothing about speech.
    power[0] = power[1] = 0;
    power[2] *= 0.0001f;
    power[3] *= 0.01f;
}

// Adds at most 0.0000005 either way to the lowest bands, which PowerSpectrum has cleared or cut
// down. The seed restarts with Reset, so equal input gives equal scores.
void tSpectralDetector::Dither(tBands& bands) {
    for (size_t k = 0; k < 4; ++k) {
        seed_ = seed_ * 214013 + 2531011;
        const auto random = static_cast<float>(seed_ >> 16 & 0x7FFF);
        bands[k] += (random / 32767 - 0.5f) * 1e-6f;
    }
}

void tSpectralDetector::TrackMinimum(const tBands& smoothed) {
    const bool restart = ++windows_ % kMinimumWindows == 4;
    for (size_t k = 0; k < kBands; ++k) {
        smoothed_[k] = 0.25f * smoothed[k] + 0.75f * smoothed_[k];
        // This must read the running minimum before the next line restarts it. Window 68 takes
        // over the minimum of windows 4 to 68, and window 132 forgets what came before 68, so a
        // risen noise floor is followed in the end.
        minimum_[k] = std::min(restart ? runningMinimum_[k] : minimum_[k], smoothed_[k]);
        runningMinimum_[k] = restart ? smoothed_[k] : std::min(runningMinimum_[k], smoothed_[k]);
    }
}

void tSpectralDetector::UpdateNoise(const tBands& power) {
    for (size_t k = 0; k < kBands; ++k) {
        const bool present = smoothed_[k] >= (minimum_[k] + 1.0f) * 2.25f;
        presence_[k] = 0.25f * presence_[k] + (present ? 0.75f : 0.0f);
        // Likely speech slows the noise update: without it 5% of the new power goes in, after one
        // flagged window 1.25%, and at full presence nothing.
        const float keep = 0.95f + 0.05f * presence_[k];
        noise_[k] = std::max((1 - keep) * power[k] + keep * noise_[k], 1e-30f);
    }
}

// The sum over all bands of the log-likelihood ratio of speech and noise.
float tSpectralDetector::Likelihood(const tBands& power) {
    tBands ratio;
    for (size_t k = 0; k < kBands; ++k) ratio[k] = std::min(power[k] / noise_[k], kMaxRatio);
    SmoothAcross(ratio);
    float sum = 0;
    for (size_t k = 0; k < kBands; ++k) {
        const float before = std::min(lastSpeech_[k] / noise_[k], kMaxRatio);
        // Mostly trusts the speech found in the last window, so a single noisy peak moves the
        // estimate little.
        const float expected = 0.98f * before + 0.02f * std::max(ratio[k] - 1, 0.0f);
        const float gain = expected / (1 + expected);
        const float audible = std::max(0.02f, gain);
        lastSpeech_[k] = power[k] * audible * audible;
        // With a ratio of 2 and an expected value of 1, a band adds 2 * 0.5 - ln 2, about 0.31.
        // Bands weaker than expected can add a negative amount, hence the clamp in Score.
        sum += ratio[k] * gain - std::log(1 + expected);
    }
    return sum;
}

float tSpectralDetector::Score(std::span<const float, kWindow> samples) {
    tBands power;
    PowerSpectrum(samples, power);
    tBands smoothed = power;
    SmoothAcross(smoothed);
    Dither(smoothed);
    if (first_) {
        SmoothAcross(smoothed);
        SmoothAcross(smoothed);
        first_ = false;
    }
    TrackMinimum(smoothed);
    UpdateNoise(power);
    const float mean = std::max(0.0f, Likelihood(power) / kBands);
    // The estimates above have already learned from these windows; only their scores are withheld.
    if (calls_ < kUnsureCalls) {
        ++calls_;
        return 0;
    }
    return mean / (1 + mean);
}
