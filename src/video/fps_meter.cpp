/*
 * Keeps tick times in a ring and divides their number by the time since the oldest one.
 */
#include "video/fps_meter.h"

void tFpsMeter::Tick(uint32_t now) {
    ticks_[next_] = now;
    if (++next_ < ticks_.size()) return;
    next_ = 0;
    full_ = true;
}

std::optional<float> tFpsMeter::GetRate(uint32_t now) const {
    const size_t count = full_ ? ticks_.size() : next_;
    const uint32_t period = now - ticks_[full_ ? next_ : 0];
    if (count < 2 || period == 0) return std::nullopt;
    // Example: 60 ticks with the oldest 2000 ms back give 60 * 1000 / 2000 = 30.
    const float rate = static_cast<float>(count) * 1000 / static_cast<float>(period);
    const bool credible = full_ ? rate >= 0.1f && rate <= 200 : rate >= 1 && rate <= 60;
    return credible ? std::optional(rate) : std::nullopt;
}
