#pragma once

#include <cstdint>

// Records that the client exchanges with a session. The public header has them under its own names
// with the same layout.

// An application's own RTP packet.
struct tAppRtpPacket {
    uint8_t marker;
    uint8_t payloadType;
    uint16_t sequence;
    uint32_t timestamp;
    uint32_t length;
    const void* payload;
};
static_assert(sizeof(tAppRtpPacket) == 24);

// An application's own RTCP packet.
struct tAppRtcpPacket {
    uint8_t subtype;
    char name[4];
    uint32_t length;
    const void* data;
};
static_assert(sizeof(tAppRtcpPacket) == 24);

using tAppRtpCallback = void (*)(void* context, uint32_t channel, uint32_t peer,
                                 const tAppRtpPacket* packet);
using tAppRtcpCallback = void (*)(void* context, uint32_t channel, uint32_t peer,
                                  const tAppRtcpPacket* packet);

struct tPayloadTypeItem {
    uint32_t codecType;
    uint8_t payloadType;  // 128 and above: take the codec out of the map
    uint32_t clockRate;   // 0: the codec's own
};
static_assert(sizeof(tPayloadTypeItem) == 12);

// Who a participant, or this end, says it is.
struct tSdesInfo {
    enum Mask : uint32_t {
        kSsrc = 0x1,
        kMixer = 0x4,
        kCname = 0x10,  // and the next texts in the next bits
        kPriv = 0x800,
        kAddress = 0x1000,
        kPort = 0x2000,
    };
    static constexpr uint32_t kTexts = 9;

    uint32_t mask;  // asked for, or valid
    uint32_t address;
    uint16_t port;
    uint32_t ssrc;
    uint32_t unused;
    uint32_t mixer;
    // CNAME, NAME, EMAIL, PHONE, LOC, TOOL, NOTE, PRIV prefix, PRIV value
    char texts[kTexts][255];
};
static_assert(sizeof(tSdesInfo) == 2320);

// When a peer becomes worth a notification; 0xFFFFFFFF is never.
struct tPeerAlarmThresholds {
    static constexpr uint32_t kOff = 0xFFFFFFFF;
    uint32_t silenceMs = kOff;
    uint32_t lossPerMille = kOff;
    uint32_t fourthValue = kOff;
};

// What one end last told about the other's stream.
struct tReceptionReport {
    uint32_t age;  // ms since it was sent or received; 0: never
    uint32_t fractionLost;
    int32_t lost;
    uint32_t highestSequence;
    uint32_t jitter;
    uint32_t lastReport;
    uint32_t sinceLastReport;
    uint32_t roundTrip;  // in 1/65536 s
};

struct tSenderReport {
    uint32_t age;
    uint32_t ntpSeconds;
    uint32_t ntpFraction;
    uint32_t rtpTimestamp;
    uint32_t packetCount;
    uint32_t octetCount;
};
static_assert(sizeof(tReceptionReport) == 32 && sizeof(tSenderReport) == 24);
