/*
 * Makes two kinds of comfort noise. The plain kind follows each bin's mean magnitude and draws
 * random values of that size into a combined spectrum. The fine kind follows floors of power, in
 * the lowest eight bins split once more by a transform over time, and fills in what the gains took
 * away. Within a block TrackOnset() comes first there, then Learn(), then AddTo(); TrackOnset()
 * still uses the weight that the Learn() before it left.
 */
#include "audio/solvane/comfort_noise.h"

#include <cmath>
#include <cstdlib>

using slv::Complex32;
using slv::MulQ31;

namespace {

constexpr int kGuessShift = 8;  // over half a second
constexpr int kEnough = 50;     // blocks of a pause

}  // namespace

int32_t tNoiseGenerator::Next() {
    const auto high = static_cast<uint32_t>(static_cast<int32_t>(state_) >> 16);
    // This swaps the halves of the state and multiplies by 25 * 65536 + 26125 = 1664525 modulo
    // 2^32, the old upper half counting as signed. A state of 0 would stay 0, so the start must
    // differ from it.
    state_ = ((high * 25 + state_ * 26125) << 16) + high * 26125;
    return static_cast<int32_t>(state_);
}

void tComfortNoise::Learn(size_t bin, Complex32 value, int shift) {
    ++learnt_[bin];
    Follow(bin, std::abs(int64_t{value.re}) + std::abs(int64_t{value.im}), shift);
}

void tComfortNoise::Guess(size_t bin, float power) {
    if (learnt_[bin] > kEnough) return;
    constexpr float kMeanMagnitude = 1.128f;  // of both parts, in noise of power 1
    Follow(bin, std::lround(std::sqrt(power) * kMeanMagnitude), kGuessShift);
}

void tComfortNoise::Follow(size_t bin, int64_t magnitude, int shift) {
    // From level 0, a magnitude of 1000 at shift 8 gives 32000 / 256 = 125. The shift rounds down,
    // so a rising level reaches 32 * magnitude, but a falling one stops up to 2^shift - 1 above
    // it.
    levels_[bin] = slv::Sat32(levels_[bin] - ((levels_[bin] - 32 * magnitude) >> shift));
}

void tComfortNoise::AddTo(std::span<Complex32> spectrum, tNoiseGenerator& generator) const {
    for (size_t k = 1; k < kBins - 1; ++k) {
        const int32_t amplitude = static_cast<int32_t>(0.7 * levels_[k]) >> (k > 48 ? 3 : 2);
        const int32_t u = MulQ31(generator.Next(), amplitude);
        const int32_t v = MulQ31(generator.Next(), amplitude);
        // Noise with v + iu in bin k and v - iu in bin 128 - k is real in time. These four lines
        // add it multiplied by i, so it comes out in the imaginary half, apart from the main
        // sound.
        spectrum[k].re -= u;
        spectrum[128 - k].re += u;
        spectrum[k].im += v;
        spectrum[128 - k].im += v;
    }
    spectrum[64].im += MulQ31(generator.Next(), static_cast<int32_t>(0.7 * levels_[64]) >> 4);
}

// ---- the finer form

namespace {

constexpr std::array<int32_t, 8> kHalfWindow = {70721639,   273335208,  580476621,  950664729,
                                                1333903576, 1678434632, 1937727070, 2076762008};
constexpr int kOnsetBlocks = 20;
constexpr double kPowerScale = 1.0 / (1 << 28);

int32_t Window(size_t i) {
    return kHalfWindow[i < 8 ? i : 15 - i];
}

Complex32 Windowed(Complex32 x, size_t i) {
    return {MulQ31(x.re, Window(i)), MulQ31(x.im, Window(i))};
}

void Follow(int32_t& tracker, int32_t value, int32_t rise) {
    const int32_t factor = value > tracker ? rise : 1 << 30;
    tracker -= static_cast<int32_t>(int64_t{factor} * (int64_t{tracker} - value) >> 31);
}

Complex32 Add(Complex32 a, double re, double im) {
    return {slv::Sat32(a.re + static_cast<int64_t>(re)),
            slv::Sat32(a.im + static_cast<int64_t>(im))};
}

}  // namespace

void tFineComfortNoise::TrackOnset(int64_t nearPower) {
    const int32_t power = slv::Sat32(nearPower);
    Follow(slowOnset_, power, static_cast<int32_t>(2147483 * weight_));
    Follow(fastOnset_, power, slv::Q31(0.1));
    // When the power leaps from 1000 to 30000, the fast tracker goes to 3900 and the slow one, at
    // weight 1, to 1029: 3900 > 3087 is an onset. Both fall by half the distance per block.
    if (fastOnset_ > 3 * int64_t{slowOnset_}) {
        onsetHold_ = kOnsetBlocks;
    } else if (onsetHold_ > 0) {
        --onsetHold_;
    }
}

void tFineComfortNoise::FollowFloor(double& floor, Complex32 value, double gain) const {
    const double re = value.re * kPowerScale;
    const double im = value.im * kPowerScale;
    const double power = re * re + im * im;
    // During an onset a floor may sink but not rise, lest the beginning of a word be learnt as
    // noise.
    if (power > floor && onsetHold_ > 0) return;
    floor -= (floor - power) * (power > floor ? 0.0003 : 0.2) * weight_ * gain;
}

void tFineComfortNoise::Learn(std::span<const Complex32> spectrum, std::span<const double> gains,
                              float noiseRatios) {
    weight_ = 1 / (1 + double{noiseRatios});
    for (size_t b = 0; b < kLowBins; ++b) low_[b].analysis[kHop + analysed_] = spectrum[b];
    if (++analysed_ == kHop) {
        analysed_ = 0;
        for (size_t b = 0; b < kLowBins; ++b) {
            tFrame frame;
            for (size_t i = 0; i < kFrame; ++i) frame[i] = Windowed(low_[b].analysis[i], i);
            slv::Fft16(frame);
            for (size_t i = 0; i < kFrame; ++i) FollowFloor(low_[b].floors[i], frame[i], gains[b]);
        }
    }
    for (size_t k = kLowBins; k < kBins; ++k) FollowFloor(floors_[k], spectrum[k], gains[k]);
}

void tFineComfortNoise::Synthesise(tLowBin& bin, tNoiseGenerator& generator) const {
    tFrame frame;
    for (size_t i = 0; i < kFrame; ++i) {
        // Learn() used the same transform, and applying it twice reverses the order. Reading the
        // floors backwards makes up for that.
        const double amplitude = std::sqrt(bin.floors[(kFrame - i) % kFrame]);
        frame[i].re = slv::Sat32(static_cast<int64_t>(amplitude * (generator.Next() >> 3)));
        frame[i].im = slv::Sat32(static_cast<int64_t>(amplitude * (generator.Next() >> 3)));
    }
    slv::Fft16(frame);
    for (size_t i = 0; i < kHop; ++i) {
        const Complex32 head = Windowed(frame[i], i);
        bin.output[i] = Add(bin.overlap[i], head.re, head.im);
        bin.overlap[i] = Windowed(frame[kHop + i], kHop + i);
    }
}

void tFineComfortNoise::AddTo(std::span<Complex32> spectrum, std::span<const double> gains,
                              tNoiseGenerator& generator) {
    // synthesised_ starts at kHop, so the first call makes noise before any is read.
    if (synthesised_ == kHop) {
        synthesised_ = 0;
        for (tLowBin& bin : low_) Synthesise(bin, generator);
    }
    for (size_t b = 0; b < kLowBins; ++b) {
        const Complex32 noise = low_[b].output[synthesised_];
        spectrum[b] = Add(spectrum[b], (1 - gains[b]) * noise.re, (1 - gains[b]) * noise.im);
    }
    ++synthesised_;
    for (size_t k = kLowBins; k < kBins; ++k) {
        const double amplitude = std::sqrt(floors_[k]) * (1 - gains[k]);
        const double re = amplitude * generator.Next();
        spectrum[k] = Add(spectrum[k], re, amplitude * generator.Next());
    }
}
