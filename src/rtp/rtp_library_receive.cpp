/*
 * Turns the bytes of a received RTP packet into a described packet and decides which peer its SSRC
 * belongs to. RTP_MultiSessionUnpack finds the source first, because the payload map belongs to
 * the peer, and only then lays out, dates and counts the packet. RTP_ResolveSource settles an SSRC
 * in a fixed order: our own, an active link, a recent goodbye, a new binding. It reads
 * channel.now, so the time has to be stored before the call. The counters and activity times left
 * in the link are what the reports are made from. Packets rebuilt from parity enter through
 * RTP_MultiSessionProcessAfterFEC and leave those counters alone.
 */
#include <algorithm>
#include <cstdlib>

#include "rtp/fec_code.h"
#include "rtp/rtp_library_internal.h"

namespace {

constexpr uint32_t kDepartedMs = 1000;
constexpr uint32_t kReportLifeMs = 10000;
constexpr uint32_t kMaxDropout = 3000;
constexpr uint32_t kMaxMisorder = 100;
constexpr uint32_t kNoSequence = 0x10001;  // equal to no sequence number

// The own SSRC comes from outside: another source has it, or our packets come back.
RTP_Error HandleOwnSsrc(RTP_Channel& channel, const RTP_Address& sender) {
    // Only the places already filled are compared, so a default address never matches. The first
    // packet with our SSRC from an address counts as a collision, a later one from there as our
    // own loop. With five places the sixth address overwrites the first, which then counts as new
    // again.
    const size_t known = std::min<size_t>(channel.conflictCount, channel.conflicts.size());
    const auto end = channel.conflicts.begin() + known;
    if (std::find(channel.conflicts.begin(), end, sender) != end) return RTP_Error::OwnLoop;
    channel.conflicts[channel.conflictCount++ % channel.conflicts.size()] = sender;

    const uint32_t oldSsrc = channel.ssrc;
    const auto ssrc = RTP_GenerateSsrc(channel);
    if (!ssrc) return RTP_Error::CantGenerateSsrc;
    // The SSRC changes before RTP_ResolveSource goes on, so the number given up can be bound to
    // the other source within the same call. Counters, clock reference and schedule belonged to
    // the old SSRC and start again; its goodbye waits for the next report.
    channel.ssrc = *ssrc;
    channel.byePending = true;
    channel.byeSsrc = oldSsrc;
    channel.referenceValid = false;
    channel.sentSinceReport = channel.sentInPreviousInterval = channel.sentEver = false;
    channel.packetsSent = channel.octetsSent = 0;
    channel.timing = {};
    if (channel.session->callbacks) {
        channel.session->callbacks->OnSsrcCollision(channel, oldSsrc, *ssrc);
    }
    return RTP_Error::Ok;
}

// RTP and RTCP of one source come from one host: else whoever is first to send the other kind would
// own it.
bool MayComeFrom(const RTP_Link& link, bool isRtp, const RTP_Address& sender) {
    // An address known for this kind of packet decides alone. Until there is one, the host of the
    // other kind does: with RTCP known from host A, the first RTP may come from any port of A, but
    // not from B. With neither known the answer is false, and only a CNAME can still match the
    // link.
    const RTP_LinkAddress& own = isRtp ? link.rtp : link.rtcp;
    const RTP_LinkAddress& other = isRtp ? link.rtcp : link.rtp;
    return own.known ? own.Matches(sender) : other.known && other.address.SameHost(sender);
}

// Routers may give reports, which are few, another port at any time.
void LearnAddress(RTP_Link& link, bool isRtp, const RTP_Address& sender) {
    // A learnt RTP address is fixed, so the same SSRC from another port of that host is afterwards
    // refused as a loop. An address already fixed is never replaced here.
    RTP_LinkAddress& address = isRtp ? link.rtp : link.rtcp;
    if (!address.fixed) address = {sender, true, isRtp};
}

RTP_Error UseKnownLink(RTP_Link& link, RTP_Origin origin, const RTP_Address& sender,
                       std::string_view cname) {
    // A mixer may name whom it likes: that gives it no say over him.
    if (origin == RTP_Origin::Csrc) return RTP_Error::Ok;
    const bool isRtp = origin == RTP_Origin::Rtp;
    // While the link is contributorOnly, its RTP address is the mixer's, as Bind learnt it from
    // the mixer's packet. Reports from that host leave the link a contributor; RTP that carries
    // the SSRC as its own ends that state wherever it comes from.
    const RTP_Address& home = link.rtp.known ? link.rtp.address : link.rtcp.address;
    const bool fromMixer = !isRtp && home.SameHost(sender);
    if (link.contributorOnly && !fromMixer) {
        // It speaks for itself now.
        link.rtp = link.rtcp = {};
        // The mixer's addresses have to be gone by now: its RTP address was learnt as fixed, and
        // LearnAddress would keep it instead of taking the sender's.
        link.contributorOnly = false;
    } else if (!MayComeFrom(link, isRtp, sender)) {
        return RTP_Error::ThirdPartyLoop;
    }
    LearnAddress(link, isRtp, sender);
    if (link.cname.empty()) link.cname = cname;
    return RTP_Error::Ok;
}

// Whether a peer without a source may be this one.
bool IsCandidate(const RTP_Link& link, const RTP_SourceInfo& info) {
    if (link.active) return false;
    return MayComeFrom(link, info.fromRtp, info.address) ||
           (!info.cname.empty() && link.cname == info.cname);
}

// 0 when none or several fit.
uint32_t FindOnlyCandidate(const RTP_Channel& channel, const RTP_SourceInfo& info) {
    uint32_t only = 0;
    for (const auto& [id, link] : channel.links) {
        if (!IsCandidate(link, info)) continue;
        // Two idle peers given with the same host and no fixed port both fit. Guessing between
        // them could bind the wrong one, so the question goes to the callback.
        if (only != 0) return 0;
        only = id;
    }
    return only;
}

uint32_t ChoosePeer(RTP_Channel& channel, const RTP_SourceInfo& info) {
    const RTP_MultiSession& session = *channel.session;
    if (!session.alwaysAsk) {
        if (const uint32_t only = FindOnlyCandidate(channel, info)) return only;
    }
    if (session.callbacks == nullptr) return 0;
    // The handler may add a peer during the call, so the link is looked up only afterwards. Its
    // answer is tested too: a peer that already has a source, or fits neither by address nor by
    // CNAME, counts as none.
    const uint32_t peer = session.callbacks->OnNewSource(channel, info);
    const RTP_Link* const link = RTP_FindLink(channel, peer);
    return link != nullptr && IsCandidate(*link, info) ? peer : 0;
}

void Bind(RTP_Channel& channel, RTP_Link& link, const RTP_SourceInfo& info) {
    // Nothing learnt from an earlier source may survive into the new binding. The SSRC must not be
    // in channel.sources yet, since emplace would leave the existing entry as it is;
    // RTP_ResolveSource has looked there before.
    link.Reset();
    channel.sources.emplace(info.ssrc, &link);  // first: there may be no memory for it
    link.active = true;
    link.ssrc = info.ssrc;
    link.lastActivity = channel.now;
    link.contributorOnly = info.contributor;
    LearnAddress(link, info.fromRtp, info.address);
    if (link.cname.empty()) link.cname = info.cname;
}

uint64_t ExtendTimestamp(RTP_Link& link, uint8_t payloadType, uint32_t timestamp, uint32_t rate,
                         uint32_t now) {
    // Each payload type has its own timeline, because their clock rates may differ.
    const auto line =
        std::ranges::find(link.timelines, payloadType, &RTP_Link::Timeline::payloadType);
    if (line == link.timelines.end()) {
        link.timelines.push_back({payloadType, now, timestamp});
        return timestamp;
    }
    // The signed 32-bit difference makes a wrap look like a small step: after 0xFFFFFF60,
    // timestamp 0 gives +160 and extends to 0x100000000.
    const int64_t step = static_cast<int32_t>(timestamp - static_cast<uint32_t>(line->timestamp));
    const int64_t elapsed = int64_t{now - line->time} * rate / 1000;
    const int64_t limit = 2 * int64_t{rate};
    // A timestamp goes on when it is within two seconds of the last one or of where the elapsed
    // time would put it. At rate 8000 the limit is 16000; after ten seconds of silence a step of
    // 80000 still passes, since elapsed is 80000 as well. Otherwise the timeline starts again at
    // the received value.
    const bool goesOn = std::abs(step) <= limit || std::abs(step - elapsed) <= limit;
    line->timestamp = goesOn ? line->timestamp + static_cast<uint64_t>(step) : timestamp;
    line->time = now;
    return line->timestamp;
}

void RestartSequence(RTP_Link& link, uint16_t sequence) {
    link.baseSequence = link.highestSequence = sequence;
    link.badSequence = kNoSequence;
    link.received = link.cycles = link.expectedBefore = link.receivedBefore = 0;
}

void CountSequence(RTP_Link& link, uint16_t sequence) {
    if (link.restart) RestartSequence(link, sequence);
    // The difference modulo 65536 tells the cases apart. From 65535 to 2 it is 3, a step forward
    // that adds a cycle. From 100 to 98 it is 65534, above 65436: a late packet, which leaves the
    // highest number alone.
    const uint16_t delta = static_cast<uint16_t>(sequence - link.highestSequence);
    if (delta < kMaxDropout) {
        if (sequence < link.highestSequence) link.cycles += 0x10000;
        link.highestSequence = sequence;
    } else if (delta <= 0x10000 - kMaxMisorder) {
        // A big jump is believed only when the following number confirms it: after 100, packet
        // 20000 merely notes 20001, and if 20001 comes next, counting restarts there.
        if (sequence == link.badSequence) {
            RestartSequence(link, sequence);
        } else {
            link.badSequence = (sequence + 1) & 0xFFFF;
        }
    }
    ++link.received;
}

void MeasureJitter(RTP_Link& link, uint32_t timestamp, uint32_t rate, uint32_t now) {
    // Arrival in RTP units minus the timestamp. The unknown offset between the two clocks is in
    // every transit and cancels out in the difference of two.
    const uint32_t transit = static_cast<uint32_t>(uint64_t{now} * rate / 1000) - timestamp;
    const int32_t step = static_cast<int32_t>(transit - link.transit);
    const uint32_t distance =
        step < 0 ? 0u - static_cast<uint32_t>(step) : static_cast<uint32_t>(step);
    // With jitter held times 16, a value of 160 and a distance of 26 give 160 + 26 - 10 = 176, so
    // 10 units become 11. After a restart there is no earlier transit to compare with.
    link.jitter = link.restart ? 0 : link.jitter + distance - ((link.jitter + 8) >> 4);
    link.transit = transit;
}

void SetWallClock(RTP_Link& link, RTP_Packet& packet, const tPayloadMapEntry& entry, uint32_t now) {
    packet.hasWallClock = 0;
    if (link.reportNtp == 0) return;
    // The report is dropped for good, not just passed over: its age would look small again once
    // the millisecond clock has wrapped. MakeBlock then leaves out the last-report fields too.
    if (now - link.reportArrival > kReportLifeMs) {
        link.reportNtp = 0;
        return;
    }
    if (entry.rtpRate == 0 || (entry.flags & tPayloadMapEntry::kNoStatistics)) return;
    const int64_t distance =
        static_cast<int32_t>(static_cast<uint32_t>(packet.rtpTimestamp) - link.reportTimestamp);
    const int64_t rate = entry.rtpRate;
    if (std::abs(distance) >= 10 * rate) return;
    packet.hasWallClock = 1;
    // NTP time has 32 fraction bits: at rate 8000, a packet 4000 units after the report adds 2^31,
    // half a second. The distance is negative for a packet older than the report.
    packet.wallClock = link.reportNtp + static_cast<uint64_t>(distance * (int64_t{1} << 32) / rate);
}

// Finds the parts behind the fixed header. False when they don't fit.
bool LayOut(RTP_Packet& packet) {
    const uint8_t* const wire = packet.buffer;
    uint32_t header = RTP_Packet::kHeaderSize + 4u * (wire[0] & 15);
    packet.csrcCount = wire[0] & 15;
    packet.hasExtension = (wire[0] >> 4) & 1;
    packet.extProfile = packet.extSize = 0;
    packet.extension = nullptr;
    // The last byte says how long the padding is, itself included. Reading it needs a packet that
    // isn't empty, which the length test in RTP_MultiSessionUnpack ensures.
    packet.paddingSize = wire[0] & 0x20 ? wire[packet.packetSize - 1] : 0;
    if (packet.hasExtension) {
        if (header + 4 > packet.packetSize) return false;
        const uint32_t size = 4u * ReadBig16(wire + header + 2);
        // The length counts words of four bytes; 16384 of them would be 65536 bytes, one more than
        // extSize can hold.
        if (size > 0xFFFF) return false;
        packet.extProfile = ReadBig16(wire + header);
        packet.extSize = static_cast<uint16_t>(size);
        packet.extension = packet.buffer + header + 4;
        header += 4 + size;
    }
    // This also covers the CSRC list, which ResolveContributors reads without a test of its own. A
    // packet of 180 bytes with one CSRC and 4 bytes of padding has a header of 16 and a payload of
    // 160.
    if (header + packet.paddingSize > packet.packetSize) return false;
    packet.payload = packet.buffer + header;
    packet.payloadSize = packet.packetSize - header - packet.paddingSize;
    packet.padding = packet.payload + packet.payloadSize;
    return true;
}

// A single packet may name 15 that don't exist.
bool IsNamedAgain(RTP_Channel& channel, uint32_t csrc) {
    if (channel.sources.contains(csrc)) return true;
    const auto place = std::ranges::find(channel.named, csrc);
    if (place != channel.named.end()) {
        *place = 0;
        return true;
    }
    channel.named[channel.nextNamed++ % channel.named.size()] = csrc;
    return false;
}

// The mix is heard also when it names somebody who has just left, or us.
void ResolveContributors(RTP_Channel& channel, RTP_Packet& packet, const RTP_Address& sender) {
    for (size_t i = 0; i < packet.csrcCount; ++i) {
        const uint32_t csrc = ReadBig32(packet.buffer + RTP_Packet::kHeaderSize + 4 * i);
        packet.csrcSources[i] = packet.source;
        // Our own SSRC is passed over here, as RTP_ResolveSource would take it for a collision and
        // change it.
        if (csrc == packet.ssrc || csrc == channel.ssrc || !IsNamedAgain(channel, csrc)) continue;
        RTP_Link* const link = RTP_ResolveSource(channel, csrc, RTP_Origin::Csrc, sender).link;
        if (link == nullptr) continue;
        packet.csrcSources[i] = link->peer->id;
        // Being named in a mix keeps a silent contributor from being aged out.
        link->lastActivity = channel.now;
    }
}

void CountReceived(RTP_Channel& channel, RTP_Link& link, const RTP_Packet& packet,
                   const tPayloadMapEntry& entry, uint32_t now) {
    // AgeSources clears `sending` after a long silence, so a sender that resumes gets fresh
    // statistics instead of a huge loss.
    if (!link.sending) link.sending = link.restart = true;
    RTP_Callbacks* const callbacks = channel.session->callbacks;
    const bool isKey = packet.codecType == CT_DTMF;
    if ((isKey || !(entry.flags & tPayloadMapEntry::kNoStatistics)) &&
        (callbacks == nullptr || callbacks->CountsInStatistics(packet))) {
        CountSequence(link, packet.sequence);
        // Keys are numbered together with the voice, but all packets of one carry the same time.
        if (!isKey) {
            MeasureJitter(link, static_cast<uint32_t>(packet.rtpTimestamp), entry.rtpRate, now);
            // Only a packet with a usable time ends the restart. Until then each key packet sets
            // the sequence base anew, and the first voice packet begins with jitter 0.
            link.restart = false;
        }
    }
    link.receivedSinceReport = true;
    link.lastRtp = link.lastActivity = now;
}

}  // namespace

RTP_Link* RTP_FindLink(RTP_Channel& channel, uint32_t peer) {
    const auto link = channel.links.find(peer);
    return link == channel.links.end() ? nullptr : &link->second;
}

RTP_Link* RTP_FindActiveLink(RTP_Channel& channel, uint32_t ssrc) {
    const auto source = channel.sources.find(ssrc);
    return source == channel.sources.end() ? nullptr : source->second;
}

void RTP_ReleaseSource(RTP_Channel& channel, RTP_Link& link) {
    // An inactive link still holds its old SSRC, which another link may own by now; erasing
    // without this test would cut that one off.
    if (link.active) channel.sources.erase(link.ssrc);
    link.Reset();
}

void RTP_ForgetDeparted(RTP_Channel& channel) {
    std::erase_if(channel.departed,
                  [&](const auto& source) { return channel.now - source.second > kDepartedMs; });
}

RTP_Resolved RTP_ResolveSource(RTP_Channel& channel, uint32_t ssrc, RTP_Origin origin,
                               const RTP_Address& sender, std::string_view cname) {
    if (ssrc == channel.ssrc) {
        const RTP_Error error = HandleOwnSsrc(channel, sender);
        if (error != RTP_Error::Ok) return {nullptr, error};
    }
    if (RTP_Link* const link = RTP_FindActiveLink(channel, ssrc)) {
        const RTP_Error error = UseKnownLink(*link, origin, sender, cname);
        return {error == RTP_Error::Ok ? link : nullptr, error};
    }
    const auto departed = channel.departed.find(ssrc);
    // The age is tested here as well, because old entries stay in the map until RTP_ForgetDeparted
    // runs.
    if (departed != channel.departed.end() && channel.now - departed->second <= kDepartedMs) {
        return {nullptr, RTP_Error::CantDeterminePeer};
    }

    RTP_SourceInfo info;
    info.fromRtp = origin != RTP_Origin::Rtcp;
    info.contributor = origin == RTP_Origin::Csrc;
    info.address = sender;
    info.ssrc = ssrc;
    info.cname = cname;
    const uint32_t peer = ChoosePeer(channel, info);
    RTP_Link* const link = peer ? RTP_FindLink(channel, peer) : nullptr;
    if (link == nullptr) return {nullptr, RTP_Error::CantDeterminePeer};
    Bind(channel, *link, info);
    return {link, RTP_Error::Ok};
}

RTP_Error RTP_MultiSessionUnpack(RTP_Channel& channel, RTP_Packet& packet,
                                 const RTP_Address& sender, uint32_t now) {
    const uint8_t* const wire = packet.buffer;
    if (packet.packetSize < RTP_Packet::kHeaderSize || wire[0] >> 6 != 2) {
        return RTP_Error::InvalidPacket;
    }
    channel.now = now;
    packet.ssrc = ReadBig32(wire + 8);
    const RTP_Resolved source = RTP_ResolveSource(channel, packet.ssrc, RTP_Origin::Rtp, sender);
    if (source.error != RTP_Error::Ok) return source.error;

    RTP_Link& link = *source.link;
    packet.source = link.peer->id;
    packet.payloadType = wire[1] & 127;
    const tPayloadMapEntry& entry = (*link.peer->params.payloadMap)[packet.payloadType];
    if (entry.codecType == CT_NONE || (entry.flags & tPayloadMapEntry::kUnused)) {
        return RTP_Error::UnknownPayloadType;
    }
    packet.codecType = entry.codecType;
    packet.recovered = packet.retransmitted = 0;
    packet.nackTime = 0;
    packet.arrivalTime = now;
    packet.sequence = ReadBig16(wire + 2);
    packet.marker = wire[1] >> 7;

    const bool isFec = entry.flags & tPayloadMapEntry::kParityFec;
    // Parity packets have a header of their own and never go through LayOut.
    if (isFec ? packet.packetSize < RTP_Packet::kFecHeaderSize : !LayOut(packet)) {
        return RTP_Error::InvalidPacket;
    }
    packet.rtpTimestamp =
        ExtendTimestamp(link, packet.payloadType, ReadBig32(wire + 4), entry.rtpRate, now);
    packet.mediaTimestamp = RTP_ScaleTimestamp(packet.rtpTimestamp, entry.mediaRate, entry.rtpRate);
    if (isFec) {
        // The extended timestamp is put back after the header is read, so that this value stands
        // in the packet. Parity packets return before CountReceived: they enter no statistics and
        // don't make the peer a sender.
        const uint64_t timestamp = packet.rtpTimestamp;
        RTP_ReadFecHeader(packet, std::span<const uint8_t, RTP_Packet::kFecHeaderSize>(
                                      wire, RTP_Packet::kFecHeaderSize));
        packet.rtpTimestamp = timestamp;
        packet.payload = packet.buffer + RTP_Packet::kFecHeaderSize;
        packet.payloadSize = packet.packetSize - RTP_Packet::kFecHeaderSize;
        packet.padding = packet.payload + packet.payloadSize;
        packet.hasWallClock = packet.csrcCount = packet.hasExtension = packet.paddingSize = 0;
        return RTP_Error::Ok;
    }
    packet.isFec = 0;
    CountReceived(channel, link, packet, entry, now);
    SetWallClock(link, packet, entry, now);
    ResolveContributors(channel, packet, sender);
    return RTP_Error::Ok;
}

RTP_Error RTP_MultiSessionProcessAfterFEC(RTP_Channel& channel, RTP_Packet& packet, uint32_t now) {
    if (packet.source == 0 || packet.source == channel.id) return RTP_Error::InvalidArgument;
    // The map is indexed with this value, and payload types have 7 bits.
    if (packet.payloadType >= 128) return RTP_Error::UnknownPayloadType;
    channel.now = now;
    RTP_Link* const link = RTP_FindLink(channel, packet.source);
    if (link == nullptr) return RTP_Error::LinkNotFound;
    const tPayloadMapEntry& entry = (*link->peer->params.payloadMap)[packet.payloadType];
    if (entry.codecType == CT_NONE || (entry.flags & tPayloadMapEntry::kUnused)) {
        return RTP_Error::UnknownPayloadType;
    }
    packet.codecType = entry.codecType;
    packet.arrivalTime = now;
    const auto line =
        std::ranges::find(link->timelines, packet.payloadType, &RTP_Link::Timeline::payloadType);
    if (line != link->timelines.end()) {
        // The timeline is read but not moved, as a rebuilt packet is usually older than the newest
        // one. With the line at 0x100000050, timestamp 0xFFFFFFB0 is a step of -160 and stays
        // below the wrap.
        const int32_t step = static_cast<int32_t>(static_cast<uint32_t>(packet.rtpTimestamp) -
                                                  static_cast<uint32_t>(line->timestamp));
        packet.rtpTimestamp = line->timestamp + static_cast<uint64_t>(int64_t{step});
    }
    packet.mediaTimestamp = RTP_ScaleTimestamp(packet.rtpTimestamp, entry.mediaRate, entry.rtpRate);
    SetWallClock(*link, packet, entry, now);
    return RTP_Error::Ok;
}
