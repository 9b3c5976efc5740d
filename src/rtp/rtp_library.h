#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "base/codec_types.h"
#include "rtp/rtcp_packet.h"
#include "rtp/rtp_address.h"
#include "rtp/rtp_packet.h"

// The RTP and RTCP bookkeeping: local channels, remote peers, and for each pair a link with what
// the channel knows of the peer. It has no lock, no thread and no clock: the caller serialises all
// calls on one multi-session and says what time it is (ms, wrapping).

enum class RTP_Error : uint32_t {
    Ok = 0,
    InvalidArgument = 1,
    NeedCleanup = 3,
    InvalidPeer = 4,
    UnknownPayloadHandler = 7,  // to send a codec type that no payload type carries
    LinkNotFound = 9,
    CantDeterminePeer = 10,
    UnknownPayloadType = 12,  // received
    CantGenerateSsrc = 13,
    SsrcExists = 14,
    InvalidPacket = 15,
    TooFewPeerInfo = 16,
    ThirdPartyLoop = 17,  // a known SSRC from another address
    OwnLoop = 18,
    NoRoom = 23,
    MorePackets = 24,
    NotAligned = 25,
    ExtensionNotAligned = 27,
};
const char* RTP_GetErrorText(uint32_t error);  // "" for an unknown one

struct RTP_ChannelParams {
    enum Flags : uint32_t {
        kPayloadMap = 0x1,
        kSsrc = 0x2,
        kCname = 0x10,  // the next texts have the next bits
        kPriv = 0x800,
    };
    static constexpr size_t kTexts = 9;
    static constexpr size_t kPrivPrefix = 7;
    static constexpr size_t kPrivValue = 8;

    uint32_t flags = 0;  // what is given
    uint32_t ssrc = 0;
    const tPayloadMap* payloadMap = nullptr;  // stays the caller's
    std::array<std::string, kTexts> texts;    // CNAME to NOTE, PRIV prefix and value
};

struct RTP_PeerParams {
    enum Flags : uint32_t {
        kRtpAddress = 0x1,
        kRtpFixed = 0x2,  // the port counts too
        kRtcpAddress = 0x4,
        kRtcpFixed = 0x8,
        kCname = 0x10,
        kOther = 0x20,
    };

    uint32_t flags = 0;
    RTP_Address rtpAddress;
    RTP_Address rtcpAddress;
    const tPayloadMap* payloadMap = nullptr;  // stays the caller's
    std::string cname;
};

struct RTP_SourceInfo {
    bool fromRtp = false;
    bool contributor = false;  // found in a packet's list of contributing sources
    RTP_Address address;
    uint32_t ssrc = 0;
    std::string_view cname;
};

struct RTP_MultiSession;
struct RTP_Channel;

// Called from inside calls on the session.
class RTP_Callbacks {
public:
    virtual ~RTP_Callbacks() = default;
    // The peer that the source is to be bound to; the handler may add it. 0: none.
    virtual uint32_t OnNewSource(RTP_Channel& channel, const RTP_SourceInfo& source) = 0;
    virtual void OnSsrcCollision(RTP_Channel& channel, uint32_t oldSsrc, uint32_t newSsrc) = 0;
    // Whether a received packet takes part in the sequence and jitter statistics.
    virtual bool CountsInStatistics(const RTP_Packet& packet) = 0;
};

// The most recently used payload types of a sender.
struct RTP_PayloadCache {
    static constexpr uint8_t kEmpty = 0xFF;
    std::array<uint8_t, 4> types{kEmpty, kEmpty, kEmpty, kEmpty};
};

struct RTP_Peer {
    uint32_t id = 0;
    RTP_PeerParams params;
};

// An address that a link has learnt or was given. Fixed: the port counts too.
struct RTP_LinkAddress {
    RTP_Address address;
    bool known = false;
    bool fixed = false;

    bool Matches(const RTP_Address& other) const {
        return known && (fixed ? address == other : address.SameHost(other));
    }
};

struct RTP_Link {
    explicit RTP_Link(const RTP_Peer& owner);
    void Reset();  // back to what the peer's parameters say, without a source

    struct Timeline {
        uint8_t payloadType;
        uint32_t time;
        uint64_t timestamp;  // extended to 64 bits
    };

    const RTP_Peer* peer;
    uint32_t ssrc = 0;  // kept while inactive
    bool active = false;
    bool sending = false;
    bool restart = true;           // statistics begin anew with the next packet
    bool contributorOnly = false;  // heard only through a mixer, whose addresses these are
    RTP_LinkAddress rtp;
    RTP_LinkAddress rtcp;
    std::string cname;
    RTP_PayloadCache cache;
    std::vector<Timeline> timelines;

    // The peer's last sender report; no NTP time: none.
    uint32_t reportArrival = 0;
    uint32_t reportTimestamp = 0;
    uint64_t reportNtp = 0;

    uint32_t cycles = 0;
    uint32_t baseSequence = 0;
    uint32_t badSequence = 0;
    uint32_t received = 0;
    uint32_t expectedBefore = 0;  // at the last report
    uint32_t receivedBefore = 0;
    uint32_t transit = 0;
    uint32_t jitter = 0;  // times 16
    uint32_t lastActivity = 0;
    uint32_t lastRtp = 0;
    uint16_t highestSequence = 0;
    bool receivedSinceReport = false;
};

// When reports are due. Bandwidth and sizes with 10 fraction bits.
struct RTP_ReportTiming {
    uint32_t last = 0;
    uint32_t next = 0;
    bool started = false;  // `last` and `next` count
    uint32_t members = 1;  // reckoned with in `next`
    bool initial = true;
    uint64_t bandwidth = 1000 << 10;  // bytes/s
    uint64_t averageSize = 100 << 10;

    void AddSize(uint32_t bytes) {
        averageSize = averageSize * 15 / 16 + (uint64_t{bytes} << 10) / 16;
    }
};

struct RTP_Channel {
    RTP_MultiSession* session = nullptr;
    uint32_t id = 0;
    RTP_ChannelParams params;
    uint32_t ssrc = 0;
    uint32_t now = 0;

    std::map<uint32_t, RTP_Link> links;     // by peer id: in the order made
    std::map<uint32_t, RTP_Link*> sources;  // the active links by SSRC
    RTP_PayloadCache cache;

    std::array<RTP_Address, 5> conflicts;
    uint32_t conflictCount = 0;  // ever; the places are used in turn

    // Contributing sources that a packet has named once: a second one makes them known. The places
    // are used in turn.
    std::array<uint32_t, 1024> named{};
    uint32_t nextNamed = 0;

    std::map<uint32_t, uint32_t> departed;  // sources that said goodbye, and when

    bool byePending = false;
    uint32_t byeSsrc = 0;

    // Ties a media timestamp to the wall clock, for sender reports.
    bool referenceValid = false;
    uint32_t referenceTime = 0;
    uint32_t referenceTimestamp = 0;
    uint64_t referenceNtp = 0;

    bool sentSinceReport = false;
    bool sentInPreviousInterval = false;
    bool sentEver = false;
    uint32_t packetsSent = 0;
    uint32_t octetsSent = 0;
    uint32_t nextReported = 0;  // the peer with which the next report's blocks begin
    RTP_ReportTiming timing;

    // Itself included.
    uint32_t Members() const { return 1 + static_cast<uint32_t>(sources.size()); }
    uint32_t Senders() const;
};

struct RTP_MultiSession {
    RTP_Callbacks* callbacks = nullptr;
    bool alwaysAsk = false;
    std::map<uint32_t, std::unique_ptr<RTP_Channel>> channels;
    std::map<uint32_t, std::unique_ptr<RTP_Peer>> peers;
    std::minstd_rand random;  // spreads the reports
};

// Without `alwaysAsk` a new source that fits exactly one known peer is bound to it at once.
std::unique_ptr<RTP_MultiSession> RTP_MultiSessionCreate(RTP_Callbacks* callbacks, bool alwaysAsk);
RTP_Error RTP_MultiSessionDelete(std::unique_ptr<RTP_MultiSession>& session);

// A new channel is linked with all peers and a new peer with all channels, but for those left out.
RTP_Error RTP_MultiSessionAddChannel(RTP_MultiSession& session, const RTP_ChannelParams& params,
                                     uint32_t now, RTP_Channel*& out,
                                     std::span<const uint32_t> leaveOut = {});
RTP_Error RTP_MultiSessionDeleteChannel(RTP_Channel* channel);
RTP_ChannelParams RTP_MultiSessionGetChannelParams(const RTP_Channel& channel);
RTP_Error RTP_MultiSessionSetChannelParams(RTP_Channel& channel, const RTP_ChannelParams& params);
RTP_Error RTP_MultiSessionAddPeer(RTP_MultiSession& session, const RTP_PeerParams& params,
                                  uint32_t& outId, std::span<const uint32_t> leaveOut = {});
RTP_Error RTP_MultiSessionDeletePeer(RTP_MultiSession& session, uint32_t peer);
// Its packets come from another address from now on.
void RTP_MultiSessionMovePeer(RTP_Channel& channel, uint32_t peer, const RTP_Address& rtp,
                              const RTP_Address& rtcp);

// Writes the header of an outgoing packet that is laid out in its buffer.
RTP_Error RTP_MultiSessionPack(RTP_Channel& channel, RTP_Packet& packet, uint32_t now);
// Fills SSRC, payload type and RTP timestamp of a packet that is about to be protected.
RTP_Error RTP_MultiSessionPrepareBeforeFEC(RTP_Channel& channel, RTP_Packet& packet, uint32_t now);

// Parses packet.buffer, packet.packetSize bytes, and finds or makes its source.
RTP_Error RTP_MultiSessionUnpack(RTP_Channel& channel, RTP_Packet& packet,
                                 const RTP_Address& sender, uint32_t now);
// Completes a packet that was rebuilt from parity packets.
RTP_Error RTP_MultiSessionProcessAfterFEC(RTP_Channel& channel, RTP_Packet& packet, uint32_t now);

constexpr uint32_t kMaxRtcpSize = 1472;

RTP_Error RTCP_MultiSessionCalcPacketsInBuffer(std::span<const uint8_t> bytes, uint32_t& count);
// `records` has as many elements as were counted; they point into `bytes`.
RTP_Error RTCP_MultiSessionUnpack(RTP_Channel& channel, std::span<const uint8_t> bytes,
                                  std::span<RTCP_Packet> records, const RTP_Address& sender,
                                  uint32_t now);
// `size` gets the bytes written.
RTP_Error RTCP_MultiSessionPack(RTP_Channel& channel, std::span<const RTCP_Packet> records,
                                std::span<uint8_t> out, uint32_t& size, uint32_t now);

bool RTCP_MultiSessionIsReportDue(RTP_Channel& channel, uint32_t now);
uint32_t RTCP_MultiSessionGetReadyPacketsCount(const RTP_Channel& channel);
// A report, a BYE for an SSRC given up, and the SDES items. They point into the channel's texts.
RTP_Error RTCP_MultiSessionGetReadyPackets(RTP_Channel& channel, std::span<RTCP_Packet> records,
                                           uint32_t& count, uint32_t now);
