#include "rtp/send_pacer.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t kHistoryMs = 1000;
constexpr uint32_t kMinimumSpanMs = 500;
// Small packets so far apart fit beside the voice on a line of 64 kbit/s.
constexpr uint32_t kLongestWaitMs = 300;
constexpr uint32_t kBitsPerSecondAndMore = 9200;  // from bytes per ms, 15 % above what was made

}  // namespace

void tSendPacer::AddMade(Item item, const Item* waiting) {
    if (count_ == made_.size()) {
        std::vector<Item> larger(made_.size() * 2);
        for (size_t i = 0; i < count_; ++i) larger[i] = made_[(first_ + i) % made_.size()];
        made_ = std::move(larger);
        first_ = 0;
    }
    made_[(first_ + count_) % made_.size()] = item;
    ++count_;
    madeBytes_ += item.bytes;
    if (item.resent) resentBytes_ += item.bytes;
    Trim(item.tick, waiting);
}

void tSendPacer::Trim(uint32_t now, const Item* waiting) {
    // What was made together with the oldest packet that still waits counts until that one leaves.
    while (count_ && now - Oldest().tick > kHistoryMs &&
           !(waiting && waiting->tick == Oldest().tick)) {
        madeBytes_ -= Oldest().bytes;
        if (Oldest().resent) resentBytes_ -= Oldest().bytes;
        first_ = (first_ + 1) % made_.size();
        --count_;
    }
}

uint32_t tSendPacer::MeasuredRate() const {
    if (count_ == 0) return 0;
    const uint32_t span = Newest().tick - Oldest().tick;
    if (span < kMinimumSpanMs) return 0;
    return static_cast<uint32_t>(madeBytes_ * kBitsPerSecondAndMore / span);
}

uint64_t tSendPacer::ReleaseRate(uint32_t waitedMs, bool isNew) const {
    constexpr uint32_t kPatienceMs = 1000;
    const uint64_t measured = MeasuredRate();
    const uint64_t meant = uint64_t{meantRate_} * 7 / 5;  // headers need some
    if (measured == 0) return isNew ? 0 : meant;
    if (meantRate_ == 0 || waitedMs > kPatienceMs) return measured;
    return meant + measured * resentBytes_ / madeBytes_;
}

bool tSendPacer::Release(uint32_t now, const Item* waiting) {
    Trim(now, waiting);
    if (!started_) {
        started_ = true;
        startedAt_ = lastRelease_ = now;
        if (waiting) credit_ += waiting->bytes;
        return waiting != nullptr;
    }
    if (!waiting) {
        credit_ = 0;
        lastRelease_ = now;
        return false;
    }
    const uint64_t rate = ReleaseRate(now - waiting->tick, now - startedAt_ < kHistoryMs);
    if (rate == 0) {
        lastRelease_ = now;
        return true;
    }
    const uint64_t allowance = (now - lastRelease_) * rate / 8000;
    if (allowance < credit_) {
        if (now - lastRelease_ < kLongestWaitMs) return false;
        credit_ = 0;  // of a time when the rate was higher
    }
    credit_ += waiting->bytes;
    if (credit_ >= allowance) {
        credit_ -= allowance;
        lastRelease_ = now;
    }
    return true;
}

bool tSendPacer::ReleaseFixed(uint32_t now, const Item& waiting) {
    constexpr uint32_t kAtOnceMs = 60, kPatienceMs = 400;
    if (fixedRate_ == 0 || GetTightMs(now) == 0) return true;
    uint64_t rate = uint64_t{fixedRate_} * 6 / 5;
    // A codec that makes more than it is meant to must not fall ever further behind.
    if (now - waiting.tick > kPatienceMs) rate = std::max<uint64_t>(rate, MeasuredRate());
    debt_ -= std::min(debt_, (now - lastRelease_) * rate / 1000);
    lastRelease_ = now;
    if (debt_ > rate * kAtOnceMs / 1000) return false;
    debt_ += uint64_t{waiting.bytes} * 8;
    return true;
}

void tSendPacer::OnSentAgain(uint32_t now) {
    tightUntil_ = now + GetTightMs(now) + 3000;
}

// Requests are repeated until one gets through.
void tSendPacer::OnKeyRequest(uint32_t now) {
    tightUntil_ = now + std::max(GetTightMs(now), 30'000u);
}

uint32_t tSendPacer::GetTightMs(uint32_t now) {
    if (tightUntil_ && static_cast<int32_t>(*tightUntil_ - now) <= 0) tightUntil_.reset();
    return tightUntil_ ? *tightUntil_ - now : 0;
}

void tSendPacer::Restart() {
    tightUntil_.reset();
    debt_ = 0;
    credit_ = 0;
    started_ = false;
}
