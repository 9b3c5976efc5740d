#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "audio/wizard/single_bins.h"

// How much of two tones a loudspeaker and a microphone turn into other tones.
class tThdMeter {
public:
    // Frequencies in Hz. Products are looked for up to `order` times each of them.
    tThdMeter(int f1, int f2, int rate, int order);

    size_t BlockLength() const { return static_cast<size_t>(length_); }  // 50 ms
    void Reset();
    void AddBlock(std::span<const int16_t> samples);

    // In dB: the less distortion, the further below 0.
    double GetDistortion() const;

private:
    struct tBin {
        size_t number;
        double power = 0;
    };

    const int length_;
    const tSingleBins transform_;
    std::vector<tBin> bins_;  // the two tones first
    std::vector<double> block_;
};
