#pragma once

#include <array>
#include <cstdint>
#include <span>

// Takes the offset and the lowest frequencies out of the microphone's sound, in place. Its state
// goes on from block to block. Its owner's lock guards it.
class tHighPassFilter {
public:
    void Process(std::span<int16_t> samples);
    void ProcessFloat(std::span<float> samples);  // for devices that deliver such; none does yet

private:
    struct tSection {
        float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    };
    float Step(float x);

    std::array<tSection, 3> sections_;
    float lastInput_ = 0;  // of the first-order section at the end
    float lastOutput_ = 0;
};
