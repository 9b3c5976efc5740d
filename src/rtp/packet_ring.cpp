#include "rtp/packet_ring.h"

namespace {

// Positive when `a` comes after `b`; the numbers wrap.
int Distance(const RTP_Packet* a, const RTP_Packet* b) {
    return static_cast<int16_t>(a->sequence - b->sequence);
}

}  // namespace

tRingQueue::tRingQueue(uint32_t capacity)
    : slots_(capacity + 1), ring_(std::make_unique<RTP_Packet*[]>(slots_)) {}

bool tRingQueue::PushSorted(RTP_Packet* packet) {
    if (IsFull()) return false;
    uint32_t place = Size();
    for (; place > 0; --place) {
        const int distance = Distance(packet, (*this)[place - 1]);
        if (distance == 0) return false;
        if (distance > 0) break;
    }
    for (uint32_t i = Size(); i > place; --i) ring_[Wrap(head_ + i)] = (*this)[i - 1];
    ring_[Wrap(head_ + place)] = packet;
    tail_ = Next(tail_);
    return true;
}

RTP_Packet* tRingQueue::PushOverwrite(RTP_Packet* packet) {
    RTP_Packet* const dropped = IsFull() ? Pop() : nullptr;
    ring_[tail_] = packet;
    tail_ = Next(tail_);
    return dropped;
}

RTP_Packet* tRingQueue::Pop() {
    if (IsEmpty()) return nullptr;
    RTP_Packet* const packet = ring_[head_];
    head_ = Next(head_);
    return packet;
}

RTP_Packet* tRingQueue::LastInSequence() const {
    if (IsEmpty()) return nullptr;
    uint32_t last = 0;
    while (last + 1 < Size() && Distance((*this)[last + 1], (*this)[last]) == 1) ++last;
    return (*this)[last];
}
