/*
 * Gives the program its real clocks: ticks from CLOCK_MONOTONIC, which setting the time doesn't
 * move, and wall time from system_clock, which it does.
 */
#include "platform/clock.h"

#include <chrono>
#include <ctime>

namespace {

class SystemClock final : public Clock {
public:
    uint32_t TickMs() const override {
        timespec now;
        clock_gettime(CLOCK_MONOTONIC, &now);
        // Summed in 64 bits and cut to 32 last, so the count wraps cleanly to 0 after 4294967295.
        return static_cast<uint32_t>(uint64_t(now.tv_sec) * 1000 +
                                     uint64_t(now.tv_nsec) / 1'000'000);
    }

    uint64_t WallMicros() const override {
        using namespace std::chrono;
        return static_cast<uint64_t>(
            duration_cast<microseconds>(system_clock::now().time_since_epoch()).count());
    }
};

}  // namespace

const Clock& Clock::System() {
    // Never destroyed: threads may outlive the end of main.
    static const Clock& clock = *new SystemClock;
    return clock;
}
