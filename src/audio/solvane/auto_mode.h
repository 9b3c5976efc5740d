#pragma once

#include <cstdint>

#include "audio/solvane/slv_types.h"

// Chooses between full and half duplex, after each 5 s of the far end: half where that comes back
// as a weak echo into a quiet room, full again where the echo is strong, the room is noisy or
// somebody in it speaks most of the time.
class tAutoMode {
public:
    struct tInputs {
        int32_t nearEnergy = 0;  // 16.16
        int32_t farEnergy = 0;
        int peakTap = 0;  // the echo filter's largest coefficient, Q15
        bool farActive = false;
        bool speech = false;
        int noise = 0;
    };

    tAutoMode(uint32_t rate, SlvMode mode) : period_(5 * rate) { SetMode(mode); }

    void SetMode(SlvMode mode);
    // Once per block.
    SlvMode Decide(const tInputs& inputs);

private:
    void Count(const tInputs& inputs);
    void Conclude();
    static bool AllowsFullDuplex(const tInputs& inputs);
    static bool DemandsHalfDuplex(const tInputs& inputs);

    uint32_t period_;  // samples with an active far end between two decisions
    SlvMode mode_ = SlvMode::FullDuplex;
    uint32_t activeBlocks_ = 0;
    uint32_t forHalf_ = 0;
    uint32_t forFull_ = 0;
    double nearTalk_ = 0;  // probability
};
