/*
 * Keeps packets sorted by wrapping sequence number in a circular array that is allocated by the
 * first push and enlarged when its slots run out. A push searches from the newest end, so a packet
 * that arrives nearly in order moves few others; packets leave at the oldest end.
 */
#include "rtp/packet_ring.h"

#include <algorithm>
#include <utility>

namespace {

// Positive when `a` comes after `b`; the numbers wrap.
int Distance(const RTP_Packet* a, const RTP_Packet* b) {
    // The cast to 16 signed bits carries the order across the wrap: 2 against 65535 gives 3, so 2
    // is the later one.
    return static_cast<int16_t>(a->sequence - b->sequence);
}

}  // namespace

tRingQueue::tRingQueue(uint32_t capacity) : capacity_(capacity) {}

void tRingQueue::Grow() {
    constexpr uint32_t kFirst = 16;
    const uint32_t size = Size();
    // One slot more than the packets to hold, as a ring with all slots taken would look empty: the
    // first call makes 17, or capacity_ + 1 if that is less.
    const uint32_t slots = std::min(std::max(2 * size, kFirst), capacity_) + 1;
    auto ring = std::make_unique<tPooledPacket[]>(slots);
    for (uint32_t i = 0; i < size; ++i) ring[i] = std::move(ring_[Wrap(head_ + i)]);
    ring_ = std::move(ring);
    slots_ = slots;
    head_ = 0;
    tail_ = size;
}

bool tRingQueue::PushSorted(tPooledPacket&& packet) {
    if (IsFull()) return false;
    uint32_t place = Size();
    for (; place > 0; --place) {
        const int distance = Distance(packet.get(), (*this)[place - 1]);
        if (distance == 0) return false;
        if (distance > 0) break;
    }
    if (Next(tail_) == head_) Grow();
    // From the newest end back, so that no packet is overwritten before it has moved.
    for (uint32_t i = Size(); i > place; --i)
        ring_[Wrap(head_ + i)] = std::move(ring_[Wrap(head_ + i - 1)]);
    ring_[Wrap(head_ + place)] = std::move(packet);
    tail_ = Next(tail_);
    return true;
}

bool tRingQueue::PushOverwrite(tPooledPacket&& packet) {
    if (IsFull()) Pop();
    return PushSorted(std::move(packet));
}

tPooledPacket tRingQueue::Pop() {
    if (IsEmpty()) return nullptr;
    tPooledPacket packet = std::move(ring_[head_]);
    head_ = Next(head_);
    return packet;
}

void tRingQueue::Clear() {
    while (!IsEmpty()) Pop();
}

RTP_Packet* tRingQueue::LastInSequence() const {
    if (IsEmpty()) return nullptr;
    uint32_t last = 0;
    while (last + 1 < Size() && Distance((*this)[last + 1], (*this)[last]) == 1) ++last;
    return (*this)[last];
}
