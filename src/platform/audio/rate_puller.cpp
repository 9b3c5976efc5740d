/*
 * Sets up and runs the filter behind Pull(), which decides when an old sample goes in and a new
 * one comes out.
 */
#include "platform/audio/rate_puller.h"

#include <algorithm>
#include <numeric>

RatePuller::RatePuller(uint64_t from, uint64_t to) {
    const uint64_t common = std::gcd(from, to);
    from_ = from / common;
    to_ = to / common;
    if (from_ == to_) return;

    constexpr uint64_t kMostSteps = 1024;  // between them the nearest is off by less than -60 dB
    // From 48000 to 44100 the ratio is 160 to 147, so 147 steps meet each phase exactly.
    table_.emplace(std::min(1.0, double(to_) / double(from_)), uint32_t(std::min(to_, kMostSteps)));
    history_.resize(2 * size_t{table_->Taps()});
}

void RatePuller::Push(int16_t sample) {
    newest_ = (newest_ + 1) % table_->Taps();
    history_[newest_] = history_[newest_ + table_->Taps()] = sample;
}

int16_t RatePuller::Filter() const {
    return table_->Interpolate(&history_[newest_ + 1], uint32_t(phase_ * table_->Steps() / to_));
}
