#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "audio/solvane/spectrum_analyser.h"

// The far end's past, held back until the loudspeaker plays it.
class tReference {
public:
    static constexpr size_t kBlock = tSpectrumAnalyser::kBlock;
    using tSpectrum = std::array<slv::Complex16, tSpectrumAnalyser::kBins>;

    void Push(std::span<const int16_t, kBlock> sound, const tSpectrum& spectrum) {
        newest_ = (newest_ + 1) % kBlocks;
        std::ranges::copy(sound, blocks_[newest_].sound.begin());
        blocks_[newest_].spectrum = spectrum;
    }

    // In blocks.
    void Delay(size_t blocks) { delay_ = blocks; }
    size_t GetDelay() const { return delay_; }

    // `age`: 0 for the block that is played now, 1 for the one before.
    std::span<const int16_t> GetSound(size_t age = 0) const { return At(age).sound; }
    const tSpectrum& GetSpectrum(size_t age = 0) const { return At(age).spectrum; }

private:
    static constexpr size_t kBlocks = 512;
    struct tPast {
        std::array<int16_t, kBlock> sound{};
        tSpectrum spectrum{};
    };

    const tPast& At(size_t age) const {
        return blocks_[(newest_ + kBlocks - delay_ - age) % kBlocks];
    }

    std::array<tPast, kBlocks> blocks_{};
    size_t newest_ = 0;
    size_t delay_ = 0;
};
