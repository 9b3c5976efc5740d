#include "ars/line_meter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr uint32_t kSpanMs = 600;
constexpr uint32_t kPercent = 85;  // of what came through

}  // namespace

// A queue changes little of what is usual; but the way itself may have become longer.
void tLineMeter::Usual::Follow(double now, uint32_t elapsed) {
    constexpr double kStepMs = 80;
    constexpr double kShorterMs = 3000, kSameMs = 10'000, kLongerMs = 160'000;
    const bool queue = now >= time + GetLimit();
    const double followMs = queue ? kLongerMs : now < time - kStepMs ? kShorterMs : kSameMs;
    spread +=
        (std::abs(now - time) - spread) * std::min(elapsed / (queue ? kLongerMs : kSameMs), 1.0);
    time += (now - time) * std::min(elapsed / followMs, 1.0);
}

// What is more than this waits only on a line that is too full: the rest is jitter.
uint32_t tLineMeter::Usual::GetLimit() const {
    constexpr double kLowestMs = 40, kHighestMs = 130;
    return static_cast<uint32_t>(std::clamp(4 * spread, kLowestMs, kHighestMs));
}

uint32_t tLineMeter::Usual::GetQueue(double now) const {
    constexpr double kLongestQueueMs = 60'000;
    return static_cast<uint32_t>(std::clamp(now - time, 0.0, kLongestQueueMs));
}

void tLineMeter::OnPacketReceived(uint32_t arrival, uint32_t timestamp) {
    constexpr double kLongestStepMs = 5000;
    const double media = static_cast<int32_t>(timestamp - lastTimestamp_) / 90.0;
    // The rest of a picture had to wait for its beginning.
    if (received_ && media <= 0 && media > -kLongestStepMs) return;
    const auto elapsed = static_cast<int32_t>(arrival - lastArrival_);
    lastArrival_ = arrival;
    lastTimestamp_ = timestamp;
    if (!std::exchange(received_, true) || std::abs(elapsed - media) > kLongestStepMs) {
        return_ = usualReturn_.time = 0;  // a new stream
        return;
    }
    return_ += elapsed - media;
    usualReturn_.Follow(return_, static_cast<uint32_t>(std::max(elapsed, 0)));
}

uint32_t tLineMeter::GetReturnQueue(uint32_t now) const {
    constexpr uint32_t kSilentMs = 2000;  // then he has gone, or sends no pictures
    return now - lastArrival_ < kSilentMs ? usualReturn_.GetQueue(return_) : 0;
}

void tLineMeter::Push(Sample sample) {
    const uint32_t queued = GetReturnQueue(sample.reported);
    sample.arrival -= queued;
    sample.roundTrip -= std::min(queued, sample.roundTrip);
    if (samples_.IsEmpty()) {
        trip_.time = sample.roundTrip;
    } else {
        const Sample& last = samples_.Newest();
        const auto sent = static_cast<int32_t>(sample.sentBytes - last.sentBytes);
        if (sent == 0) return;
        trip_.Follow(sample.roundTrip, sample.reported - last.reported);
        // The receiver began anew, or tells tales.
        if (sent < 0 || static_cast<int32_t>(sample.arrival - last.arrival) < 0 ||
            sample.lost < last.lost) {
            samples_.Clear();
        }
    }
    samples_.Push(sample);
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

// A line with a short queue may be full from the first packet on: then only losses tell. So many
// aren't chance, and in an outage no reports would come between them.
size_t tLineMeter::FindHeavyLoss() const {
    constexpr uint32_t kLongestGapMs = 300;
    constexpr double kHeavyLoss = 0.25;
    size_t from = 0;
    while (from + 1 < samples_.Size() && GetSpan(from) < kSpanMs) {
        if (samples_[from].arrival - samples_[from + 1].arrival > kLongestGapMs) return 0;
        ++from;
    }
    return GetSpan(from) >= kSpanMs && GetLostShare(from) > kHeavyLoss ? from : 0;
}

size_t tLineMeter::FindQueue() const {
    constexpr uint32_t kShortestSpanMs = 50;  // one late packet may be jitter
    size_t from = 0;
    while (from + 1 < samples_.Size() && GetSpan(from) < kSpanMs &&
           trip_.GetQueue(samples_[from + 1].roundTrip) >= trip_.GetLimit()) {
        ++from;
    }
    return GetSpan(from) >= kShortestSpanMs ? from : 0;
}

std::optional<uint32_t> tLineMeter::GetFittingRate() {
    constexpr uint32_t kDrainMs = 1000;
    if (samples_.IsEmpty()) return std::nullopt;
    const uint32_t queue = trip_.GetQueue(samples_.Newest().roundTrip);
    size_t from = FindHeavyLoss();
    if (from == 0) {
        if (queue < trip_.GetLimit()) {
            const uint32_t rate = std::exchange(lineRate_, 0);
            return rate ? std::optional(rate / 100 * kPercent) : std::nullopt;
        }
        from = FindQueue();
        if (from == 0) return std::nullopt;
    }
    const uint32_t rate = GetReceivedRate(from);
    // At first we crowd others out, while it drains they us: our share lies between. Losses make
    // the first figure too uncertain.
    const bool first = lineRate_ == 0 || GetLostShare(from) > 0;
    highestRate_ = first ? rate : std::max(highestRate_, rate);
    lineRate_ = (highestRate_ + rate) / 2;
    return lineRate_ / 100 * (kPercent - std::min(kPercent, queue * 100 / kDrainMs));
}

bool tLineMeter::IsBlind(uint32_t now, size_t reports) const {
    constexpr uint32_t kLongestWaitMs = 500;  // for one that isn't held up
    constexpr uint32_t kReturnQueueMs = 100;
    return samples_.Size() >= reports && now - samples_[reports - 1].reported > kLongestWaitMs &&
           GetReturnQueue(now) > kReturnQueueMs;
}
