#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// How surely a stretch of 8 kHz sound holds speech: the mean likelihood ratio over the spectrum,
// with complex Gaussian speech and noise in each band (Sohn, Kim and Sung), and a noise estimate
// from the minima of about the last 64 windows.
class tSpectralDetector {
public:
    static constexpr size_t kWindow = 160;

    void Reset() { *this = {}; }

    // Samples in 16-bit units. 0 to 1; 0 for the first three windows.
    float Score(std::span<const float, kWindow> samples);

private:
    static constexpr size_t kBands = 128;
    using tBands = std::array<float, kBands>;

    static void PowerSpectrum(std::span<const float, kWindow> samples, tBands& power);
    void Dither(tBands& bands);
    void TrackMinimum(const tBands& smoothed);
    void UpdateNoise(const tBands& power);
    float Likelihood(const tBands& power);

    bool first_ = true;
    uint32_t windows_ = 0;
    uint32_t calls_ = 0;
    uint32_t seed_ = 0;
    tBands smoothed_{};
    tBands minimum_{};
    tBands runningMinimum_{};
    tBands presence_{};
    tBands noise_{};
    tBands lastSpeech_{};  // the clean speech power that the last window was found to hold
};
