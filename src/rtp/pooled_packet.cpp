/*
 * Copies a packet into one pool block, the record first and its bytes behind it, so that both live
 * and end together.
 */
#include "rtp/pooled_packet.h"

#include <new>

tPooledPacket CopyToPool(tiAllocator& pool, const RTP_Packet& packet) {
    // Rounded up to 16 bytes: 100 become 112.
    const size_t room = (size_t{RTP_WireSize(packet)} + 15) & ~size_t{15};
    const size_t size = sizeof(RTP_Packet) + room;
    if (size > pool.GetBlockSize()) return nullptr;
    void* const block = pool.Alloc(size);
    if (!block) return nullptr;

    tPooledPacket copy(new (block) RTP_Packet);
    copy->buffer = static_cast<uint8_t*>(block) + sizeof(RTP_Packet);
    copy->packetSize = uint32_t(room);
    return RTP_CopyPacket(*copy, packet, false) ? std::move(copy) : nullptr;
}
