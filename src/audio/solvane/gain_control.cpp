/*
 * Steers the microphone gain in steps and lets a digital gain take over where the device is at its
 * end. Each block passes ProcessInput, which measures, adjusts and scales the samples, and later
 * ProcessOutput, which takes the digital gain back before the output gain gets its turn. The two
 * must alternate block by block, so that the undo matches the scaling.
 */
#include "audio/solvane/gain_control.h"

#include <algorithm>
#include <utility>

namespace {

constexpr double kGainPerStep = 124;

tAnalogGain::tParams GetParams(SlvMode mode, uint32_t rate) {
    tAnalogGain::tParams params{.rate = rate, .mode = mode};
    switch (mode) {
        case SlvMode::HalfDuplexTd:
        case SlvMode::SpeakerMute:
        case SlvMode::Custom:
            params.lowerTarget = 3000;
            break;
        case SlvMode::HeadsetTransparent:
        case SlvMode::Headset:
            params.lowerTarget = 18000;
            params.useCancellerSpeech = false;
            break;
        default:
            break;
    }
    return params;
}

}  // namespace

tGainControl::tGainControl(tiSlvHost& host, tSlvLog& log, SlvMode mode, uint32_t rate)
    : host_(host), log_(log), mode_(mode), rate_(rate) {
    Init();
}

// Leaves input_ alone, which is how Reset keeps it; SetMode and SetRate clear it themselves first.
// ceiling_ outlasts all three.
void tGainControl::Init() {
    analog_.Init(GetParams(mode_, rate_));
    output_.Init(rate_);
    clipping_ = {};
}

void tGainControl::SetMode(SlvMode mode) {
    mode_ = mode;
    input_.Reset();
    Init();
}

void tGainControl::SetRate(uint32_t rate) {
    rate_ = rate;
    input_.Reset();
    Init();
}

void tGainControl::Reset() {
    Init();
}

tAnalogGain::tClipping tGainControl::TakeClipping() {
    return std::exchange(clipping_, {});
}

void tGainControl::ProcessInput(std::span<const int16_t> farEnd, std::span<int16_t> nearEnd,
                                bool speech) {
    const int step = analog_.Process(farEnd, nearEnd, input_.Get(), speech);
    LogLevels();
    if (step != 0) MoveGain(step);
    // Comes after MoveGain, so a changed gain already acts on this block.
    input_.Apply(nearEnd);
}

void tGainControl::LogLevels() {
    echoLevelItem_.Write(log_, rate_, analog_.GetEchoLevel());
    speechLevelItem_.Write(log_, rate_, analog_.GetSpeechLevel());
    runningPeakItem_.Write(log_, rate_, analog_.GetRunningPeak());
    const tAnalogGain::tSuppressed suppressed = analog_.TakeSuppressed();
    if (suppressed.byEcho) log_.Write(kSlvModuleAgc, "GainInc Reset1", suppressed.byEcho);
    if (suppressed.bySilence) log_.Write(kSlvModuleAgc, "GainInc Reset2", suppressed.bySilence);
}

void tGainControl::MoveGain(int step) {
    log_.Write(kSlvModuleAgc, "Analog AGC ret value", step);
    const uint16_t deviceGain = host_.GetMicGain();
    // Becomes 0 when the digital gain takes the step; the device gain then stays, unless clipping
    // or the limits change it.
    step = input_.Update(deviceGain, step);
    inputGainItem_.Write(log_, rate_, input_.Get());

    int gain = std::max(0, deviceGain + static_cast<int>(step * kGainPerStep));
    clipping_ = analog_.GetClipping();
    if (clipping_.seen) {
        const double rate = std::min(clipping_.fraction, 0.6);
        log_.Write(kSlvModuleAgc, "Clipping rate", rate);
        if (rate > 0.1) {
            log_.Write(kSlvModuleAgc, "Gain after clipping ", gain);
            input_.Reset();
            // The cut grows with the square of the rate: at 0.5 a gain of 20000 falls to 15000,
            // and the cap of 0.6 limits the cut to 36 percent.
            gain = static_cast<int>(gain * (1 - rate * rate));
            log_.Write(kSlvModuleAgc, "Gain after clipping ", gain);
        }
    }
    SetDeviceGain(gain);
}

void tGainControl::SetDeviceGain(int gain) {
    // The ceiling is applied last and so wins over the lowest gain; it also keeps the value within
    // 16 bits.
    gain = std::min(std::max(gain, int{GetLowestMicGain(host_)}), int{ceiling_});
    host_.SetMicGain(static_cast<uint16_t>(gain));
    log_.Write(kSlvModuleAgc, "Analog AGC Gain", gain);
}

void tGainControl::ProcessOutput(std::span<int16_t> nearEnd) {
    input_.Undo(nearEnd);
    if (output_.Process(nearEnd)) outputGainItem_.Write(log_, rate_, output_.Get());
}
