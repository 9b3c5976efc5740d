#pragma once

#include <array>
#include <cstdint>

#include "audio/solvane/slv_types.h"

// How the echo canceller works in one mode.
struct tAecPreset {
    enum class Duplex {
        Full,
        Strong,    // every bin is suppressed, with the finer comfort noise
        Switched,  // one direction at a time
        Headset,   // there is no echo
        HalfByFilter,
    };

    tSlvAecParams params;
    Duplex duplex = Duplex::Full;
    int16_t nlpFloor = 3276;  // Q15
    bool maySwitch = true;    // let one direction through at a time until the filter has converged
    bool eagerSuppression = false;
    // From the client's block:
    double nearScale = 1;
    double farScale = 1;
    uint16_t lowBins = 0;  // for the double-talk detector's test of the low band; 0: none
};

using tAecPresets = std::array<tAecPreset, 8>;  // by mode
tAecPresets MakeAecPresets();

// The transparent mode shares the preset of the first.
size_t GetAecPresetIndex(SlvMode mode);
