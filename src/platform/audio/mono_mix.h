#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Makes one channel of all that a microphone has: the mean of those that hear something, or one
// alone where that mean vanishes because another one is inverted.
class MonoMix {
public:
    explicit MonoMix(uint32_t channels);

    uint32_t Channels() const { return uint32_t(channels_.size()); }

    // `in` holds so many frames as `out` has samples.
    void Mix(const int16_t* in, std::span<int16_t> out);

private:
    struct Channel {
        double energy = 0;  // of the present window
        double level = 0;   // of the last loud ones
        bool hears = true;
        float share = 0;   // of the mean
        float weight = 0;  // of what comes out; it moves to the chosen one within a window
        float step = 0;
    };

    void Judge();
    void Choose();

    std::vector<Channel> channels_;
    Channel mean_;
    const Channel* alone_ = nullptr;
    uint32_t frames_ = 0;  // of the present window
};
