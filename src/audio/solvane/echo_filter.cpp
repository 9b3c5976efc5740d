#include "audio/solvane/echo_filter.h"

#include <algorithm>
#include <cstdlib>

void tEchoFilter::Resize(size_t taps) {
    taps_ = taps;
    history_.resize(kBins * 2 * (taps + 1));
    news_.resize(history_.size());
    for (auto& filter : filters_) filter.resize(kBins * taps);
    ClearHistory();
    ClearFilters();
}

void tEchoFilter::ClearHistory() {
    std::ranges::fill(history_, slv::Complex16{});
    std::ranges::fill(news_, slv::Complex16{});
    position_ = taps_;
}

void tEchoFilter::ClearFilters() {
    for (auto& filter : filters_) std::ranges::fill(filter, slv::Complex16{});
}

void tEchoFilter::Push(size_t bin, slv::Complex16 farEnd) {
    const auto widen = [](slv::Complex16 x) { return slv::Complex32{x.re << 16, x.im << 16}; };
    const slv::Complex16 last = history_[Start(bin) + 1];
    Store(history_, bin, farEnd);
    Store(news_, bin, slv::Round16(GetNews(widen(farEnd), widen(last), bin)));
}

slv::Complex32 tEchoFilter::GetNews(slv::Complex32 now, slv::Complex32 last, size_t bin) {
    // A block is a quarter of a frame, which turns the spectrum by a quarter for every bin.
    if (bin % 2 == 1) last = {last.im, slv::Sat32(-int64_t{last.re})};
    const int sign = bin % 4 < 2 ? 1 : -1;
    return {slv::Sat32(now.re - int64_t{sign} * last.re / 2),
            slv::Sat32(now.im - int64_t{sign} * last.im / 2)};
}

slv::Complex32 tEchoFilter::Estimate(Which which, size_t bin, size_t age) const {
    const std::span history = std::span(history_).subspan(Start(bin) + age, taps_);
    const slv::Complex32 y =
        slv::TapDot(history, std::span(filters_[which]).subspan(bin * taps_, taps_));
    return {y.re, slv::WrapSub(0, y.im)};
}

void tEchoFilter::Learn(Which which, size_t bin, slv::Complex16 factor) {
    const std::span news = std::span(news_).subspan(Start(bin), taps_);
    slv::TapUpdate(news, std::span(filters_[which]).subspan(bin * taps_, taps_), factor);
}

int tEchoFilter::FindPeakTap() const {
    int peak = 0;
    for (const slv::Complex16 tap : filters_[Main])
        peak = std::max(peak, std::abs(tap.re) + std::abs(tap.im));
    return peak;
}
