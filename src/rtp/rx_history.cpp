/*
 * Keeps a ring of recent arrivals and derives rates, delay spread, clock drift and loss from it. A
 * push stores the packet and then updates the figures, which read the ring from the newest entry
 * back; loss is worked out on request. Byte totals run on, so the bytes between two arrivals are a
 * difference of stored totals, right even across a 32-bit wrap. The spread window covers the
 * newest part of the same ring, its sum and extremes kept up as packets enter and leave.
 */
#include "rtp/rx_history.h"

#include <algorithm>

namespace {

constexpr uint32_t kSecond = 8000;
constexpr uint32_t kRateWindow = 4 * kSecond;
constexpr uint32_t kSpreadWindow = 3 * kSecond;
constexpr uint32_t kMinimumSpan = kSecond / 2;  // before rates and spread are known
constexpr uint32_t kLossMinimumSpan = kSecond;
constexpr int64_t kSmoothScale = 512;

uint32_t PerSecond(uint64_t bytes, uint32_t time) {
    return time ? static_cast<uint32_t>(bytes * kSecond / time) : tRxHistory::kUnknownRate;
}

}  // namespace

void tRxHistory::Push(const RTP_Packet& packet, uint32_t now) {
    // The ring starts uninitialised; count_ keeps reads to entries already written.
    if (!store_) store_ = std::make_unique_for_overwrite<Store>();
    const bool isFec = packet.isFec != 0;
    const auto size = static_cast<uint16_t>(std::min<uint32_t>(packet.payloadSize, 0xFFFF));
    // Uses the spread from before this packet. A smoothed spread of 80 gives 2 * (400 + 3000) =
    // 6800, times 8 = 54400 ticks; an unknown one meets the limit of 160000.
    const uint64_t rateWindow = std::min<uint64_t>(2 * (5ull * SmoothedSpread() + 3000), 20000) * 8;

    // Must come before the slot is overwritten, as the delay to take off the sum is read from it.
    if (inSpreadWindow_ == kCapacity) LeaveSpreadWindow();  // its place is taken
    const auto mediaTime = static_cast<uint32_t>(packet.mediaTimestamp);
    // Has to precede the change of next_, while At(0) is still the previous packet.
    const uint64_t delay = CountOn(mediaTime - now);
    const uint32_t slot = next_ % kCapacity;
    Arrival& arrival = store_->ring[slot];
    arrival = {.time = now,
               .mediaTime = mediaTime,
               .bytesBefore = bytes_,
               .mediaBytesBefore = mediaBytes_,
               .rate = kUnknownRate,
               .delay = delay,
               .sequence = packet.sequence,
               .size = size,
               .isFec = isFec};
    ++next_;
    count_ = std::min(count_ + 1, kCapacity);
    ++packets_;
    bytes_ += size;
    if (!isFec) mediaBytes_ += size;
    newest_[isFec] = packet.sequence;

    EnterSpreadWindow(slot);
    arrival.rate = ReceivedRate(static_cast<uint32_t>(rateWindow));
    UpdateSpread(now);
    UpdateDrift(driftA_, 16);
    UpdateDrift(driftB_, 166);
    UpdateRates(now);
}

// Adds the signed 32-bit step from the previous delay, so that a wrap doesn't show: from
// 0xFFFFFFF0 to 0x10 is a step of 32 and gives 0x100000010.
uint64_t tRxHistory::CountOn(uint32_t delay) const {
    const uint64_t before = count_ ? At(0).delay : 0;
    const auto step = static_cast<int32_t>(delay - static_cast<uint32_t>(before));
    return before + static_cast<uint64_t>(int64_t{step});
}

// A binary search, which needs arrival times that don't decrease from push to push, and a now no
// earlier than the newest.
uint32_t tRxHistory::CountWithin(uint32_t window, uint32_t now) const {
    uint32_t within = 0;
    uint32_t outside = count_;
    while (within < outside) {
        const uint32_t middle = (within + outside) / 2;
        if (now - At(middle).time <= window) {
            within = middle + 1;
        } else {
            outside = middle;
        }
    }
    return within;
}

// Arrivals of 1000 bytes at 0, 4000 and 8000 ticks give 2000 bytes in 8000 ticks, so 2000 a
// second.
uint32_t tRxHistory::ReceivedRate(uint32_t window) const {
    if (At(0).time - Oldest().time < kMinimumSpan) return kUnknownRate;
    // The oldest packet only marks where the time begins.
    const uint32_t packets = std::min(CountWithin(window, At(0).time), count_ - 1);
    return PerSecond(bytes_ - At(packets - 1).bytesBefore, At(0).time - At(packets).time);
}

void tRxHistory::UpdateRates(uint32_t now) {
    if (now - Oldest().time < kMinimumSpan) return;
    const uint32_t packets = std::min(CountWithin(kRateWindow, now), count_ - 1);
    const Arrival& first = At(packets - 1);
    const uint32_t time = now - At(packets).time;
    const uint32_t bytes = bytes_ - first.bytesBefore;
    rates_.media = PerSecond(mediaBytes_ - first.mediaBytesBefore, time);
    rates_.total = PerSecond(bytes, time);
    rates_.overhead = PerSecond(uint64_t{bytes} + packets * kOverhead, time);
}

// Drops from the tail the entries that the new delay equals or outdoes: they leave the window
// sooner, so they can't be its extreme again. After delays 5, 3, 4 lowest holds 3, 4 and highest
// holds 5, 4.
void tRxHistory::EnterSpreadWindow(uint32_t slot) {
    const uint64_t delay = store_->ring[slot].delay;
    ++inSpreadWindow_;
    delaySum_ += delay;
    const auto enter = [&](Extreme& extreme, auto outdoes) {
        while (extreme.first != extreme.end &&
               outdoes(static_cast<int64_t>(
                   delay - store_->ring[extreme.slots[(extreme.end - 1) % kCapacity]].delay))) {
            --extreme.end;
        }
        extreme.slots[extreme.end++ % kCapacity] = static_cast<uint16_t>(slot);
    };
    enter(store_->lowest, [](int64_t above) { return above <= 0; });
    enter(store_->highest, [](int64_t above) { return above >= 0; });
}

void tRxHistory::LeaveSpreadWindow() {
    const uint32_t slot = (next_ - inSpreadWindow_) % kCapacity;
    --inSpreadWindow_;
    delaySum_ -= store_->ring[slot].delay;
    for (Extreme* extreme : {&store_->lowest, &store_->highest}) {
        // The lists are in order of arrival, so the leaving packet is either first or was dropped
        // earlier.
        if (extreme->slots[extreme->first % kCapacity] == slot) ++extreme->first;
    }
}

// The newest packet has age 0, so the loop ends before the window is empty. For delays 0, 0, 24
// the distances from the newest run from 0 to 24 with a mean of 16, so the spread is 16.
void tRxHistory::UpdateSpread(uint32_t now) {
    while (now - At(inSpreadWindow_ - 1).time > kSpreadWindow) LeaveSpreadWindow();
    if (count_ < 2 || now - Oldest().time < kMinimumSpan) return;

    // How far the delays in the window lie from that of the newest packet.
    const uint64_t newest = At(0).delay;
    const auto sum = static_cast<int64_t>(newest * inSpreadWindow_ - delaySum_);
    const int64_t mean = sum / inSpreadWindow_;
    const auto lowest = static_cast<int64_t>(newest - ExtremeDelay(store_->highest));
    const auto highest = static_cast<int64_t>(newest - ExtremeDelay(store_->lowest));
    const int64_t spread = std::max(highest - mean, mean - lowest);
    spread_ = static_cast<uint32_t>(std::min<int64_t>(spread, kUnknownSpread));

    // Scaled so that the divisions below don't lose small steps: a gap of one tick is 512, and 512
    // / 128 still moves the value by 4.
    const int64_t target = kSmoothScale * spread;
    if (!smoothed_) smoothed_ = target;
    for (int step = 0; step < 2; ++step) {
        const int64_t way = target - *smoothed_;
        *smoothed_ += way / (way > 0 ? 128 : 256);
    }
}

uint32_t tRxHistory::SmoothedSpread() const {
    if (!smoothed_) return kUnknownSpread;
    return static_cast<uint32_t>(std::min<int64_t>(*smoothed_ / kSmoothScale, kUnknownSpread));
}

// Compares local with media time since a base packet that many back: 8008 ticks for 8000 of media
// count as 0.001. The result is averaged with the previous drift, at first with 0.
void tRxHistory::UpdateDrift(std::optional<double>& drift, uint32_t packets) {
    if (count_ <= packets) return;
    const Arrival& base = At(packets);
    double sum = 0;
    for (uint32_t i = 0; i < packets - 1; ++i) {
        const auto media = static_cast<int32_t>(At(i).mediaTime - base.mediaTime);
        const auto local = static_cast<int32_t>(At(i).time - base.time);
        if (media != 0) sum += (static_cast<double>(local) - media) / media;
    }
    drift = (drift.value_or(0) + sum / packets) / 2;
}

uint8_t tRxHistory::LossFraction(uint32_t now) const {
    if (count_ < 2 || now - Oldest().time <= kLossMinimumSpan) return 0;
    const uint64_t window = std::min<uint64_t>(8ull * SmoothedSpread() + 8000, 64000);
    const uint32_t packets = CountWithin(static_cast<uint32_t>(window), now);

    // Media and parity packets are numbered separately, so each kind has its own range. From 65534
    // to 5 makes 8 expected; if 6 arrived, the result is 2 * 256 / 8 = 64.
    std::array<uint16_t, 2> earliest = newest_;
    std::array<bool, 2> seen{};
    for (uint32_t i = 0; i < packets; ++i) {
        earliest[At(i).isFec] = At(i).sequence;
        seen[At(i).isFec] = true;
    }
    uint32_t expected = 0;
    for (int kind = 0; kind < 2; ++kind) {
        if (seen[kind]) expected += static_cast<uint16_t>(newest_[kind] - earliest[kind]) + 1u;
    }
    // Also catches an empty window, which would divide by 0. Beyond this at least one packet
    // arrived, so the fraction stays below 256.
    if (expected <= packets) return 0;
    return static_cast<uint8_t>((expected - packets) * 256 / expected);
}
