#include "media/playout_delay.h"

#include <algorithm>

namespace {

constexpr uint32_t kSecond = 8000;
constexpr uint32_t kLongest = kSecond;
constexpr uint32_t kLongestKept = kSecond / 2;
constexpr uint32_t kKeptFor = 60 * kSecond;
constexpr uint32_t kLongestSpread = 3 * kSecond;

}  // namespace

void tPlayoutDelay::Update(uint32_t copies, uint32_t frameTicks) {
    const uint32_t least = std::max({minimum_, kLeast, copies});
    uint32_t target = 0, maximum = 0;
    if (arrivals_) {
        // A spread longer than the queue is no jitter: it isn't known yet, or the sender has begun
        // anew with other timestamps.
        const tRxCounters counters = arrivals_->GetCounters();
        if (counters.spread < kLongestSpread) target = counters.spread;
        if (counters.smoothedSpread < kLongestSpread) maximum = counters.smoothedSpread;
    }
    target_ = std::min(std::max(target, least), kLongest);
    maximum_ = std::min(std::max({maximum, least, frameTicks}), kLongest);
}

void tPlayoutDelay::Keep(uint32_t now) {
    kept_ = std::min(target_, kLongestKept);
    keptAt_ = now;
}

uint32_t tPlayoutDelay::AtStart(uint32_t now) const {
    return now - keptAt_ < kKeptFor ? std::max(kept_, target_) : target_;
}
