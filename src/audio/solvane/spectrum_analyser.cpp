/*
 * Turns both ends' sound into spectra and spectra back into sound, with two real signals sharing
 * one complex transform each way. Pushed blocks are pre-emphasised and moved into a frame, which
 * Analyse windows, transforms and separates. Synthesis windows again, overlaps the frames and
 * undoes the emphasis. As the spectra are conjugated, the same transform serves for the way back.
 */
#include "audio/solvane/spectrum_analyser.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using slv::Complex16;
using slv::Complex32;

namespace {

// Four overlapping squared windows sum to 1.5.
constexpr int16_t kSynthesisGain = 0x5554;

Complex16 Scaled(int32_t re, int32_t im, int shift) {
    // Adding half rounds to the nearest: 100 with a shift of 6 gives 132 >> 6 = 2. The negation
    // comes before the saturation, since 32768 has no 16-bit form.
    const int32_t half = 1 << (shift - 1);
    return {slv::Sat16((re + half) >> shift), slv::Sat16(-((im + half) >> shift))};
}

}  // namespace

const std::array<int16_t, tSpectrumAnalyser::kFrame>& tSpectrumAnalyser::Window() {
    static const auto window = [] {
        std::array<int16_t, kFrame> w;
        for (size_t i = 0; i < kFrame; ++i) {
            const double phase = 2 * std::numbers::pi * (static_cast<double>(i) + 0.5) / kFrame;
            w[i] = static_cast<int16_t>(32767 * (0.5 - 0.5 * std::cos(phase)));
        }
        return w;
    }();
    return window;
}

void tSpectrumAnalyser::tEnd::Push(std::span<const int16_t> samples) {
    std::copy(frame.begin() + kBlock, frame.end(), frame.begin());
    for (size_t i = 0; i < kBlock; ++i) {
        frame[kFrame - kBlock + i] = slv::Sat16(samples[i] - slv::MulQ15(kEmphasis, last));
        // Keeps the sample before emphasis, so the filter runs on across blocks.
        last = samples[i];
    }
}

void tSpectrumAnalyser::ClearFarEnd() {
    far_ = {};
}

void tSpectrumAnalyser::Analyse(tSpectra& spectra) const {
    const auto& window = Window();
    std::array<Complex32, kFrame> z;
    for (size_t i = 0; i < kFrame; ++i) {
        z[i] = {slv::MulQ15(far_.frame[i], window[i]), slv::MulQ15(near_.frame[i], window[i])};
    }
    slv::Fft128(z);
    for (size_t k = 0; k < kBins; ++k) {
        const Complex32 a = z[k];
        // Real signals have symmetric spectra, so sums and differences of bins k and 128 - k
        // separate the two ends. The remainder pairs bin 0 with itself.
        const Complex32 b = z[(kFrame - k) % kFrame];
        spectra.farEnd[k] = Scaled((a.re + b.re) >> 1, (a.im - b.im) >> 1, 6);
        spectra.nearEnd[k] = Scaled((a.im + b.im) >> 1, (b.re - a.re) >> 1, 7);
    }
}

void tSpectrumSynthesis::tOutput::Add(size_t i, int32_t value) {
    // The gain is 21844 / 32768, about 2/3, which offsets the windows' sum of 1.5.
    const int16_t scaled = slv::MulQ15(slv::Round16(slv::ShiftLeft(value, 9)), kSynthesisGain);
    overlap[i] = slv::Sat16(overlap[i] + slv::MulQ15(scaled, tSpectrumAnalyser::Window()[i]));
}

void tSpectrumSynthesis::tOutput::Take(std::span<int16_t> out) {
    // The first 32 samples have now received all their overlapping frames. The recursion on the
    // last output reverses Push's emphasis.
    for (size_t i = 0; i < kBlock; ++i) {
        last = slv::Sat16(overlap[i] + slv::MulQ15(tSpectrumAnalyser::kEmphasis, last));
        out[i] = last;
    }
    std::copy(overlap.begin() + kBlock, overlap.end(), overlap.begin());
    std::fill(overlap.end() - kBlock, overlap.end(), int16_t{0});
}

void tSpectrumSynthesis::Process(std::array<Complex32, kFrame>& spectrum,
                                 std::span<int16_t, kBlock> first,
                                 std::span<int16_t, kBlock> second) {
    slv::Fft128(spectrum);
    for (size_t i = 0; i < kFrame; ++i) {
        first_.Add(i, spectrum[i].re);
        second_.Add(i, spectrum[i].im);
    }
    first_.Take(first);
    second_.Take(second);
}
