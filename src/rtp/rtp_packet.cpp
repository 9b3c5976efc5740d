/*
 * Computes how many bytes a packet takes on the wire and copies one into another record's buffer.
 * Both use one header calculation, so the offsets of the copied parts agree with the size that was
 * checked. The length in a key's packet is rewritten in place.
 */
#include "rtp/rtp_packet.h"

#include <algorithm>
#include <cstring>

#include "base/big_endian.h"

namespace {

// Parity packets have a fixed size, whatever their CSRC and extension fields say. Others with 2
// CSRCs and 5 extension bytes take 12 + 8 + (8 + 4) = 32.
uint32_t HeaderSize(const RTP_Packet& packet) {
    if (packet.isFec) return RTP_Packet::kFecHeaderSize;
    // In 32 bits: an extension of 0xFFFE bytes is longer than its field can say.
    const uint32_t extension = packet.hasExtension ? ((packet.extSize + 3u) & ~3u) + 4 : 0;
    return RTP_Packet::kHeaderSize + 4u * packet.csrcCount + extension;
}

void CopyBytes(uint8_t* destination, const uint8_t* source, size_t size) {
    if (size != 0 && source != nullptr) std::memmove(destination, source, size);
}

}  // namespace

uint32_t RTP_WireSize(const RTP_Packet& packet) {
    return HeaderSize(packet) + packet.payloadSize + packet.paddingSize;
}

bool RTP_CopyPacket(RTP_Packet& destination, const RTP_Packet& source, bool copyUserData) {
    // In 64 bits, so that a huge payloadSize can't wrap round and pass the check below.
    const uint64_t size = uint64_t{HeaderSize(source)} + source.payloadSize + source.paddingSize;
    if (size > destination.packetSize || source.csrcCount > RTP_Packet::kMaxCsrcs) return false;
    if (source.hasExtension && source.extSize > 0xFFFC) return false;
    if (copyUserData && source.userDataSize > destination.userDataSize) return false;

    void* const userData = destination.userData;
    const uint32_t userDataSize = copyUserData ? source.userDataSize : destination.userDataSize;
    uint8_t* const buffer = destination.buffer;
    // Overwrites the destination's own pointers and room, which is why they are saved above.
    destination = source;
    destination.userData = userData;
    destination.userDataSize = userDataSize;
    if (copyUserData && userDataSize != 0) std::memcpy(userData, source.userData, userDataSize);

    destination.buffer = buffer;
    // The wire size replaces the room, so the caller must set the room again before another copy
    // into this record.
    destination.packetSize = static_cast<uint32_t>(size);
    destination.payload = buffer + HeaderSize(source);
    destination.padding = destination.payload + source.payloadSize;
    destination.extension = nullptr;
    if (source.hasExtension && !source.isFec) {
        destination.extension = buffer + RTP_Packet::kHeaderSize + 4 * source.csrcCount + 4;
        const uint32_t rounded = (source.extSize + 3u) & ~3u;
        // The rounding is filled with zeros: 5 bytes become 8, the last three 0.
        std::fill_n(destination.extension, rounded, uint8_t{0});
        CopyBytes(destination.extension, source.extension, source.extSize);
        destination.extSize = static_cast<uint16_t>(rounded);
    }
    CopyBytes(destination.payload, source.payload, source.payloadSize);
    CopyBytes(destination.padding, source.padding, source.paddingSize);
    return true;
}

void RTP_ScaleKeyLength(const RTP_Packet& key, uint32_t to, uint32_t from) {
    if (to == from || from == 0 || key.payloadSize < 4) return;
    uint8_t* const length = key.payload + 2;
    // A length of 160 from 8000 to 48000 becomes 960; 20000 would become 120000 and is held at
    // 65535.
    const uint64_t scaled = uint64_t{ReadBig16(length)} * to / from;
    WriteBig16(length, static_cast<uint32_t>(std::min<uint64_t>(scaled, 0xFFFF)));
}
