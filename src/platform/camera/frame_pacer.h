#pragma once

#include <cstdint>

struct FrameRate {
    uint32_t numerator = 0;  // pictures per second = numerator / denominator
    uint32_t denominator = 1;

    bool operator==(const FrameRate&) const = default;
};

// Cuts time into the periods of a frame rate, without drift: for cameras made of software.
// Not locked.
class FramePacer {
public:
    // Neither part of the rate may be 0. Period 0 begins at the tick `origin`.
    FramePacer(FrameRate rate, uint32_t origin) : rate_(rate), origin_(origin), now_(origin) {}

    // How many periods have ended. Ask at least once in 49 days.
    uint64_t CountEnded(uint32_t now);

    uint32_t BeginOf(uint64_t period) const;

    // How long to sleep until a period has ended, in steps short enough for a replaced clock.
    uint32_t SleepMs(uint64_t period, uint32_t now) const;

private:
    const FrameRate rate_;
    const uint32_t origin_;
    uint32_t now_;
    uint64_t elapsed_ = 0;
};
