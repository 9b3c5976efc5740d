#include "audio/solvane/echo_filter.h"

#include <algorithm>
#include <cstdlib>

void tEchoFilter::Resize(size_t taps) {
    taps_ = taps;
    history_.resize(kBins * 2 * (taps + 1));
    for (auto* filters : {filters_, remembered_}) {
        for (size_t i = 0; i < 2; ++i) filters[i].resize(kBins * taps);
    }
    ClearHistory();
    ClearFilters();
}

void tEchoFilter::ClearHistory() {
    std::ranges::fill(history_, slv::Complex16{});
    position_ = taps_;
}

void tEchoFilter::ClearFilters() {
    std::ranges::fill(filters_[Second], slv::Complex16{});
    AdoptSecond();
}

void tEchoFilter::Remember() {
    remembered_[1].swap(remembered_[0]);
    remembered_[0] = filters_[Main];
}

void tEchoFilter::GoBack() { filters_[Main] = filters_[Second] = remembered_[1]; }

void tEchoFilter::AdoptSecond() { filters_[Main] = remembered_[0] = remembered_[1] = filters_[Second]; }

void tEchoFilter::Scale(int shift) {
    const auto scaled = [shift](int16_t part) { return slv::Sat16(slv::ShiftLeft(part, shift)); };
    for (auto* filters : {filters_, remembered_}) {
        for (size_t i = 0; i < 2; ++i) {
            for (slv::Complex16& tap : filters[i]) tap = {scaled(tap.re), scaled(tap.im)};
        }
    }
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
