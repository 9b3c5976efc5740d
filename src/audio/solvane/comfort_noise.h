#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/solvane/fft.h"

class tNoiseGenerator {
public:
    int32_t Next();

private:
    uint32_t state_ = 0x12345678;
};

// Noise in the colour of the room, drawn into the spectrum that fills what the echo suppression
// leaves empty.
class tComfortNoise {
public:
    static constexpr size_t kBins = 65;

    // `value`: the bin of the output's spectrum; `shift`: how slowly the level follows.
    void Learn(size_t bin, slv::Complex32 value, int shift);
    // From the mean power of the output's bin, while there was no pause yet to learn from.
    void Guess(size_t bin, float power);
    // Into the imaginary half of a combined spectrum of 128 bins.
    void AddTo(std::span<slv::Complex32> spectrum, tNoiseGenerator& generator) const;

private:
    void Follow(size_t bin, int64_t magnitude, int shift);

    std::array<int32_t, kBins> levels_{};  // 16.16
    std::array<int, kBins> learnt_{};      // blocks
};

// The finer noise of the mode that suppresses strongly: it keeps the low bins' slow variation, and
// fills each bin as far as the suppression emptied it.
class tFineComfortNoise {
public:
    static constexpr size_t kBins = 65;
    static constexpr size_t kLowBins = 8;

    void TrackOnset(int64_t nearPower);
    // `gains`: how much each bin keeps; `noiseRatios`: the sum of the noise suppressor's.
    void Learn(std::span<const slv::Complex32> spectrum, std::span<const double> gains,
               float noiseRatios);
    void AddTo(std::span<slv::Complex32> spectrum, std::span<const double> gains,
               tNoiseGenerator& generator);

private:
    static constexpr size_t kFrame = 16;
    static constexpr size_t kHop = 8;
    using tFrame = std::array<slv::Complex32, kFrame>;

    struct tLowBin {
        tFrame analysis{};  // only the newer half is ever filled
        std::array<double, kFrame> floors{};
        std::array<slv::Complex32, kHop> output{};
        std::array<slv::Complex32, kHop> overlap{};
    };

    void FollowFloor(double& floor, slv::Complex32 value, double gain) const;
    void Synthesise(tLowBin& bin, tNoiseGenerator& generator) const;

    std::array<tLowBin, kLowBins> low_{};
    std::array<double, kBins> floors_{};
    size_t analysed_ = 0;
    size_t synthesised_ = kHop;
    int32_t slowOnset_ = 0;
    int32_t fastOnset_ = 0;
    int onsetHold_ = 0;
    double weight_ = 0;
};
