/*
 * Waits on a stop event with a deadline that moves by whole periods, so lateness doesn't add up.
 */
#include "platform/periodic_timer.h"

#include <chrono>

namespace {

int64_t RealNanos() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

PeriodicTimer::PeriodicTimer(uint32_t periodMs)
    : period_(int64_t{periodMs ? periodMs : 1} * 1'000'000) {
    Restart();
}

void PeriodicTimer::Restart() {
    next_ = RealNanos() + period_;
}

bool PeriodicTimer::Wait(Event& stop) {
    Event* const only = &stop;
    if (WaitAnyUntil({&only, 1}, next_) != 0) return false;
    const int64_t late = RealNanos() - next_;
    // With a period of 20 ms, waking 45 ms late moves next_ by (2 + 1) * 20 = 60 ms, to 15 ms from
    // now.
    next_ += (late / period_ + 1) * period_;
    return true;
}
