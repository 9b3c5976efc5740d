#pragma once

#include <cstdint>
#include <memory>

#include "rtp/pooled_packet.h"

// A ring of packets in the order of their sequence numbers, which wrap. Not locked.
class tRingQueue {
public:
    explicit tRingQueue(uint32_t capacity);

    // False when the ring is full or holds a packet of that number; the caller keeps it then.
    bool PushSorted(tPooledPacket&& packet);
    // The same, but a full ring drops its oldest packet first.
    bool PushOverwrite(tPooledPacket&& packet);

    tPooledPacket Pop();  // the oldest; null when empty
    void Clear();

    // The end of the run without gaps that starts at the oldest. Null when empty.
    RTP_Packet* LastInSequence() const;

    uint32_t Size() const { return tail_ >= head_ ? tail_ - head_ : tail_ + slots_ - head_; }
    bool IsEmpty() const { return head_ == tail_; }
    bool IsFull() const { return Size() == capacity_; }

    // From the oldest, 0, to Size() - 1.
    RTP_Packet* operator[](uint32_t index) const { return ring_[Wrap(head_ + index)].get(); }
    RTP_Packet* Front() const { return IsEmpty() ? nullptr : (*this)[0]; }
    RTP_Packet* Back() const { return IsEmpty() ? nullptr : (*this)[Size() - 1]; }

private:
    uint32_t Wrap(uint32_t slot) const { return slot < slots_ ? slot : slot - slots_; }
    uint32_t Next(uint32_t slot) const { return Wrap(slot + 1); }

    void Grow();

    const uint32_t capacity_;
    // It grows with what it has to hold: of a thousand strangers each has a ring.
    std::unique_ptr<tPooledPacket[]> ring_;
    uint32_t slots_ = 1;  // one stays free, to tell full from empty
    uint32_t head_ = 0;
    uint32_t tail_ = 0;
};
