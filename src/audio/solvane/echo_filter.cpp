/*
 * Models the echo in each frequency bin as a weighted sum of the far end's past spectra. Every new
 * spectrum is stored twice, as it is for the estimate and with its predictable part reduced for
 * learning. Coefficients lie bin after bin, taps_ to each, and all the indexing relies on that.
 * Older copies of the main filter allow a return after it went astray, so changes of timing are
 * applied to the copies as well.
 */
#include "audio/solvane/echo_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr float kLeastWeight = 0.3f;  // beside the strongest part's 1: the room may change

int Magnitude(slv::Complex16 x) {
    return std::abs(x.re) + std::abs(x.im);
}

slv::Complex16 Scale(slv::Complex16 x, float factor) {
    return {slv::Sat16(std::lround(static_cast<float>(x.re) * factor)),
            slv::Sat16(std::lround(static_cast<float>(x.im) * factor))};
}

}  // namespace

// A new length wipes everything, because a bin's place depends on taps_ and old coefficients would
// land in other bins.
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
    weights_.fill(1);
}

void tEchoFilter::Push(size_t bin, slv::Complex16 farEnd) {
    const auto widen = [](slv::Complex16 x) { return slv::Complex32{x.re << 16, x.im << 16}; };
    const slv::Complex16 last = history_[Start(bin) + 1];
    Store(history_, bin, farEnd);
    Store(news_, bin, slv::Round16(GetNews(widen(farEnd), widen(last), bin)));
}

// Subtracts half of the last spectrum, turned to where a steady tone would now be, so that what
// overlapping frames share slows learning less. Bin 1 turns last into {im, -re}, bin 2 into {-re,
// -im}, bin 3 into {-im, re}.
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

// Taps beyond kParts * length would never learn, so taps_ has to be a multiple of kParts.
void tEchoFilter::Learn(Which which, size_t bin, slv::Complex16 factor) {
    const size_t length = taps_ / kParts;
    for (size_t part = 0; part < kParts; ++part) {
        const size_t from = part * length;
        slv::TapUpdate(std::span(news_).subspan(Start(bin) + from, length),
                       std::span(filters_[which]).subspan(bin * taps_ + from, length),
                       Scale(factor, weights_[part]));
    }
}

// The swap passes the previous copy on to KeptBefore without copying it; what lands in Kept is
// overwritten at once.
void tEchoFilter::Keep() {
    filters_[KeptBefore].swap(filters_[Kept]);
    filters_[Kept] = filters_[Main];
}

// Returns to the copy before the latest, which may already contain what went wrong.
void tEchoFilter::TakeBack() {
    filters_[Main] = filters_[Second] = filters_[Kept] = filters_[KeptBefore];
}

// With blocks at 3, tap 5 becomes tap 8, the first three become zero and the last three are lost.
// A shift by taps_ or more empties the filters. The kept copies move too, or TakeBack would
// restore the old delay.
void tEchoFilter::Move(int blocks) {
    const auto by = std::min<ptrdiff_t>(std::abs(blocks), static_cast<ptrdiff_t>(taps_));
    for (auto& filter : filters_) {
        for (auto taps = filter.begin(); taps != filter.end(); taps += ptrdiff_t(taps_)) {
            const auto end = taps + static_cast<ptrdiff_t>(taps_);
            if (blocks > 0) {
                std::fill(taps, std::shift_right(taps, end, by), slv::Complex16{});
            } else {
                std::fill(std::shift_left(taps, end, by), end, slv::Complex16{});
            }
        }
    }
}

void tEchoFilter::WeighParts() {
    weights_.fill(1);  // so that an empty filter's are equal
    for (size_t i = 0; i < filters_[Main].size(); ++i) {
        weights_[i % taps_ * kParts / taps_] += static_cast<float>(Magnitude(filters_[Main][i]));
    }
    const float most = *std::ranges::max_element(weights_);
    for (float& weight : weights_) {
        // The strongest part gets 1.3 / 1.3 = 1, one with next to nothing 0.3 / 1.3 = 0.23, so it
        // still learns.
        weight = (weight / most + kLeastWeight) / (1 + kLeastWeight);
    }
}

std::array<float, tEchoFilter::kParts> tEchoFilter::GetPartPowers(size_t bin) const {
    std::array<float, kParts> powers{};
    for (size_t i = 0; i < taps_; ++i) {
        const slv::Complex16 tap = filters_[Main][bin * taps_ + i];
        const auto re = static_cast<float>(tap.re) / 32768;
        const auto im = static_cast<float>(tap.im) / 32768;
        powers[i * kParts / taps_] += re * re + im * im;
    }
    return powers;
}

// Each call turns only every kTurns-th bin, hence by kTurns times the angle. The turn grows with
// the bin's number, as it does for a shift in time.
void tEchoFilter::Turn(double angle) {
    turning_ = (turning_ + 1) % kTurns;
    for (size_t k = turning_; k < kBins; k += kTurns) {
        // The filters are conjugated.
        const double turn = -angle * static_cast<double>(kTurns * k);
        // The update adds its product to the taps, so the factor is the rotation less one. In Q15
        // it is clipped once the turn exceeds a quarter circle, so angles must stay small.
        const slv::Complex16 change = {slv::Clip16(32768 * (std::cos(turn) - 1)),
                                       slv::Clip16(32768 * std::sin(turn))};
        for (auto& filter : filters_) {
            const std::span taps = std::span(filter).subspan(k * taps_, taps_);
            slv::TapUpdate(taps, taps, change);
        }
    }
}

// Gives the size of the strongest tap in any bin, as |re| + |im|, not its position; 0 for an empty
// filter.
int tEchoFilter::FindPeakTap() const {
    int peak = 0;
    for (const slv::Complex16 tap : filters_[Main]) peak = std::max(peak, Magnitude(tap));
    return peak;
}
