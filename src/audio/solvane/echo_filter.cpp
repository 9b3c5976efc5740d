#include "audio/solvane/echo_filter.h"

#include <algorithm>
#include <cstdlib>

void tEchoFilter::Resize(size_t taps) {
    taps_ = taps;
    history_.resize(kBins * 2 * (taps + 1));
    for (auto& filter : filters_) filter.resize(kBins * taps);
    ClearHistory();
    ClearFilters();
}

void tEchoFilter::ClearHistory() {
    std::ranges::fill(history_, slv::Complex16{});
    position_ = taps_;
}

void tEchoFilter::ClearFilters() {
    for (auto& filter : filters_) std::ranges::fill(filter, slv::Complex16{});
}

void tEchoFilter::Push(size_t bin, slv::Complex16 farEnd) {
    slv::Complex16* history = &history_[bin * 2 * (taps_ + 1)];
    history[position_] = history[position_ + taps_ + 1] = farEnd;
}

slv::Complex32 tEchoFilter::Estimate(Which which, size_t bin) const {
    const slv::Complex32 y = slv::TapDot(History(bin), std::span(filters_[which]).subspan(bin * taps_, taps_));
    return {y.re, slv::WrapSub(0, y.im)};
}

void tEchoFilter::Update(Which which, size_t bin, slv::Complex16 factor) {
    slv::TapUpdate(History(bin), std::span(filters_[which]).subspan(bin * taps_, taps_), factor);
}

int tEchoFilter::FindPeakTap() const {
    int peak = 0;
    for (const slv::Complex16 tap : filters_[Main]) peak = std::max(peak, std::abs(tap.re) + std::abs(tap.im));
    return peak;
}
