#pragma once

#include <span>

// A volume control without clicks: a change of gain or mute fades across the next block.
// The first block fades in. Its owner's lock guards it.
class tGainRamp {
public:
    void SetMute(bool mute);
    void SetGain(float gain);
    void Process(std::span<float> samples);
    bool IsUnity() const { return state_ == State::Unity; }  // Process changes nothing

private:
    enum class State { Ramp, Gain, Silent, Unity };

    State state_ = State::Ramp;
    bool mute_ = false;
    float gain_ = 1.0f;
    float rampStart_ = 0.0f;
};
