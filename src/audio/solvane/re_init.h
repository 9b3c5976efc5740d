#pragma once

#include <cstdint>

#include "audio/solvane/slv_log.h"

// Decides when what the modules have learnt is worth nothing any more.
class tReInit {
public:
    struct tInputs {
        bool clipping = false;
        double clipFraction = 0;
        bool micGainChanged = false;
        uint16_t micGain = 0;
        bool outOfSync = false;
        bool converged = false;
    };
    struct tOrder {
        bool gainControl = false;
        bool echoCanceller = false;  // a soft reset
    };

    tReInit(tSlvLog& log, uint16_t micGain) : log_(log), micGain_(micGain) {}

    tOrder Decide(const tInputs& inputs);

private:
    void Log(const char* text) { log_.Write(kSlvModuleReInit, "ReInit SLV", text); }

    tSlvLog& log_;
    uint16_t micGain_;
};
