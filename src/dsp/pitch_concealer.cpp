#include "dsp/pitch_concealer.h"

#include <algorithm>
#include <limits>

namespace {

int16_t Saturate(float sample) {
    return static_cast<int16_t>(std::clamp(sample, -32768.0f, 32767.0f));
}

// Fades from one signal to the other; `out` may be either.
void CrossFade(const int16_t* from, const int16_t* to, int16_t* out, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const float weight = float(i + 1) / float(count);
        out[i] = Saturate(float(from[i]) * (1.0f - weight) + float(to[i]) * weight);
    }
}

int64_t Product(const int16_t* a, const int16_t* b, size_t count, size_t step) {
    int64_t sum = 0;
    for (size_t i = 0; i < count; i += step) sum += int32_t{a[i]} * b[i];
    return sum;
}

// How well two stretches match. Keeps the sign, or half a period would match as well as a whole
// one.
double Likeness(int64_t product, int64_t energy) {
    const double p = double(product);
    return p * std::abs(p) / std::max(double(energy), 250.0);
}

constexpr float kFadePerBlock = 0.2f;

}  // namespace

void tPitchConcealer::Init(size_t blockLength, bool wide) {
    *this = {};
    block_ = std::min(wide ? blockLength : blockLength / 2, kMaxBlock);
    if (!wide)
        search_ = {search_.window / 2, search_.lags / 2, search_.maxPitch / 2,
                   search_.endOverlap / 2};
}

// Compares the latest samples with those up to one longest period earlier: first every second
// sample and lag, then all around the best.
size_t tPitchConcealer::FindPitch() const {
    const size_t window = search_.window;
    const int16_t* const latest = history_.data() + kHistory - window;
    const int16_t* const earlier = latest - search_.maxPitch;

    size_t best = 0;
    double bestScore = -std::numeric_limits<double>::infinity();
    int64_t energy = Product(earlier, earlier, window, 2);
    for (size_t lag = 0; lag <= search_.lags; lag += 2) {
        if (lag > 0) {
            const int64_t gone = earlier[lag - 2], come = earlier[lag - 2 + window];
            energy += come * come - gone * gone;
        }
        const double score = Likeness(Product(earlier + lag, latest, window, 2), energy);
        if (score < bestScore) continue;
        bestScore = score;
        best = lag;
    }

    const size_t first = best > 0 ? best - 1 : 0;
    const size_t last = std::min(best + 1, search_.lags);
    bestScore = -std::numeric_limits<double>::infinity();
    for (size_t lag = first; lag <= last; ++lag) {
        const int16_t* const x = earlier + lag;
        const double score = Likeness(Product(x, latest, window, 1), Product(x, x, window, 1));
        if (score <= bestScore) continue;
        bestScore = score;
        best = lag;
    }
    return search_.maxPitch - best;
}

int16_t tPitchConcealer::NextRepeated() {
    const int16_t sample = periods_[kHistory - repeated_ + position_];
    if (++position_ == repeated_) position_ = 0;
    return sample;
}

// Lets the end of the repeated part run smoothly into its start.
void tPitchConcealer::JoinPeriods() {
    int16_t* const end = periods_.data() + kHistory - overlap_;
    CrossFade(tail_.data(), end - repeated_, end, overlap_);
}

void tPitchConcealer::StartRepeating() {
    periods_ = history_;
    pitch_ = repeated_ = FindPitch();
    overlap_ = pitch_ / 4;
    position_ = 0;
    std::copy_n(history_.end() - overlap_, overlap_, tail_.begin());
    JoinPeriods();
    // These samples haven't been played yet.
    std::copy_n(periods_.end() - overlap_, overlap_, history_.end() - overlap_);
}

// A single period repeated for long sounds like a buzzer.
void tPitchConcealer::RepeatOneMorePeriod(std::span<int16_t> out) {
    const size_t position = position_;
    std::array<int16_t, kMaxOverlap> continuation;
    for (size_t i = 0; i < overlap_; ++i) continuation[i] = NextRepeated();
    position_ = position;
    repeated_ += pitch_;
    JoinPeriods();
    for (int16_t& sample : out) sample = NextRepeated();
    CrossFade(continuation.data(), out.data(), out.data(), std::min(overlap_, out.size()));
}

void tPitchConcealer::FadeOut(std::span<int16_t> block) const {
    float gain = 1.0f - float(missing_ - 1) * kFadePerBlock;
    const float step = kFadePerBlock / float(block.size());
    for (int16_t& sample : block) {
        sample = static_cast<int16_t>(float(sample) * gain);
        gain -= step;
    }
}

void tPitchConcealer::ConcealBlock(std::span<int16_t> out) {
    out = out.first(std::min(out.size(), block_));
    if (missing_ >= kSilentAfter) {
        std::ranges::fill(out, int16_t{0});
    } else if (missing_ == 1 || missing_ == 2) {
        RepeatOneMorePeriod(out);
    } else {
        if (missing_ == 0) StartRepeating();
        for (int16_t& sample : out) sample = NextRepeated();
    }
    if (missing_ > 0 && missing_ < kSilentAfter) FadeOut(out);
    missing_ = std::min(missing_ + 1, kSilentAfter);
    PassThroughHistory(out);
}

void tPitchConcealer::AddGoodBlock(std::span<int16_t> block) {
    block = block.first(std::min(block.size(), block_));
    if (missing_ > 0) {
        const size_t length =
            std::min(overlap_ + size_t(missing_ - 1) * search_.endOverlap, block.size());
        const float gain = std::max(0.0f, 1.0f - float(missing_ - 1) * kFadePerBlock);
        for (size_t i = 0; i < length; ++i) {
            const float weight = float(i + 1) / float(length);
            block[i] =
                Saturate(float(NextRepeated()) * gain * (1.0f - weight) + float(block[i]) * weight);
        }
        missing_ = 0;
    }
    PassThroughHistory(block);
}

void tPitchConcealer::PassThroughHistory(std::span<int16_t> block) {
    std::copy(history_.begin() + block.size(), history_.end(), history_.begin());
    std::copy(block.begin(), block.end(), history_.end() - block.size());
    std::copy_n(history_.end() - kDelay - block.size(), block.size(), block.begin());
}
