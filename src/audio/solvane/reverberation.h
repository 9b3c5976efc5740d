#pragma once

#include <array>

#include "audio/solvane/echo_filter.h"

// What the room still does with the far end's sound when the echo filter has ended: it goes on
// falling as it did within the filter.
class tReverberation {
public:
    void Measure(const tEchoFilter& filter);  // from time to time
    void Process(const tEchoFilter& filter);  // every block

    // The power that is expected in each bin.
    std::span<const float, tEchoFilter::kBins> Get() const { return powers_; }

private:
    float fall_ = 0;  // of the power from block to block
    std::array<float, tEchoFilter::kBins> shares_{};
    std::array<float, tEchoFilter::kBins> powers_{};
};
