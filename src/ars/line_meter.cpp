#include "ars/line_meter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr uint32_t kSpanMs = 600;
constexpr tLineMeter::HeavyLoss kHeavyLoss{kSpanMs, 450, 0.25};  // reports come each 400 ms
constexpr uint32_t kPercent = 85;                                // of what came through

}  // namespace

// What is more than this waits only on a line that is too full: the rest is jitter.
uint32_t tLineMeter::GetLimit() const {
    return std::clamp(4 * change_, 40u, 130u);
}

// A queue changes little of what is usual; but the way itself may have become longer, and then
// sending less doesn't help.
void tLineMeter::Follow(const Sample& sample, uint32_t elapsed) {
    constexpr double kShorterMs = 1000, kLongerMs = 30'000, kQueueMs = 160'000;
    // A queue moves or overflows, a longer way does neither.
    constexpr uint32_t kLongestQueueMs = 30'000, kLongestStillMs = 10'000, kLongerWayMs = 4000;
    constexpr double kStillMs = 50;
    const uint32_t trip = sample.arrival - sample.sent;
    const auto longer = static_cast<int32_t>(trip - trip_);
    trip_ = trip;
    const uint32_t change = static_cast<uint32_t>(std::abs(int64_t{longer}));
    if (change > change_) ++change_;
    if (change < change_) --change_;
    extra_ += longer;
    if (extra_ < GetLimit()) {
        lastInTime_ = sample.reported;
        answerMs_ = sample.reported - sample.sent;
    }
    if (extra_ < GetLimit() || std::abs(extra_ - stillExtra_) > kStillMs) {
        stillExtra_ = extra_;
        stillSince_ = sample.reported;
        stillLost_ = sample.lost;
    }
    const uint32_t longestStillMs = sample.lost == stillLost_ ? kLongerWayMs : kLongestStillMs;
    if (sample.reported - lastInTime_ > kLongestQueueMs ||
        sample.reported - stillSince_ > longestStillMs)
        extra_ = 0;
    const double followMs = extra_ < 0 ? kShorterMs : extra_ < GetLimit() ? kLongerMs : kQueueMs;
    extra_ -= extra_ * std::min(elapsed / followMs, 1.0);
}

void tLineMeter::Push(const Sample& sample) {
    if (samples_.IsEmpty()) {
        trip_ = sample.arrival - sample.sent;
        lastInTime_ = sample.reported;
        // No way is so long: the line was full before.
        constexpr int32_t kLongestAnswerMs = 1000, kUsualAnswerMs = 300;
        const auto answerMs = static_cast<int32_t>(sample.reported - sample.sent - sample.held);
        if (answerMs > kLongestAnswerMs) extra_ = answerMs - kUsualAnswerMs;
    } else {
        const Sample& last = samples_.Newest();
        const auto sent = static_cast<int32_t>(sample.sentBytes - last.sentBytes);
        const auto later = static_cast<int32_t>(sample.arrival - last.arrival);
        if (sent == 0 || (sent < 0 && later <= 0)) return;  // known
        const uint32_t elapsed = sample.reported - last.reported;
        // Our clock stood still, as this machine slept: the trip only seems longer.
        constexpr int32_t kSleptMs = 5000;
        if (static_cast<int32_t>(sample.arrival - last.arrival - elapsed) > kSleptMs) {
            *this = {};
            return Push(sample);
        }
        Follow(sample, elapsed);
        // The receiver began anew, or tells tales.
        if (sent < 0 || later < 0 || sample.lost < last.lost) {
            samples_.Clear();
        }
    }
    samples_.Push({sample, std::clamp(extra_, 0.0, 60'000.0)});
}

double tLineMeter::GetLostShare(size_t from) const {
    const Sample &newest = samples_.Newest(), &oldest = samples_[from];
    const auto packets = static_cast<uint16_t>(newest.sequence - oldest.sequence);
    return packets ? std::min(double(newest.lost - oldest.lost) / packets, 1.0) : 0;
}

uint32_t tLineMeter::GetReceivedRate(size_t from) const {
    const uint32_t bytes = samples_.Newest().sentBytes - samples_[from].sentBytes;
    return static_cast<uint32_t>(bytes * 8000.0 * (1 - GetLostShare(from)) / GetSpan(from));
}

// A line with a short queue may be full from the first packet on: then only losses tell.
size_t tLineMeter::FindHeavyLoss(const HeavyLoss& loss) const {
    size_t from = 0;
    while (from + 1 < samples_.Size() && GetSpan(from) < loss.spanMs) {
        if (samples_[from].arrival - samples_[from + 1].arrival > loss.longestGapMs) return 0;
        ++from;
    }
    return GetSpan(from) >= loss.spanMs && GetLostShare(from) > loss.share ? from : 0;
}

size_t tLineMeter::FindQueue() const {
    constexpr uint32_t kShortestSpanMs = 120;  // less may be jitter
    size_t from = 0;
    while (from + 1 < samples_.Size() && GetSpan(from) < kSpanMs &&
           samples_[from + 1].queue >= GetLimit()) {
        ++from;
    }
    return GetSpan(from) >= kShortestSpanMs ? from : 0;
}

bool tLineMeter::IsFull(const HeavyLoss& loss) const {
    return !samples_.IsEmpty() && (FindHeavyLoss(loss) != 0 || (IsLate() && FindQueue() != 0));
}

bool tLineMeter::DrainsFast() const {
    if (samples_.Size() < 2) return false;
    const Entry &newest = samples_.Newest(), &before = samples_[1];
    return before.queue - newest.queue > (newest.sent - before.sent) / 2.0;
}

bool tLineMeter::LosesReports(uint32_t now) const {
    constexpr uint32_t kLongestWaitMs = 600;  // for one that isn't held up
    constexpr uint32_t kGoneMs = 3000;
    constexpr uint32_t kSilentMs = 150;
    constexpr double kNoJitterMs = 100;
    if (samples_.IsEmpty() || samples_.Newest().queue <= kNoJitterMs) return false;
    const Entry& newest = samples_.Newest();
    const uint32_t silentMs = now - newest.reported;
    return silentMs > kSilentMs && silentMs < kGoneMs &&
           now - newest.sent > answerMs_ + kLongestWaitMs && !DrainsFast();
}

std::optional<uint32_t> tLineMeter::GetFittingRate(uint32_t pausedAt) {
    constexpr uint32_t kDrainMs = 1000, kPauseMs = 2000;
    if (samples_.IsEmpty()) return std::nullopt;
    size_t from = FindHeavyLoss(kHeavyLoss);
    if (from == 0) {
        if (!IsLate()) {
            const uint32_t rate = std::exchange(lineRate_, 0);
            return rate ? std::optional(rate / 100 * kPercent) : std::nullopt;
        }
        from = FindQueue();
        if (from == 0) return std::nullopt;
    }
    const uint32_t rate = GetReceivedRate(from);
    // A pause leaves the line idle, and says nothing of it.
    const bool inPause = samples_.Newest().sent - pausedAt < kPauseMs;
    // Losses make the first figure too uncertain.
    if (lineRate_ == 0 || (GetLostShare(from) > 0 && !inPause)) {
        lineRate_ = rate;
    } else if (!inPause) {
        lineRate_ = std::min(lineRate_, rate);
    }
    const auto queue = static_cast<uint32_t>(samples_.Newest().queue);
    return lineRate_ / 100 * (kPercent - std::min(kPercent, queue * 100 / kDrainMs));
}
