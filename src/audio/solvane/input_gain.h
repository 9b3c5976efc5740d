#pragma once

#include <cstdint>
#include <span>

// A digital gain for when the device's own is at its end.
class tInputGain {
public:
    void Reset() { gain_ = inverse_ = 1; }
    double Get() const { return gain_; }
    bool IsBelowOne() const { return gain_ < 1; }

    // `decision`: by how much the level should move; 0 comes back when this gain takes care of it.
    int Update(uint16_t deviceGain, int decision);

    void Apply(std::span<int16_t> samples) const;
    void Undo(std::span<int16_t> samples) const;

private:
    double gain_ = 1;
    double inverse_ = 1;
};
