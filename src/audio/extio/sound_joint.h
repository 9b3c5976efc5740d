#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "audio/extio/audio_block.h"

// Joins what doesn't fit: where a sound goes on from elsewhere, or without a part of it, the last
// block, played backwards, fades into the next one. A jump would click. Its owner's lock guards it.
class tSoundJoint {
public:
    void ExpectJump() { expectsJump_ = true; }  // at the start of the next samples

    // In place. Every sample has to pass, in blocks of about the same length.
    void Process(std::span<float> samples) {
        const auto count = std::min(samples.size(), last_.size());
        if (count == 0) return;
        if (expectsJump_) {
            for (size_t i = 0; i < count; ++i) {
                const float share = static_cast<float>(i) / static_cast<float>(count);
                samples[i] = last_[i] + (samples[i] - last_[i]) * share;
            }
        }
        expectsJump_ = false;
        std::reverse_copy(samples.end() - static_cast<ptrdiff_t>(count), samples.end(),
                          last_.begin());
    }

private:
    std::array<float, tAudioBlock::kMaxSamples> last_{};  // backwards
    bool expectsJump_ = false;
};
