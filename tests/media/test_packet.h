/*
 * Builds a packet for tests from a few header fields and a payload, which is cut to what fits
 * behind the header.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "rtp/rtp_packet.h"

// A received packet that owns its bytes.
struct tTestPacket : RTP_Packet {
    tTestPacket(uint32_t from, uint32_t type, uint16_t number, uint32_t time,
                std::span<const uint8_t> content) {
        source = from;
        codecType = type;
        sequence = number;
        mediaTimestamp = rtpTimestamp = time;
        payloadType = 96;
        buffer = bytes.data();
        payload = buffer + kHeaderSize;
        payloadSize = uint32_t(std::min(content.size(), bytes.size() - kHeaderSize));
        packetSize = kHeaderSize + payloadSize;
        std::copy_n(content.begin(), payloadSize, payload);
    }
    // buffer and payload point into this object's own bytes; a copy would keep pointing into the
    // original.
    tTestPacket(const tTestPacket&) = delete;

    std::array<uint8_t, 2048> bytes;
};
