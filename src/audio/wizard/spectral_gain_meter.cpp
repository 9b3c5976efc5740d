/*
 * Slides a window of 128 samples over both signals in steps of 32 and compares the magnitudes of
 * their spectra. The ratio in each band feeds a slow average that starts at 0, so a caller has to
 * add many blocks before the gains mean much.
 */
#include "audio/wizard/spectral_gain_meter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kSmoothing = 0.002;
constexpr double kMaxGain = 40;
constexpr double kNothing = 1e-18;

}  // namespace

void tSpectralGainMeter::AddBlock(std::span<const int16_t, kBlock> reference,
                                  std::span<const int16_t, kBlock> microphone) {
    Append(reference_, reference);
    Append(microphone_, microphone);
    // The first three blocks only fill the history; the fourth completes 4 * 32 = 128 samples.
    if (blocksToFill_ > 0) {
        --blocksToFill_;
        return;
    }
    const tHistory played = Windowed(reference_);
    const tHistory heard = Windowed(microphone_);
    for (size_t k = 0; k < kBands; ++k) {
        const double gain =
            std::abs(transform_.Get(heard, k)) / (std::abs(transform_.Get(played, k)) + kNothing);
        // After 2500 blocks, of which 2497 count, a constant gain is reached to 1 - 0.998^2497,
        // about 99.3 percent.
        gains_[k] += kSmoothing * (std::min(gain, kMaxGain) - gains_[k]);
    }
}

void tSpectralGainMeter::Append(tHistory& history, std::span<const int16_t, kBlock> samples) {
    std::copy(history.begin() + kBlock, history.end(), history.begin());
    std::ranges::transform(samples, history.end() - kBlock, [](int16_t x) { return x / 32767.0; });
}

tSpectralGainMeter::tHistory tSpectralGainMeter::Windowed(const tHistory& history) {
    static const tHistory window = [] {
        tHistory hann;
        for (size_t n = 0; n < kWindow; ++n) {
            hann[n] = (1 - std::cos((double(n) + 0.5) * 2 * std::numbers::pi / kWindow)) / 2;
        }
        return hann;
    }();
    tHistory result;
    std::ranges::transform(history, window, result.begin(), std::multiplies{});
    return result;
}
