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
    static constexpr size_t kMostDelay = 256 * kBlock;
    using tSound = std::array<int16_t, kBlock>;
    using tSpectrum = std::array<slv::Complex16, tSpectrumAnalyser::kBins>;

    void Push(std::span<const int16_t, kBlock> sound) {
        newest_ = (newest_ + 1) % kBlocks;
        std::ranges::copy(sound, sound_.begin() + static_cast<ptrdiff_t>(newest_ * kBlock));
    }

    // In samples. Whole blocks of it are taken out of the spectra's past, so that these need to be
    // made anew only when the rest changes.
    void Delay(size_t samples) { delay_ = samples; }
    size_t GetDelay() const { return delay_; }

    // `age`: 0 for the block that is played now, 1 for the one before.
    tSound GetSound(size_t age = 0) const { return SoundBefore(delay_ + age * kBlock); }
    const tSpectrum& GetSpectrum(size_t age = 0) const {
        return spectra_[(newest_ + kBlocks - delay_ / kBlock - age) % kBlocks];
    }

    // By the block in which the far end's sound came: what its spectrum is made of.
    tSound GetNew(size_t age = 0) const { return SoundBefore(delay_ % kBlock + age * kBlock); }
    void SetSpectrum(const tSpectrum& spectrum, size_t age = 0) {
        spectra_[(newest_ + kBlocks - age) % kBlocks] = spectrum;
    }

private:
    static constexpr size_t kBlocks = 512;

    tSound SoundBefore(size_t samples) const {
        tSound sound;
        for (size_t i = 0; i < kBlock; ++i) {
            sound[i] = sound_[(newest_ * kBlock + i + sound_.size() - samples) % sound_.size()];
        }
        return sound;
    }

    std::array<int16_t, kBlocks * kBlock> sound_{};
    std::array<tSpectrum, kBlocks> spectra_{};
    size_t newest_ = 0;
    size_t delay_ = 0;
};
