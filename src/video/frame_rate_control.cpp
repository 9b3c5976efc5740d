/*
 * Compares the pictures taken with the target intervals gone by and refuses a picture once the
 * first count is 3 ahead.
 */
#include "video/frame_rate_control.h"

#include <algorithm>

namespace {

constexpr uint32_t kPauseMs = 10'000;  // counting begins anew after it
constexpr uint32_t kWarmUp = 10;       // pictures that are always taken
constexpr uint32_t kBurst = 3;         // pictures ahead of the rate, or behind it

}  // namespace

void tFrameRateControl::SetFrameRate(float framesPerSecond) {
    if (framesPerSecond == rate_) return;
    rate_ = framesPerSecond;
    interval_ = 1000 / framesPerSecond;
}

bool tFrameRateControl::Accept(uint32_t timeMs) {
    const uint32_t sinceLast = timeMs - lastTime_;
    lastTime_ = timeMs;
    if (offered_++ == 0) {
        base_ = timeMs;
        return true;
    }
    if (sinceLast > kPauseMs) {
        base_ = timeMs;
        elapsed_ = taken_;
        return true;
    }
    if (offered_ <= kWarmUp) return true;

    // Just whole intervals are counted and the rest stays for the next call: at 30 per second, 50
    // ms are one interval, base_ moves 33 ms and 17 ms remain.
    const auto intervals = static_cast<uint32_t>(static_cast<float>(timeMs - base_) / interval_);
    elapsed_ += intervals;
    base_ += static_cast<uint32_t>(static_cast<float>(intervals) * interval_);
    if (taken_ >= elapsed_ + kBurst) {
        taken_ = elapsed_ + kBurst;
        return false;
    }
    ++taken_;
    // A slow source saves up at most 3 intervals, so after a lull no more than six further
    // pictures pass at once.
    elapsed_ = std::min(elapsed_, taken_ + kBurst);
    return true;
}
