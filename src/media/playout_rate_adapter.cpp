#include "media/playout_rate_adapter.h"

#include <algorithm>
#include <limits>

namespace {

// Products of 16 bits, two at a time in 32: only the sum of two extremes of -32768 would not fit.
int64_t Correlate(const int16_t* x, const int16_t* y, size_t length) {
    int64_t sum = 0;
    for (size_t i = 0; i < length; ++i) sum += int32_t{x[i]} * y[i];
    return sum;
}

// The lag from `from` up to, but not including, `to` at which x looks most like y; the later of
// equals. No sample of x from `end` on is read.
size_t BestLag(const int16_t* x, size_t end, const int16_t* y, size_t length, size_t from,
               size_t to, size_t step) {
    size_t best = from;
    int64_t bestScore = std::numeric_limits<int64_t>::min();
    for (size_t lag = from; lag < to; lag += step) {
        const int64_t score = Correlate(x + lag, y, std::min(length, end - lag));
        if (score < bestScore) continue;
        bestScore = score;
        best = lag;
    }
    return best;
}

// `out` may be either signal.
void CrossFade(const int16_t* from, const int16_t* to, int16_t* out, size_t count) {
    if (count == 0) return;
    const uint32_t step = (1u << 31) / uint32_t(count);
    uint32_t ramp = step / 2;
    for (size_t i = 0; i < count; ++i, ramp += step)
        out[i] = int16_t(from[i] + ((int32_t(ramp >> 16) * (to[i] - from[i])) >> 15));
}

}  // namespace

void tPlayoutRateAdapter::Init(uint32_t rateHz) {
    rate_ = std::max(rateHz, 1000u);
    frame_ = std::min<size_t>(rate_ * 20 / 1000, kMaxFrame);
    coarseStep_ = rate_ / 4000 + 1;
    fineRadius_ = 3 * (rate_ / 4000) + 3;
    carryCount_ = 0;
    pendingCount_ = 0;
    SetSpeed(kNormalSpeed);
}

void tPlayoutRateAdapter::SetSpeed(uint32_t percent) {
    speed_ = percent < 50 || percent > 200 ? kNormalSpeed : percent;
    ChooseOutputFrame();
}

// Playing faster holds sound back until a joint leaves some out. It ends there: at normal speed,
// what is held back would be delay for good.
void tPlayoutRateAdapter::ChooseOutputFrame() {
    const bool isFast = outputFrame_ < frame_;
    if (speed_ == kNormalSpeed && isFast && carryCount_ > frame_ - outputFrame_) return;
    outputFrame_ = frame_ * 100 / speed_;
    if (speed_ != kNormalSpeed) outputFrame_ &= ~size_t{1};
}

void tPlayoutRateAdapter::Reset() {
    pendingCount_ = carryCount_ = 0;
    ChooseOutputFrame();
}

void tPlayoutRateAdapter::SetRate(uint32_t rateHz) {
    if (std::max(rateHz, 1000u) != rate_) Init(rateHz);
}

size_t tPlayoutRateAdapter::Process(std::span<const int16_t> in, std::span<int16_t> out) {
    size_t written = 0;
    while (!in.empty()) {
        const size_t taken = std::min(frame_ - pendingCount_, in.size());
        std::copy_n(in.begin(), taken, pending_.begin() + pendingCount_);
        pendingCount_ += taken;
        in = in.subspan(taken);
        if (pendingCount_ < frame_) break;
        pendingCount_ = 0;
        if (out.size() - written < outputFrame_) break;
        ProcessFrame(pending_.data(), out.data() + written);
        written += outputFrame_;
        ChooseOutputFrame();
    }
    return written;
}

void tPlayoutRateAdapter::ProcessFrame(const int16_t* in, int16_t* out) {
    if (outputFrame_ <= frame_)
        Shorten(in, out);
    else
        Lengthen(in, out);
}

void tPlayoutRateAdapter::Keep(const int16_t* from, size_t count) {
    std::copy_n(from, count, carry_.begin());
    carryCount_ = count;
}

void tPlayoutRateAdapter::Shorten(const int16_t* in, int16_t* out) {
    const size_t surplus = frame_ - outputFrame_;
    if (carryCount_ + surplus <= outputFrame_) {
        // Samples are left over until there are enough to drop a stretch of them.
        const size_t taken = outputFrame_ - carryCount_;
        std::copy_n(carry_.begin(), carryCount_, out);
        std::copy_n(in, taken, out + carryCount_);
        Keep(in + taken, frame_ - taken);
        return;
    }

    const size_t carried = std::min(carryCount_, outputFrame_);
    std::copy_n(carry_.begin(), carried, out);
    std::copy_n(in, outputFrame_ - carried, out + carried);
    size_t skip = 0;
    if (surplus > 0) {
        const size_t rough = BestLag(in, frame_, out, outputFrame_, 0, surplus, coarseStep_);
        skip = BestLag(in, frame_, out, outputFrame_, rough > fineRadius_ ? rough - fineRadius_ : 0,
                       std::min(rough + fineRadius_, surplus), 1);
    }
    CrossFade(out, in + skip, out, outputFrame_);
    Keep(in + skip + outputFrame_, surplus - skip);
}

void tPlayoutRateAdapter::Lengthen(const int16_t* in, int16_t* out) {
    if (carryCount_ > outputFrame_) {
        std::copy_n(carry_.begin(), outputFrame_, out);
        std::copy(carry_.begin() + outputFrame_, carry_.begin() + carryCount_, carry_.begin());
        carryCount_ -= outputFrame_;
        std::copy_n(in, frame_, carry_.begin() + carryCount_);
        carryCount_ += frame_;
        return;
    }
    std::copy_n(carry_.begin(), carryCount_, out);
    const size_t room = outputFrame_ - carryCount_;
    if (frame_ >= room) {
        std::copy_n(in, room, out + carryCount_);
        Keep(in + room, frame_ - room);
        return;
    }
    std::copy_n(in, frame_, out + carryCount_);
    Repeat(in, out, carryCount_ + frame_);
}

// The length of the first stretch to repeat. `missing` counts from where the input starts.
size_t tPlayoutRateAdapter::FirstSegment(size_t missing) const {
    const int64_t frame = int64_t(frame_), rest = int64_t(missing), speed = speed_;
    int64_t shortest = rate_ / 150, wanted;
    if (speed >= 77) {
        wanted = rest - frame;
    } else if (speed >= 65) {
        wanted = frame - (speed - 7) * rest / 100;
    } else {
        shortest = rate_ / 155;
        wanted = frame - (speed - 2) * rest / 100;
    }
    return size_t(std::clamp<int64_t>(std::max(shortest, wanted), 1, frame - 1));
}

// `out` holds `known` samples, the last of which are the whole input. Starts the input again, one
// pitch period later each time, until the output is full.
void tPlayoutRateAdapter::Repeat(const int16_t* in, int16_t* out, size_t known) {
    const size_t longest = rate_ / 65;
    size_t start = known - frame_;
    size_t segment = FirstSegment(outputFrame_ - start);
    for (;;) {
        if (segment < longest) {
            const int16_t* const x = out + start;
            const size_t rough = BestLag(x, frame_, in, frame_, segment, longest, coarseStep_);
            segment = BestLag(x, frame_, in, frame_,
                              std::max(rough > fineRadius_ ? rough - fineRadius_ : 0, segment),
                              std::min(rough + fineRadius_, longest), 1);
        }
        start += segment;
        CrossFade(out + start, in, out + start, known - start);
        if (outputFrame_ <= known + segment) break;
        std::copy_n(in + (known - start), segment, out + known);
        known += segment;
    }
    const size_t next = known - start;
    const size_t wanted = outputFrame_ - known;
    std::copy_n(in + next, wanted, out + known);
    Keep(in + next + wanted, frame_ - next - wanted);
}
