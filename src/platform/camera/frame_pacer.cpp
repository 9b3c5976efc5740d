/*
 * Computes each period from the whole time since the origin, so that rounding doesn't add up.
 */
#include "platform/camera/frame_pacer.h"

#include <algorithm>

uint64_t FramePacer::CountEnded(uint32_t now) {
    // The unsigned difference stays right when the 32-bit tick wraps.
    elapsed_ += now - now_;
    now_ = now;
    return elapsed_ * rate_.numerator / (uint64_t{rate_.denominator} * 1000);
}

uint32_t FramePacer::BeginOf(uint64_t period) const {
    return origin_ + static_cast<uint32_t>(period * rate_.denominator * 1000 / rate_.numerator);
}

uint32_t FramePacer::SleepMs(uint64_t period, uint32_t now) const {
    const auto left = static_cast<int32_t>(BeginOf(period + 1) - now);
    return static_cast<uint32_t>(std::clamp(left, 1, 100));
}
