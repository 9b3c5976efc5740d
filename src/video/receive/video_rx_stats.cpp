/*
 * Keeps running totals, a ring of short time slots from which rates are worked out, and a jitter
 * value. Counting a packet or picture, and asking for rates, first moves the ring on to the given
 * tick. Jitter is apart from the ring: it compares each newer media packet with one remembered
 * arrival, so silence leaves it unchanged.
 */
#include "video/receive/video_rx_stats.h"

#include <cstdlib>

namespace {

constexpr int kWindow = 300;
constexpr int64_t kLongestStepMs = 10000;
constexpr uint32_t kJitterMemoryMs = 1000;

}  // namespace

// The slots in use lie on one grid without gaps, until nothing came for two seconds.
tVideoRxStats::Slot& tVideoRxStats::SlotOf(uint32_t now) {
    for (Slot& slot : slots_) slot.valid &= now - slot.start < slots_.size() * kSlotMs;
    if (!slots_[current_].valid) slots_[current_] = {.start = now, .valid = true};
    // A silent stretch gets empty slots that still count as covered time, so the rates fall: 120
    // ms after a slot's start, two are added.
    while (now - slots_[current_].start >= kSlotMs) {
        const uint32_t start = slots_[current_].start + kSlotMs;
        current_ = (current_ + 1) % slots_.size();
        slots_[current_] = {.start = start, .valid = true};
    }
    return slots_[current_];
}

void tVideoRxStats::CountPacket(uint32_t now, const RTP_Packet& packet) {
    Slot& slot = SlotOf(now);
    ++slot.packets;
    ++totals_.packets;
    slot.bytes += packet.packetSize;
    totals_.bytes += packet.packetSize;
    if (packet.isFec) return;
    slot.payloadBytes += packet.payloadSize;
    totals_.payloadBytes += packet.payloadSize;
    NoteArrival({now, static_cast<uint32_t>(packet.mediaTimestamp), packet.sequence});
}

void tVideoRxStats::CountPicture(uint32_t now, bool key) {
    ++SlotOf(now).pictures;
    ++totals_.pictures;
    totals_.keyPictures += key;
}

void tVideoRxStats::NoteArrival(const Arrival& arrival) {
    if (last_) {
        const int ahead = static_cast<int16_t>(arrival.sequence - last_->sequence);
        // Late and repeated packets don't move the reference back. A larger jump becomes the new
        // reference, but gives no sample.
        if (ahead <= 0 && ahead >= -kWindow) return;
        const int64_t elapsed = static_cast<int32_t>(arrival.tick - last_->tick);
        const int64_t media = static_cast<int32_t>(arrival.timestamp - last_->timestamp);
        const bool comparable = std::abs(ahead) <= kWindow && std::abs(elapsed) <= kLongestStepMs &&
                                std::abs(media) <= kLongestStepMs * 90;
        // In 90 kHz units: 30 ms apart on arrival but 1800 in timestamps gives |2700 - 1800| =
        // 900, or 10 ms.
        if (comparable && (elapsed != 0 || media != 0))
            SampleJitter(arrival.tick, static_cast<uint32_t>(std::abs(elapsed * 90 - media)));
    }
    last_ = arrival;
}

void tVideoRxStats::SampleJitter(uint32_t now, uint32_t sample) {
    if (sample >= jitter_) {
        jitter_ = sample;
        jitterAt_ = now;
    } else if (now - jitterAt_ >= kJitterMemoryMs) {
        // A peak not reached again for a second gives way by steps: 1800 with a recent peak of 600
        // becomes 1200.
        jitter_ = (recentPeak_ + jitter_) / 2;
        jitterAt_ = recentPeakAt_;
        recentPeak_ = sample;
        recentPeakAt_ = now;
    } else if (sample > recentPeak_) {
        recentPeak_ = sample;
        recentPeakAt_ = now;
    }
}

tVideoRates tVideoRxStats::GetRates(uint32_t now) {
    // Leaves at least the current slot valid, so `covered` can't be 0 in the divisions below.
    SlotOf(now);
    uint64_t covered = 0, packets = 0, bytes = 0, payloadBytes = 0, pictures = 0;
    for (const Slot& slot : slots_) {
        if (!slot.valid) continue;
        covered += kSlotMs;
        packets += slot.packets;
        bytes += slot.bytes;
        payloadBytes += slot.payloadBytes;
        pictures += slot.pictures;
    }
    return {.payloadBytes = static_cast<uint32_t>(payloadBytes * 1000 / covered),
            .bytes = static_cast<uint32_t>(bytes * 1000 / covered),
            .milliPictures = static_cast<uint32_t>(pictures * 1'000'000 / covered),
            .milliPackets = static_cast<uint32_t>(packets * 1'000'000 / covered)};
}
