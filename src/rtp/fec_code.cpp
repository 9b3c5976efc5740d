#include "rtp/fec_code.h"

#include <algorithm>
#include <bit>

#include "base/big_endian.h"

namespace {

constexpr uint32_t kInterleaveBit = 1u << 15;

}  // namespace

bool tFecScheme::Build(const tFecScheme& scheme, uint32_t& code, uint32_t index) {
    code = 0;
    if (!scheme.IsOn() || scheme.dataCount > kMaxData || scheme.parityCount > kMaxParity ||
        index >= scheme.parityCount) {
        return false;
    }
    code = ((1u << scheme.dataCount) - 1) | (scheme.interleave ? kInterleaveBit : 0) |
           (scheme.parityCount - 1u) << 16 | index << 19;
    return true;
}

bool tFecScheme::Parse(tFecScheme& scheme, uint32_t code, uint32_t* index) {
    const uint32_t mask = code & (kInterleaveBit - 1);
    const uint32_t parityCount = (code >> 16 & 7) + 1;
    const uint32_t parityIndex = code >> 19 & 7;
    const bool isRunOfOnes = (mask & (mask + 1)) == 0;
    if (mask == 0 || !isRunOfOnes || parityIndex >= parityCount) return false;

    scheme.dataCount = static_cast<uint8_t>(std::bit_width(mask));
    scheme.parityCount = static_cast<uint8_t>(parityCount);
    scheme.interleave = (code & kInterleaveBit) ? 1 : 0;
    if (index) *index = parityIndex;
    return true;
}

void RTP_WriteFecHeader(const RTP_Packet& packet,
                        std::span<uint8_t, RTP_Packet::kFecHeaderSize> wire) {
    uint8_t* const out = wire.data();
    out[0] = static_cast<uint8_t>(0x80 | packet.fecRow0 >> 2);
    out[1] = static_cast<uint8_t>((packet.fecRow1 & 0x80) | (packet.payloadType & 127));
    WriteBig16(out + 2, packet.sequence);
    WriteBig32(out + 4, static_cast<uint32_t>(packet.rtpTimestamp));
    WriteBig32(out + 8, packet.ssrc);
    WriteBig16(out + 12, packet.fecSnBase);
    std::copy_n(packet.fecRowLength.data(), 2, out + 14);
    out[16] = packet.fecRow1 & 0x7F;
    out[17] = static_cast<uint8_t>((packet.fecRow0 & 3) << 6 | (packet.fecCode >> 16 & 0x3F));
    WriteBig16(out + 18, packet.fecCode);
    std::copy_n(packet.fecRowTimestamp.data(), 4, out + 20);
}

void RTP_ReadFecHeader(RTP_Packet& packet,
                       std::span<const uint8_t, RTP_Packet::kFecHeaderSize> wire) {
    const uint8_t* const in = wire.data();
    packet.isFec = 1;
    packet.payloadType = in[1] & 127;
    packet.sequence = ReadBig16(in + 2);
    packet.rtpTimestamp = ReadBig32(in + 4);
    packet.ssrc = ReadBig32(in + 8);
    packet.fecRow0 = static_cast<uint8_t>((in[0] & 0x3F) << 2 | in[17] >> 6);
    packet.fecRow1 = static_cast<uint8_t>((in[1] & 0x80) | (in[16] & 0x7F));
    packet.fecSnBase = ReadBig16(in + 12);
    std::copy_n(in + 14, 2, packet.fecRowLength.data());
    packet.fecCode = uint32_t{in[17] & 0x3Fu} << 16 | ReadBig16(in + 18);
    std::copy_n(in + 20, 4, packet.fecRowTimestamp.data());
}
