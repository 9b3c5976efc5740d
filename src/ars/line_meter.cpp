#include "ars/line_meter.h"

#include <algorithm>

namespace {

constexpr float kQueueMs = 80;  // more than this waits only on a line that is too full
constexpr uint32_t kSpanMs = 600;
constexpr uint32_t kPercent = 85;

}  // namespace

void tLineMeter::Push(const Sample& sample) {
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
    const auto trip = static_cast<float>(sample.roundTrip);
    if (usualTrip_ == 0) usualTrip_ = trip;
    // The way itself may have become longer.
    usualTrip_ += (trip - usualTrip_) / (trip < usualTrip_ + kQueueMs ? 32 : 512);
}

std::optional<uint32_t> tLineMeter::GetFittingRate() const {
    if (samples_.IsEmpty()) return std::nullopt;
    const Sample& newest = samples_.Newest();
    const auto span = [&](size_t age) { return newest.arrival - samples_[age].arrival; };
    size_t from = 0;
    for (; from < samples_.Size() && span(from) < kSpanMs; ++from) {
        // One late packet may have been sent again, or jitter.
        if (static_cast<float>(samples_[from].roundTrip) < usualTrip_ + kQueueMs)
            return std::nullopt;
    }
    if (from == samples_.Size()) return std::nullopt;

    const Sample& oldest = samples_[from];
    const uint32_t packets = static_cast<uint16_t>(newest.sequence - oldest.sequence);
    if (packets == 0) return std::nullopt;
    const uint32_t lost = std::min<uint32_t>(newest.lost - oldest.lost, packets);
    const uint64_t bytes = uint64_t{newest.sentBytes - oldest.sentBytes} * (packets - lost);
    return static_cast<uint32_t>(bytes * 80 * kPercent / packets / span(from));
}
