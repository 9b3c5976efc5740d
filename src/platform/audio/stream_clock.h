#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

// Where a device is between the rare moments at which somebody tells it.
class StreamClock {
public:
    explicit StreamClock(uint32_t rate) : rate_(rate) {}

    // In samples and microseconds.
    void Set(int64_t position, uint64_t when) {
        const int64_t start = position - Samples(when);
        const int64_t change = start - start_;
        // A late word makes the device look slow.
        const bool follows = isSet_ && std::abs(change) < int64_t{rate_} / 20;
        start_ = follows ? start_ + (change > 0 ? change / 2 : change / 4) : start;
        isSet_ = true;
    }

    void Forget() { isSet_ = false; }

    // 0 until it was set.
    uint64_t Position(uint64_t now) const {
        return isSet_ ? uint64_t(std::max<int64_t>(start_ + Samples(now), 0)) : 0;
    }

private:
    int64_t Samples(uint64_t microseconds) const {
        return int64_t(microseconds * rate_ / 1'000'000);
    }

    const uint32_t rate_;
    int64_t start_ = 0;  // the position when time began
    bool isSet_ = false;
};
