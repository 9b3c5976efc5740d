#pragma once

#include <cstdint>

// Spreads the reports and decisions of many streams over time. Nothing depends on its quality.
class tArsRandom {
public:
    explicit tArsRandom(uint32_t seed) : state_(seed) {}

    // `least` up to, but not including, `least + spread`.
    uint32_t Between(uint32_t least, uint32_t spread) {
        state_ = state_ * 1103515245 + 12345;
        return least + (state_ >> 16 & 0x7FFF) % spread;
    }

private:
    uint32_t state_;
};
