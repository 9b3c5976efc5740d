#include "ars/line_meter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr double kQueueMs = 80;  // more than this waits only on a line that is too full
constexpr uint32_t kSpanMs = 600;
constexpr uint32_t kPercent = 85;

// A queue changes little of what is usual; but the way itself may have become longer.
void Follow(double& usual, double now, double steps) {
    usual += (now - usual) / (now < usual + kQueueMs ? steps : 16 * steps);
}

}  // namespace

void tLineMeter::OnPacketReceived(uint32_t arrival, uint32_t timestamp) {
    constexpr double kLongestStepMs = 5000;
    const double step =
        static_cast<int32_t>(arrival - std::exchange(lastArrival_, arrival)) -
        static_cast<int32_t>(timestamp - std::exchange(lastTimestamp_, timestamp)) / 90.0;
    if (!std::exchange(received_, true) || std::abs(step) > kLongestStepMs) {
        return_ = usualReturn_ = 0;  // a new stream
        return;
    }
    return_ += step;
    Follow(usualReturn_, return_, 512);
}

void tLineMeter::Push(Sample sample) {
    constexpr double kLongestQueueMs = 60'000;
    const auto queued =
        static_cast<uint32_t>(std::clamp(return_ - usualReturn_, 0.0, kLongestQueueMs));
    sample.roundTrip -= std::min(queued, sample.roundTrip);
    if (!samples_.IsEmpty()) {
        const Sample& last = samples_.Newest();
        const auto sent = static_cast<int32_t>(sample.sentBytes - last.sentBytes);
        if (sent == 0) return;
        // The receiver began anew, or tells tales.
        if (sent < 0 || static_cast<int32_t>(sample.arrival - last.arrival) < 0 ||
            sample.lost < last.lost) {
            samples_.Clear();
        }
    }
    samples_.Push(sample);
    if (usualTrip_ == 0) usualTrip_ = sample.roundTrip;
    Follow(usualTrip_, sample.roundTrip, 32);
}

std::optional<uint32_t> tLineMeter::GetFittingRate() const {
    if (samples_.IsEmpty()) return std::nullopt;
    const Sample& newest = samples_.Newest();
    const auto span = [&](size_t age) { return newest.arrival - samples_[age].arrival; };
    size_t from = 0;
    for (; from < samples_.Size() && span(from) < kSpanMs; ++from) {
        // One late packet may have been sent again, or jitter.
        if (samples_[from].roundTrip < usualTrip_ + kQueueMs) return std::nullopt;
    }
    if (from == samples_.Size()) return std::nullopt;

    const Sample& oldest = samples_[from];
    const uint32_t packets = static_cast<uint16_t>(newest.sequence - oldest.sequence);
    if (packets == 0) return std::nullopt;
    const uint32_t lost = std::min<uint32_t>(newest.lost - oldest.lost, packets);
    const uint64_t bytes = uint64_t{newest.sentBytes - oldest.sentBytes} * (packets - lost);
    return static_cast<uint32_t>(bytes * 80 * kPercent / packets / span(from));
}
