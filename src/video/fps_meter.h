#pragma once

#include <array>
#include <cstdint>
#include <optional>

// How many pictures come in a second, by the last 60 of them. Times are ticks in ms. Not locked.
class tFpsMeter {
public:
    void Tick(uint32_t now);
    // None before the second picture, and for rates that nobody would believe.
    std::optional<float> GetRate(uint32_t now) const;

private:
    std::array<uint32_t, 60> ticks_{};
    uint32_t next_ = 0;
    bool full_ = false;
};
