#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// One RTP packet: its decoded fields, and where its parts lie in `buffer`, which holds it as it
// goes on the wire. The record owns nothing. Sources are named by ids (base/ids.h), never by
// pointers, so that a queued packet may outlive its source.
struct RTP_Packet {
    static constexpr size_t kMaxCsrcs = 15;
    static constexpr uint32_t kHeaderSize = 12;
    static constexpr uint32_t kFecHeaderSize = 24;  // the fixed header and the FEC header behind it

    void* userData = nullptr;
    uint32_t userDataSize = 0;  // in a copy's destination: the room there
    uint32_t codecType = 0;
    uint32_t source = 0;  // 0: the session's own
    std::array<uint32_t, kMaxCsrcs> csrcSources{};

    uint8_t* buffer = nullptr;
    uint8_t* extension = nullptr;
    uint8_t* payload = nullptr;
    uint8_t* padding = nullptr;
    uint32_t payloadSize = 0;
    // Wire size; before unpacking the received length, before a copy the room.
    uint32_t packetSize = 0;

    uint64_t mediaTimestamp = 0;  // in the codec's own clock
    uint64_t rtpTimestamp = 0;
    uint32_t ssrc = 0;
    uint8_t payloadType = 0;
    uint16_t sequence = 0;
    uint16_t extProfile = 0;
    uint16_t extSize = 0;  // bytes, a multiple of 4
    uint8_t marker = 0;
    uint8_t hasExtension = 0;
    uint8_t csrcCount = 0;
    uint8_t paddingSize = 0;  // its last byte, which holds it, included

    uint32_t recovered = 0;  // 1: rebuilt from parity packets
    uint8_t hasWallClock = 0;
    uint64_t wallClock = 0;    // NTP time of the timestamp
    uint32_t arrivalTime = 0;  // ms; of own speech: when it was recorded
    uint32_t participantKey = 0;
    uint32_t streamKey = 0;
    uint8_t isFromElsewhere = 0;  // not from the host to which this end sends

    // Parity packets only; the row bytes stay in wire order.
    uint8_t isFec = 0;
    uint8_t fecRow0 = 0;
    uint8_t fecRow1 = 0;
    std::array<uint8_t, 2> fecRowLength{};
    uint16_t fecSnBase = 0;
    uint32_t fecCode = 0;
    std::array<uint8_t, 4> fecRowTimestamp{};

    uint8_t retransmitted = 0;
    uint32_t nackTime = 0;
};

// The wire size by the record's fields, whatever packetSize says.
uint32_t RTP_WireSize(const RTP_Packet& packet);

// Copies fields and parts into destination.buffer, which has room for destination.packetSize bytes.
// False, with nothing changed, when it doesn't fit. The fixed header is written at packing.
bool RTP_CopyPacket(RTP_Packet& destination, const RTP_Packet& source, bool copyUserData);

// A key's packet says how long the key lasts, in the clock of its timestamp. From one to another:
void RTP_ScaleKeyLength(const RTP_Packet& key, uint32_t to, uint32_t from);
