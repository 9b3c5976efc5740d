#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/wizard/single_bins.h"

// How loud each band of what is played comes back in the microphone, at 16 kHz.
class tSpectralGainMeter {
public:
    static constexpr size_t kBands = 65;  // 125 Hz each
    static constexpr size_t kBlock = 32;

    void AddBlock(std::span<const int16_t, kBlock> reference,
                  std::span<const int16_t, kBlock> microphone);
    const std::array<double, kBands>& GetGains() const { return gains_; }

private:
    static constexpr size_t kWindow = 128;
    using tHistory = std::array<double, kWindow>;

    static void Append(tHistory& history, std::span<const int16_t, kBlock> samples);
    static tHistory Windowed(const tHistory& history);

    const tSingleBins transform_{kWindow};
    tHistory reference_{};
    tHistory microphone_{};
    int blocksToFill_ = 3;
    std::array<double, kBands> gains_{};
};
