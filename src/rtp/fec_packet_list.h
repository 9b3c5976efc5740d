#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rtp/rtp_packet.h"

// Copies of packets in one fixed buffer, first in, first out. Not locked.
class tFecPacketList {
public:
    explicit tFecPacketList(size_t capacity);

    // Room that one packet takes.
    static size_t EntrySize(uint32_t wireSize);

    // The copy, or null when there is no room for it.
    RTP_Packet* Add(const RTP_Packet& packet);
    RTP_Packet* First() const;  // null when empty
    void RemoveFirst();
    void Clear();
    uint32_t Count() const { return count_; }

private:
    struct Entry;
    std::byte* FindRoom(size_t size) const;

    const size_t capacity_;
    std::unique_ptr<std::byte[]> buffer_;
    Entry* head_ = nullptr;
    Entry* tail_ = nullptr;
    uint32_t count_ = 0;
};
