#include "rtp/rtp_library.h"

#include <algorithm>
#include <random>

#include "base/ids.h"
#include "rtp/fec_code.h"
#include "rtp/rtp_library_internal.h"

namespace {

constexpr size_t kMaxText = 255;
constexpr uint32_t kMaxSsrcTries = 1000;

bool IsMapUsable(const tPayloadMap* map) {
    if (map == nullptr) return false;
    bool used = false;
    for (const tPayloadMapEntry& entry : *map) {
        if (entry.flags & tPayloadMapEntry::kUnused) continue;
        if (entry.rtpRate == 0 || entry.mediaRate == 0) return false;
        used = true;
    }
    return used;
}

bool AreParamsValid(const RTP_ChannelParams& params) {
    if ((params.flags & RTP_ChannelParams::kPayloadMap) && !IsMapUsable(params.payloadMap))
        return false;
    for (size_t i = 0; i < RTP_ChannelParams::kPrivPrefix; ++i) {
        if ((params.flags & (RTP_ChannelParams::kCname << i)) &&
            params.texts[i].size() > kMaxText) {
            return false;
        }
    }
    const size_t priv = params.texts[RTP_ChannelParams::kPrivPrefix].size() +
                        params.texts[RTP_ChannelParams::kPrivValue].size();
    return !(params.flags & RTP_ChannelParams::kPriv) || priv + 1 <= kMaxText;
}

bool IsLeftOut(std::span<const uint32_t> leaveOut, uint32_t id) {
    return std::ranges::find(leaveOut, id) != leaveOut.end();
}

void AddLink(RTP_Channel& channel, const RTP_Peer& peer) {
    channel.links.try_emplace(peer.id, peer);
}

std::optional<uint8_t> FindCached(RTP_PayloadCache& cache, const tPayloadMap& map,
                                  uint32_t codecType) {
    for (size_t i = 0; i < cache.types.size(); ++i) {
        const uint8_t type = cache.types[i];
        if (type >= map.size()) break;
        if (map[type].codecType != codecType) continue;
        if (i != 0) std::swap(cache.types[i], cache.types[i - 1]);
        return type;
    }
    return {};
}

std::optional<uint8_t> FindPayloadType(RTP_PayloadCache& cache, const tPayloadMap& map,
                                       uint32_t codecType) {
    if (codecType == CT_NONE) return {};
    std::optional<uint8_t> type = FindCached(cache, map, codecType);
    if (!type) {
        const auto entry = std::ranges::find(map, codecType, &tPayloadMapEntry::codecType);
        if (entry == map.end()) return {};
        type = static_cast<uint8_t>(entry - map.begin());
        auto place = std::ranges::find_if(cache.types, [&](uint8_t t) { return t >= map.size(); });
        if (place == cache.types.end()) --place;
        *place = *type;
    }
    if (map[*type].flags & tPayloadMapEntry::kUnused) return {};
    return type;
}

// What packing and preparing for protection have in common. `link`: null for the channel's own.
RTP_Error StampPacket(RTP_Channel& channel, RTP_Link* link, RTP_Packet& packet) {
    const tPayloadMap& map = *channel.params.payloadMap;
    const auto type = FindPayloadType(link ? link->cache : channel.cache, map, packet.codecType);
    if (!type) return RTP_Error::UnknownPayloadHandler;
    packet.payloadType = *type;
    packet.ssrc = link ? link->ssrc : channel.ssrc;
    packet.rtpTimestamp =
        RTP_ScaleTimestamp(packet.mediaTimestamp, map[*type].rtpRate, map[*type].mediaRate);
    return RTP_Error::Ok;
}

void WriteHeader(const RTP_Packet& packet, std::span<const uint32_t> csrcs) {
    uint8_t* const wire = packet.buffer;
    wire[0] = static_cast<uint8_t>(0x80 | (packet.paddingSize ? 0x20 : 0) |
                                   (packet.hasExtension ? 0x10 : 0) | csrcs.size());
    wire[1] = static_cast<uint8_t>((packet.marker ? 0x80 : 0) | packet.payloadType);
    WriteBig16(wire + 2, packet.sequence);
    WriteBig32(wire + 4, static_cast<uint32_t>(packet.rtpTimestamp));
    WriteBig32(wire + 8, packet.ssrc);
    uint8_t* next = wire + RTP_Packet::kHeaderSize;
    for (uint32_t csrc : csrcs) {
        WriteBig32(next, csrc);
        next += 4;
    }
    if (packet.hasExtension) {
        WriteBig16(next, packet.extProfile);
        WriteBig16(next + 2, packet.extSize / 4u);
    }
}

void CountSent(RTP_Channel& channel, const RTP_Packet& packet, uint32_t now) {
    channel.sentSinceReport = true;
    channel.sentEver = true;
    ++channel.packetsSent;
    channel.octetsSent += packet.payloadSize;
    if (packet.hasWallClock) {
        channel.referenceValid = true;
        channel.referenceTime = now;
        channel.referenceTimestamp = static_cast<uint32_t>(packet.rtpTimestamp);
        channel.referenceNtp = packet.wallClock;
    }
}

}  // namespace

const char* RTP_GetErrorText(uint32_t error) {
    static constexpr const char* kTexts[] = {
        "OK",
        "Invalid Argument",
        "Memory Allocation Failed",
        "Need Cleanup",
        "Invalid Peer Specified",
        "Invalid Channel Specified",
        "Not Implemented Yet",
        "Unknown Payload Handler",
        "Unknown CSRC Item",
        "Link Not Found",
        "Cant Determine Peer",
        "Bad Config",
        "Unknown Payload Type",
        "Can't Generate SSRC",
        "SSRC Already Exists",
        "Invalid Packet",
        "Too Few Peer Identification Info",
        "Third Party Traffic Looped",
        "Own Traffic Looped",
        "Own Traffic Address Conflict",
        "Some Pockets Still Allocated",
        "Pool Is Full",
        "Wrong Packet Address",
        "Parsed Data Buffer Is Too Small",
        "More Packets Are Outstanding",
        "Not Aligned To 32bit Boundary",
        "Packet Is Too Large",
        "Ext Is Not Aligned To 32bit Boundary",
        "Peer Cant Become Conributor",
    };
    return error < std::size(kTexts) ? kTexts[error] : "";
}

RTP_Link::RTP_Link(const RTP_Peer& owner) : peer(&owner) {
    const RTP_PeerParams& params = owner.params;
    if (params.flags & RTP_PeerParams::kRtpAddress) {
        rtp = {params.rtpAddress, true, (params.flags & RTP_PeerParams::kRtpFixed) != 0};
    }
    if (params.flags & RTP_PeerParams::kRtcpAddress) {
        rtcp = {params.rtcpAddress, true, (params.flags & RTP_PeerParams::kRtcpFixed) != 0};
    }
    if (params.flags & RTP_PeerParams::kCname) cname = params.cname;
}

void RTP_Link::Reset() {
    const uint32_t oldSsrc = ssrc;
    *this = RTP_Link(*peer);
    ssrc = oldSsrc;
}

uint32_t RTP_Channel::Senders() const {
    const auto sending =
        std::ranges::count_if(sources, [](const auto& source) { return source.second->sending; });
    return static_cast<uint32_t>(sending) + (sentEver ? 1 : 0);
}

uint64_t RTP_ScaleTimestamp(uint64_t value, uint32_t to, uint32_t from) {
    if (to == from || from == 0) return value;
    // Signed: a late packet may lie before the first, whose count began near 0.
    return static_cast<uint64_t>(static_cast<int64_t>(value * to) / int64_t{from});
}

std::optional<uint32_t> RTP_GenerateSsrc(RTP_Channel& channel) {
    std::random_device random;
    for (uint32_t i = 0; i < kMaxSsrcTries; ++i) {
        const uint32_t candidate = random();
        if (candidate != 0 && candidate != channel.ssrc && !channel.sources.contains(candidate)) {
            return candidate;
        }
    }
    return {};
}

std::unique_ptr<RTP_MultiSession> RTP_MultiSessionCreate(RTP_Callbacks* callbacks, bool alwaysAsk) {
    auto session = std::make_unique<RTP_MultiSession>();
    session->callbacks = callbacks;
    session->alwaysAsk = alwaysAsk;
    session->random.seed(std::random_device{}());
    return session;
}

RTP_Error RTP_MultiSessionDelete(std::unique_ptr<RTP_MultiSession>& session) {
    if (!session) return RTP_Error::InvalidArgument;
    if (!session->channels.empty() || !session->peers.empty()) return RTP_Error::NeedCleanup;
    session.reset();
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionAddChannel(RTP_MultiSession& session, const RTP_ChannelParams& params,
                                     uint32_t now, RTP_Channel*& out,
                                     std::span<const uint32_t> leaveOut) {
    out = nullptr;
    if (!(params.flags & RTP_ChannelParams::kPayloadMap)) return RTP_Error::TooFewPeerInfo;
    if (!AreParamsValid(params)) return RTP_Error::InvalidArgument;

    auto channel = std::make_unique<RTP_Channel>();
    channel->session = &session;
    channel->id = NextSourceId();
    channel->params = params;
    channel->now = now;
    if (params.flags & RTP_ChannelParams::kSsrc) {
        channel->ssrc = params.ssrc;
    } else {
        const auto ssrc = RTP_GenerateSsrc(*channel);
        if (!ssrc) return RTP_Error::CantGenerateSsrc;
        channel->ssrc = *ssrc;
    }
    for (const auto& [id, peer] : session.peers) {
        if (!IsLeftOut(leaveOut, id)) AddLink(*channel, *peer);
    }
    out = channel.get();
    session.channels.emplace(channel->id, std::move(channel));
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionDeleteChannel(RTP_Channel* channel) {
    if (channel == nullptr) return RTP_Error::InvalidArgument;
    channel->session->channels.erase(channel->id);
    return RTP_Error::Ok;
}

RTP_ChannelParams RTP_MultiSessionGetChannelParams(const RTP_Channel& channel) {
    RTP_ChannelParams params = channel.params;
    params.ssrc = channel.ssrc;
    return params;
}

RTP_Error RTP_MultiSessionSetChannelParams(RTP_Channel& channel, const RTP_ChannelParams& params) {
    if (!AreParamsValid(params)) return RTP_Error::InvalidArgument;
    if (params.flags & RTP_ChannelParams::kPayloadMap) {
        channel.params.payloadMap = params.payloadMap;
        channel.cache = {};
        for (auto& [id, link] : channel.links) link.cache = {};
    }
    if (params.flags & RTP_ChannelParams::kSsrc) {
        if (channel.sources.contains(params.ssrc)) return RTP_Error::SsrcExists;
        channel.params.ssrc = channel.ssrc = params.ssrc;
    }
    // PRIV alone comes and goes.
    for (size_t i = 0; i < RTP_ChannelParams::kPrivPrefix; ++i) {
        const uint32_t flag = RTP_ChannelParams::kCname << i;
        if (!(params.flags & flag)) continue;
        channel.params.texts[i] = params.texts[i];
        channel.params.flags |= flag;
    }
    if (params.flags & RTP_ChannelParams::kPriv) {
        bool given = false;
        for (size_t i : {RTP_ChannelParams::kPrivPrefix, RTP_ChannelParams::kPrivValue}) {
            channel.params.texts[i] = params.texts[i];
            given |= !params.texts[i].empty();
        }
        channel.params.flags &= ~RTP_ChannelParams::kPriv;
        if (given) channel.params.flags |= RTP_ChannelParams::kPriv;
    }
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionAddPeer(RTP_MultiSession& session, const RTP_PeerParams& params,
                                  uint32_t& outId, std::span<const uint32_t> leaveOut) {
    constexpr uint32_t kAnyIdentity = 0x3F;
    outId = 0;
    if (!(params.flags & kAnyIdentity)) return RTP_Error::TooFewPeerInfo;
    if (!IsMapUsable(params.payloadMap)) return RTP_Error::InvalidArgument;

    outId = NextSourceId();
    // The links point to it.
    const RTP_Peer& peer =
        *session.peers.emplace(outId, std::make_unique<RTP_Peer>(RTP_Peer{outId, params}))
             .first->second;
    for (auto& [id, channel] : session.channels) {
        if (!IsLeftOut(leaveOut, id)) AddLink(*channel, peer);
    }
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionDeletePeer(RTP_MultiSession& session, uint32_t peer) {
    for (auto& [id, channel] : session.channels) {
        if (RTP_Link* const link = RTP_FindLink(*channel, peer)) {
            RTP_ReleaseSource(*channel, *link);
            channel->links.erase(peer);
        }
    }
    return session.peers.erase(peer) != 0 ? RTP_Error::Ok : RTP_Error::InvalidArgument;
}

void RTP_MultiSessionMovePeer(RTP_Channel& channel, uint32_t peer, const RTP_Address& rtp,
                              const RTP_Address& rtcp) {
    RTP_Link* const link = RTP_FindLink(channel, peer);
    if (link == nullptr) return;
    link->rtp = {rtp, true, true};
    link->rtcp = {rtcp, true, false};
    // A link that falls silent begins again with these.
    RTP_PeerParams& params = channel.session->peers.at(peer)->params;
    params.flags |= RTP_PeerParams::kRtpAddress | RTP_PeerParams::kRtcpAddress;
    params.rtpAddress = rtp;
    params.rtcpAddress = rtcp;
}

RTP_Error RTP_MultiSessionPack(RTP_Channel& channel, RTP_Packet& packet, uint32_t now) {
    if (packet.source == 0) return RTP_Error::InvalidArgument;
    channel.now = now;
    RTP_Link* link = nullptr;
    if (packet.source != channel.id) {
        link = RTP_FindLink(channel, packet.source);
        if (link == nullptr) return RTP_Error::InvalidArgument;
    }
    const RTP_Error stamped = StampPacket(channel, link, packet);
    if (stamped != RTP_Error::Ok) return stamped;

    packet.packetSize = RTP_WireSize(packet);
    if (packet.isFec) {
        RTP_WriteFecHeader(packet, std::span<uint8_t, RTP_Packet::kFecHeaderSize>(
                                       packet.buffer, RTP_Packet::kFecHeaderSize));
        return RTP_Error::Ok;
    }

    if (packet.csrcCount > RTP_Packet::kMaxCsrcs) return RTP_Error::InvalidArgument;
    std::array<uint32_t, RTP_Packet::kMaxCsrcs> csrcs;
    for (size_t i = 0; i < packet.csrcCount; ++i) {
        const uint32_t source = packet.csrcSources[i];
        const RTP_Link* const contributor = RTP_FindLink(channel, source);
        if (link == nullptr && source == channel.id) {
            csrcs[i] = channel.ssrc;
        } else if (contributor != nullptr && contributor->active) {
            csrcs[i] = contributor->ssrc;
        } else {
            return RTP_Error::InvalidPeer;
        }
    }
    if (packet.hasExtension && packet.extSize % 4 != 0) return RTP_Error::ExtensionNotAligned;

    WriteHeader(packet, std::span(csrcs).first(packet.csrcCount));
    if (packet.paddingSize != 0) packet.buffer[packet.packetSize - 1] = packet.paddingSize;
    if (link == nullptr) CountSent(channel, packet, now);
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionPrepareBeforeFEC(RTP_Channel& channel, RTP_Packet& packet, uint32_t now) {
    if (packet.payloadType >= 128) return RTP_Error::UnknownPayloadType;
    channel.now = now;
    RTP_Link* link = nullptr;
    if (packet.source != 0 && packet.source != channel.id) {
        link = RTP_FindLink(channel, packet.source);
        if (link == nullptr) return RTP_Error::LinkNotFound;
    }
    return StampPacket(channel, link, packet);
}
