/*
 * Scores decoded speech against the original with two averages over the louder frames: a clamped
 * signal-to-noise ratio and a distance between spectra. MeasureSpeech first lines the signals up,
 * by a given delay or the one FindDelay finds within 20 ms, then walks both in 20 ms steps. For
 * each step it compares samples directly and passes a longer stretch of both signals through
 * Spectrum and its Fft.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

// How close decoded speech is to the original.
struct tSpeechQuality {
    int delay = 0;                // of the decoded speech, in samples
    double segmentalSnr = 0;      // dB
    double spectralDistance = 0;  // dB, up to 7/8 of the band
};

namespace speech_quality {

// A power of two, as Fft needs.
constexpr int kFft = 512;

inline void Fft(std::vector<std::complex<double>>& x) {
    const size_t n = x.size();
    // j runs through the bit-reversed values of i, and the test i < j swaps each pair once. With n
    // = 8, entry 1 trades places with entry 4.
    for (size_t i = 1, j = 0; i < n; ++i) {
        size_t bit = n >> 1;
        for (; j & bit; bit >>= 1) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(x[i], x[j]);
    }
    for (size_t length = 2; length <= n; length <<= 1) {
        const auto step = std::polar(1.0, -2 * std::numbers::pi / static_cast<double>(length));
        for (size_t i = 0; i < n; i += length) {
            std::complex<double> w = 1;
            for (size_t k = 0; k < length / 2; ++k, w *= step) {
                const auto a = x[i + k], b = x[i + k + length / 2] * w;
                x[i + k] = a + b;
                x[i + k + length / 2] = a - b;
            }
        }
    }
}

// In dB, with a floor at the last bit.
inline std::vector<double> Spectrum(std::span<const int16_t> x) {
    std::vector<std::complex<double>> bins(kFft);
    for (int i = 0; i < kFft; ++i)
        bins[i] = x[i] * (0.5 - 0.5 * std::cos(2 * std::numbers::pi * (i + 0.5) / kFft));
    Fft(bins);
    std::vector<double> result(kFft / 2);
    // Adding kFft keeps the logarithm finite: an empty bin gives about 27 dB.
    for (int k = 0; k < kFft / 2; ++k) result[k] = 10 * std::log10(std::norm(bins[k]) + kFft);
    return result;
}

inline int FindDelay(std::span<const int16_t> original, std::span<const int16_t> decoded,
                     int maxDelay) {
    // decoded must hold at least maxDelay samples, as the unsigned subtraction would otherwise
    // wrap.
    const size_t length = std::min({original.size(), decoded.size() - maxDelay, size_t{160000}});
    int best = 0;
    double most = 0;
    for (int delay = 0; delay <= maxDelay; ++delay) {
        double sum = 0;
        for (size_t i = 0; i < length; ++i) sum += double{1} * original[i] * decoded[i + delay];
        if (sum <= most) continue;
        most = sum;
        best = delay;
    }
    return best;
}

}  // namespace speech_quality

// Only frames of 20 ms with speech count. `delay` below 0: found by correlation.
inline tSpeechQuality MeasureSpeech(std::span<const int16_t> original,
                                    std::span<const int16_t> decoded, int rateHz, int delay = -1) {
    using namespace speech_quality;
    tSpeechQuality quality;
    quality.delay = delay >= 0 ? delay : FindDelay(original, decoded, rateHz / 50);
    decoded = decoded.subspan(quality.delay);
    const size_t frame = rateHz / 50, end = std::min(original.size(), decoded.size());
    int frames = 0;
    // The bound is kFft and not frame because Spectrum reads 512 samples; at 16 kHz neighbouring
    // windows share 192 of them.
    for (size_t start = 0; start + kFft <= end; start += frame) {
        double signal = 0, noise = 0;
        for (size_t i = start; i < start + frame; ++i) {
            signal += double{1} * original[i] * original[i];
            noise +=
                (double{1} * original[i] - decoded[i]) * (double{1} * original[i] - decoded[i]);
        }
        if (signal / frame < 200 * 200) continue;
        ++frames;
        // A perfect frame counts as 35 dB, and a single ruined one cannot outweigh many good ones.
        quality.segmentalSnr +=
            std::clamp(10 * std::log10(signal / std::max(noise, 1.0)), -10.0, 35.0);
        const auto a = Spectrum(original.subspan(start)), b = Spectrum(decoded.subspan(start));
        double sum = 0;
        // At 16 kHz a bin is 31.25 Hz wide, so this spans 125 to 7000 Hz.
        const int from = 4, to = kFft / 2 * 7 / 8;
        for (int k = from; k < to; ++k) sum += (a[k] - b[k]) * (a[k] - b[k]);
        quality.spectralDistance += std::sqrt(sum / (to - from));
    }
    // Without a loud frame both averages stay 0.
    if (frames) {
        quality.segmentalSnr /= frames;
        quality.spectralDistance /= frames;
    }
    return quality;
}
