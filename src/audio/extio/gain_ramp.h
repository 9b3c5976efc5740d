#pragma once

#include <span>

// A volume control without clicks: a change of gain or mute fades across the next block.
// Its owner's lock guards it.
class tGainRamp {
public:
    // `fadesIn`: the first block, too. Else it has its gain at once.
    explicit tGainRamp(bool fadesIn) : fadesIn_(fadesIn) {}

    void SetMute(bool mute);
    void SetGain(float gain);
    void Process(std::span<float> samples);
    bool IsUnity() const { return state_ == State::Unity; }  // Process changes nothing

private:
    enum class State { Ramp, Gain, Silent, Unity };

    State state_ = State::Ramp;
    bool fadesIn_;
    bool mute_ = false;
    float gain_ = 1.0f;
    float rampStart_ = 0.0f;
};
