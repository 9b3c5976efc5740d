#pragma once

#include <cstdint>

#include "audiodev/mixer_ctrl.h"

// Moves a control and puts the user's value back afterwards, unless the user has moved it
// meanwhile. Without a control it does nothing. Its owner's lock guards it.
class MixerCtlSaver {
public:
    MixerCtlSaver(tLog* log, MixerCtrl* control, const char* what)
        : log_(log), control_(control), what_(what) {}

    void Set(uint32_t value);
    void Restore();

private:
    tLog* const log_;
    MixerCtrl* const control_;
    const char* const what_;  // "Gain" or "Mute", for the log
    bool modified_ = false;
    uint32_t saved_ = 0;
    uint32_t lastSet_ = 0;
};
