#pragma once

#include <cstdint>
#include <span>

#include "audio/solvane/analog_gain.h"
#include "audio/solvane/input_gain.h"
#include "audio/solvane/output_gain.h"
#include "audio/solvane/slv_log.h"

// Brings near speech to an even level: by the device's microphone gain and, where that ends, by
// digital gains in front of and behind the echo canceller.
class tGainControl {
public:
    tGainControl(tiSlvHost& host, tSlvLog& log, SlvMode mode, uint32_t rate);

    void SetMode(SlvMode mode);  // starts anew
    void SetRate(uint32_t rate);
    void SetMicCeiling(uint16_t gain) { ceiling_ = gain; }
    void Reset();  // the input gain stays

    // Before the echo canceller. `speech`: what that said of its last output.
    void ProcessInput(std::span<const int16_t> farEnd, std::span<int16_t> nearEnd, bool speech);
    // Behind it.
    void ProcessOutput(std::span<int16_t> nearEnd);

    bool IsInputLowered() const { return input_.IsBelowOne(); }
    // What the last 200 ms held; each period is reported once.
    tAnalogGain::tClipping TakeClipping();

private:
    void Init();
    void LogLevels();
    void MoveGain(int step);
    void SetDeviceGain(int gain);

    tiSlvHost& host_;
    tSlvLog& log_;
    SlvMode mode_;
    uint32_t rate_;
    uint16_t ceiling_ = 65535;
    tAnalogGain analog_;
    tInputGain input_;
    tOutputGain output_;
    tAnalogGain::tClipping clipping_;

    tSlvRareLogItem inputGainItem_{kSlvModuleAgc, "Input AGC Gain"};
    tSlvRareLogItem outputGainItem_{kSlvModuleAgc, "Output AGC Gain"};
    tSlvRareLogItem echoLevelItem_{kSlvModuleAgc, "lNeFeSTA"};
    tSlvRareLogItem speechLevelItem_{kSlvModuleAgc, "lNeSTA"};
    tSlvRareLogItem runningPeakItem_{kSlvModuleAgc, "lPreNeSTA"};
};
