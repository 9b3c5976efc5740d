#include "rtp/fec_packet_list.h"

#include <new>

// The packet's bytes stand behind it.
struct tFecPacketList::Entry {
    Entry* next = nullptr;
    size_t size = 0;
    RTP_Packet packet;

    std::byte* Begin() { return reinterpret_cast<std::byte*>(this); }
    std::byte* End() { return Begin() + size; }
};

tFecPacketList::tFecPacketList(size_t capacity)
    : capacity_(capacity), buffer_(std::make_unique_for_overwrite<std::byte[]>(capacity)) {}

size_t tFecPacketList::EntrySize(uint32_t wireSize) {
    return (sizeof(Entry) + wireSize + 15) & ~size_t{15};
}

std::byte* tFecPacketList::FindRoom(size_t size) const {
    std::byte* const begin = buffer_.get();
    std::byte* const end = begin + capacity_;
    const auto fits = [size](std::byte* from, std::byte* to) {
        return size <= static_cast<size_t>(to - from);
    };
    if (!head_) return fits(begin, end) ? begin : nullptr;
    if (tail_->End() <= head_->Begin()) {  // the newest stand before the oldest
        return fits(tail_->End(), head_->Begin()) ? tail_->End() : nullptr;
    }
    if (fits(tail_->End(), end)) return tail_->End();
    return fits(begin, head_->Begin()) ? begin : nullptr;
}

RTP_Packet* tFecPacketList::Add(const RTP_Packet& packet) {
    const uint32_t wireSize = RTP_WireSize(packet);
    const size_t size = EntrySize(wireSize);
    std::byte* const place = FindRoom(size);
    if (!place) return nullptr;

    auto* const entry = new (place) Entry;
    entry->size = size;
    entry->packet.buffer = reinterpret_cast<uint8_t*>(place + sizeof(Entry));
    entry->packet.packetSize = wireSize;
    if (!RTP_CopyPacket(entry->packet, packet, false)) return nullptr;
    (head_ ? tail_->next : head_) = entry;
    tail_ = entry;
    ++count_;
    return &entry->packet;
}

RTP_Packet* tFecPacketList::First() const {
    return head_ ? &head_->packet : nullptr;
}

void tFecPacketList::RemoveFirst() {
    if (!head_) return;
    head_ = head_->next;
    --count_;
}

void tFecPacketList::Clear() {
    head_ = nullptr;
    count_ = 0;
}
