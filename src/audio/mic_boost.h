#pragma once

#include <cstdint>

#include "audiodev/audio_interface.h"
#include "base/log.h"

// Switches the microphone's boost on or off while the audio runs, where a device has one, and back
// afterwards. The state lock guards it.
class tMicBoost {
public:
    tMicBoost(tLog& log, AudioInterface& devices) : log_(log), devices_(devices) {}

    // At most one of the two.
    void Request(bool on, bool off) {
        wantOn_ = on;
        wantOff_ = off;
    }
    bool WantsOn() const { return wantOn_; }
    bool WantsOff() const { return wantOff_; }

    void Apply();
    void Restore();

private:
    tLog& log_;
    AudioInterface& devices_;
    bool wantOn_ = false;
    bool wantOff_ = false;
    bool applied_ = false;
    uint32_t kind_ = 0;
    uint32_t index_ = 0;
    uint32_t before_ = 0;  // a boost may have several steps
};
