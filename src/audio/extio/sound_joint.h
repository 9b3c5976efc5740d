#pragma once

#include <span>

// Joins what doesn't fit: where a sound goes on from elsewhere, or without a part of it, an offset
// that fades away stands in place of a jump, which would click. Its owner's lock guards it.
class tSoundJoint {
public:
    void ExpectJump() { expectsJump_ = true; }  // at the start of the next samples

    // In place. Every sample has to pass.
    void Process(std::span<float> samples) {
        if (samples.empty()) return;
        if (expectsJump_) {
            const float step = (last_ - samples.front()) / static_cast<float>(samples.size());
            for (size_t i = 0; i < samples.size(); ++i)
                samples[i] += step * static_cast<float>(samples.size() - i);
        }
        expectsJump_ = false;
        last_ = samples.back();
    }

private:
    float last_ = 0;
    bool expectsJump_ = false;
};
