#pragma once

#include <cstdint>
#include <span>

#include "rtp/rtp_packet.h"

// How packets are protected: groups of 1 to 15 packets get 1 to 8 parity packets each. A count of 0
// means no protection.
struct tFecScheme {
    static constexpr uint32_t kMaxData = 15;
    static constexpr uint32_t kMaxParity = 8;

    uint8_t dataCount = 0;
    uint8_t parityCount = 0;
    uint8_t interleave = 0;  // parity packets leave between the next group's packets

    bool operator==(const tFecScheme&) const = default;
    bool IsOn() const { return dataCount != 0 && parityCount != 0; }

    // The code word of parity packet `index`, as it travels: bits 0-14 one per protected packet,
    // 15 interleaving, 16-18 parity packets - 1, 19-21 the index. False, and code 0, for an
    // impossible scheme.
    static bool Build(const tFecScheme& scheme, uint32_t& code, uint32_t index);

    // False, with nothing written, for a code word that Build doesn't make. `index` may be null.
    static bool Parse(tFecScheme& scheme, uint32_t code, uint32_t* index);

    // How many sequence numbers go by until all of a group's packets have arrived.
    uint32_t GetSpan() const { return dataCount + (interleave ? parityCount : 0u); }
};

// The 24 header bytes of a parity packet. The first bytes of the parity row travel in them, also in
// the places that other RTP packets use for padding, extension and CSRC count.
// Writing takes payload type, sequence, rtpTimestamp, ssrc and the fec fields of the record.
void RTP_WriteFecHeader(const RTP_Packet& packet,
                        std::span<uint8_t, RTP_Packet::kFecHeaderSize> wire);

// Fills the same fields, and isFec. The payload's place and size are the caller's to set.
void RTP_ReadFecHeader(RTP_Packet& packet,
                       std::span<const uint8_t, RTP_Packet::kFecHeaderSize> wire);
