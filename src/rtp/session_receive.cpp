/*
 * Takes datagrams from the network to the media listener or the client's callbacks. ReceiveRtp
 * drops what is left of the last call, handles repeats, deciphers, sorts out RTCP that came to the
 * same port, lets the library unpack the rest and passes it to Dispatch. ReceiveRtcp splits a
 * compound into records and handles them one by one. Both hold the session's lock, and both keep
 * the peers' activity and the destination up to date, on which timeouts and the address to send to
 * depend.
 */
#include <algorithm>

#include "base/big_endian.h"
#include "base/owed_calls.h"
#include "rtp/app_check_code.h"
#include "rtp/session.h"
#include "rtp/transport.h"

bool tSession::ReceiveRtp(const RTP_Address& sender, std::span<uint8_t> data, uint32_t waitedMs) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return false;
    const uint32_t now = clock_.TickMs();
    const bool isFormer = IsFormerPartner(sender, false);
    // The former partner's address is let through once the present destination has fallen silent,
    // since the partner may have gone back there. His SSRC is checked below, when the packet is
    // deciphered.
    if (isFormer && !destination_.HasFallenSilent(now)) return false;
    MakeRoom(now);
    if (destination_.OnDatagram(sender, now)) Redirect();
    // The mark is of the enciphered bytes, so it must be taken before data is replaced by the
    // deciphered packet.
    const tSessionCipher::Mark mark = cipher_.MarkOf(data);
    // A packet seen before stops here and never reaches the cipher again. Without a cipher the
    // source is 0, so repeats go on to the library.
    if (const uint32_t source = cipher_.FindSeen(mark)) return HandleRepeated(source, mark, now);
    // Some ends send both kinds to one port. A cipher may cover the byte that tells them apart.
    const std::span<uint8_t> datagram = data;
    const bool looksLikeRtcp = LooksLikeRtcp(data);
    if (!looksLikeRtcp || cipher_.Get()) data = cipher_.DecryptRtp(data);
    // With a cipher, deciphering as RTP is a trial. If it is refused, or leaves the second byte as
    // it was, the datagram is taken for RTCP; if the byte changes, it was RTP that happened to
    // look so. ReceiveRtcp gets the untouched datagram because it deciphers for itself.
    if (looksLikeRtcp && (data.size() < 2 || data[1] == datagram[1])) {
        return ReceiveRtcp(sender, datagram);
    }
    if (data.empty()) return false;
    if (isFormer) {  // or this call's partner, who has gone back there
        const auto number = ReadNumber(data);
        if (!number || !destination_.IsPartner(number->ssrc)) return false;
    }

    RTP_Packet packet;
    packet.buffer = data.data();
    packet.packetSize = static_cast<uint32_t>(data.size());
    tSessionPeer* const peer = Unpack(packet, sender, mark, now);
    // Comes before the test for null: a keep-alive yields no peer to play, but may still show
    // where the partner is now.
    FollowPartner(data, sender, now);
    if (peer == nullptr) return false;
    destination_.OnSource(peer->ssrc, sender);
    peers_.OnHeard(*peer, now);
    peer->OnPacket(sender, now);
    if (IsMedia(packet.codecType)) {
        peer->present = true;
        // The number is noted first, so that IsNewest compares with a track that knows it. A late
        // packet then leaves newest alone, and HandleRepeated goes on accepting the right one.
        peer->track.OnNumber(packet.sequence, now);
        if (peer->track.IsNewest(packet.sequence)) peer->newest = mark;
    }
    peers_.NoteMixing(*peer, packet, now);
    dump_.Received(data, packet.codecType, now);
    if (packet.codecType == CT_DTMF) {
        const tPayloadMapEntry& clock = library_.PeerMap()[packet.payloadType];
        // The key length is brought from one clock rate of the map entry to the other before
        // anybody gets the packet.
        RTP_ScaleKeyLength(packet, clock.mediaRate, clock.rtpRate);
    }

    // The time the datagram waited before this call is taken off, so that it isn't mistaken for
    // delay on the way: at tick 5000 after a wait of 20 ms it arrived at 4980.
    packet.arrivalTime = now - waitedMs;
    packet.participantKey = peer->ssrc;
    packet.streamKey = channelId_;
    packet.isFromElsewhere = video_ && destination_.IsOtherHost(sender);
    Dispatch(packet);
    return true;
}

// Nothing that the last partner still sends is for this call, or for its cipher.
bool tSession::IsFormerPartner(RTP_Address sender, bool rtcp) const {
    if (rtcp && sender == destination_.Rtcp()) return false;  // whatever port it was
    // sender is a copy, so its port can be lowered to the RTP port for the comparison: RTCP from
    // port 5005 matches a former partner at 5004.
    if (rtcp && sender != former_) --sender.port;  // some ends send both kinds from one port
    return former_.kind != RTP_Address::kClient && sender == former_ &&
           destination_.Rtp() != former_;
}

bool tSession::LooksLikeRtcp(std::span<const uint8_t> packet) const {
    constexpr uint8_t kFirst = 200, kLast = 207;
    if (packet.size() < 2 || packet[1] < kFirst || packet[1] > kLast) return false;
    // As the second byte of RTP, 200 to 207 would be the marker with payload types 72 to 79. Only
    // if the map leaves all eight of them unused can the byte be read as a type of RTCP; one that
    // is in use makes such packets RTP.
    const auto types = std::span(library_.PeerMap()).subspan(kFirst & 127, kLast - kFirst + 1);
    return std::ranges::all_of(types, [](const auto& type) { return type.codecType == CT_NONE; });
}

tSessionPeer* tSession::Unpack(RTP_Packet& packet, const RTP_Address& sender,
                               tSessionCipher::Mark mark, uint32_t now) {
    const auto unpack = [&] { return library_.Run(RTP_MultiSessionUnpack, packet, sender, now); };
    RTP_Error error = unpack();
    // A refusal may just mean that the source has moved. FollowSource then tells the library the
    // new address, and the same packet is tried once more.
    if (error != RTP_Error::Ok && FollowSource(packet, sender, now)) error = unpack();
    DeliverSourceEvents();
    const bool unpacked = library_.Check("RTP_MultiSessionUnpack", error);
    // Looked up after the source events are delivered, so that no pointer is held across them.
    tSessionPeer* const peer = peers_.Find(packet.source);
    if (peer) cipher_.NoteSeen(mark, peer->id);
    // The library refuses a bare header, yet it proves that the peer is there. So its mark,
    // activity, address and number are noted, and null still keeps it from being played.
    if (!unpacked) {
        // A keep-alive has a payload type that nobody plays.
        if (peer && packet.packetSize == RTP_Packet::kHeaderSize) {
            peer->newest = mark;
            peers_.OnHeard(*peer, now);
            peer->track.OnPacket(sender, now);
            peer->track.OnNumber(ReadBig16(packet.buffer + 2), now);
        }
        return nullptr;
    }
    constexpr uint32_t kMaxPayload = 8000;
    if (packet.payloadSize > kMaxPayload) {
        log_.Print(kLogWarnings, "Invalid payload size, %u", packet.payloadSize);
        return nullptr;
    }
    return peer;
}

// Whoever is muted repeats his newest packet: that plays nothing, but shows that he is there.
bool tSession::HandleRepeated(uint32_t source, tSessionCipher::Mark mark, uint32_t now) {
    tSessionPeer* const peer = peers_.Find(source);
    // Just the newest packet counts. An older one, sent again by whomever, doesn't keep the peer
    // from timing out.
    if (peer == nullptr || peer->newest != mark) return false;
    peers_.OnHeard(*peer, now);
    return true;
}

std::optional<tSourceTrack::Number> tSession::ReadNumber(std::span<const uint8_t> packet) const {
    // Gives nothing for a packet that is too short or whose payload type is not media. A bare
    // header passes with any type. The mask removes the marker: 0xE0 is type 96.
    if (packet.size() < RTP_Packet::kHeaderSize) return {};
    const bool isEmpty = packet.size() == RTP_Packet::kHeaderSize;
    if (!isEmpty && !IsMedia(library_.PeerMap()[packet[1] & 127].codecType)) return {};
    // Of an encrypted call anybody could repeat a keep-alive.
    const bool isKeepAlive = isEmpty && cipher_.Get() == nullptr;
    return {{ReadBig32(&packet[8]), ReadBig16(&packet[2]), isKeepAlive}};
}

// A source that goes on from another address is heard from there. True when this packet shows it.
bool tSession::FollowSource(const RTP_Packet& packet, const RTP_Address& sender, uint32_t now) {
    const auto number = ReadNumber({packet.buffer, packet.packetSize});
    tSessionPeer* const peer = number ? peers_.FindBySsrc(number->ssrc) : nullptr;
    if (peer == nullptr) return false;
    // Who answers a call from another of his addresses goes on from the one that was called.
    const bool isWhereWeSend = sender == destination_.Rtp() && !number->isKeepAlive;
    // No silence of the old address is required when the packet comes from where we send to,
    // unless it is a keep-alive.
    const uint32_t silentMs = isWhereWeSend ? 0 : tSourceTrack::kSilentMs;
    if (!peer->track.HasMoved(sender, *number, 0, now, silentMs)) return false;
    // While anybody speaks from where we send to, the way from there is open.
    const bool isOpen = destination_.WasHeardSince(tSourceTrack::kSilentMs, now);
    // A peer whose home is the address we send to stays there as long as that address was heard
    // lately.
    if (isOpen && peer->track.Home() == destination_.Rtp()) return false;
    peer->track.OnPacket(sender, now);  // also when nobody plays this one
    RTP_Address rtcp = sender;
    // RTCP is expected one port above: a source now at 5004 gets 5005.
    ++rtcp.port;
    library_.Run(RTP_MultiSessionMovePeer, peer->id, sender, rtcp);
    return true;
}

// What we send follows too, if it's the partner.
void tSession::FollowPartner(std::span<const uint8_t> packet, const RTP_Address& sender,
                             uint32_t now) {
    const auto number = ReadNumber(packet);
    const bool isCiphered = cipher_.Get() != nullptr;
    if (number && destination_.OnNumber(*number, sender, isCiphered, now)) Redirect();
}

void tSession::Redirect() {
    if (transport_) transport_->Redirect(destination_.Rtp());
}

void tSession::Dispatch(RTP_Packet& packet) {
    // Payload types that the client has registered come first, so they reach its callback even
    // without a listener. The record points into the packet's buffer, which is used again for
    // later packets.
    if (const AppPayload* const app = FindAppPayload(packet.payloadType)) {
        const tZelAppRtp record{packet.marker,      packet.payloadType,
                                packet.sequence,    static_cast<uint32_t>(packet.rtpTimestamp),
                                packet.payloadSize, packet.payload};
        const tClientCallScope scope(ClientCall::Data);
        app->callback(app->context, channelId_, packet.source, &record);
    } else if (listener_ == nullptr) {
        return;
    } else if (packet.codecType == TAV_STAT) {
        // Feedback about the line is not media. It goes to TakeArsFeedback, which decides whether
        // its sender is believed.
        if (const tSessionPeer* const peer = peers_.Find(packet.source)) {
            TakeArsFeedback(*peer, {packet.payload, packet.payloadSize});
        }
    } else {
        listener_->OnMediaPacket(packet);
    }
}

// Anybody could say that his line is full, and slow the call down for all. Whoever takes part in it
// is heard in other ways too, from the same address; without RTCP, who only listens is not.
void tSession::TakeArsFeedback(const tSessionPeer& peer, std::span<const uint8_t> data) {
    const bool isPresent =
        peer.present || (!rtcpEnabled_ && peer.track.Home() == destination_.Rtp());
    if (listener_ && isPresent) listener_->OnArsFeedback(peer.id, data);
}

void tSession::OnReportOnUs(uint32_t ssrc) {
    tLockGuard guard(lock_);
    destination_.OnReportOnUs(ssrc);
}

bool tSession::ReceiveRtcp(const RTP_Address& sender, std::span<uint8_t> data) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen() || IsFormerPartner(sender, true)) return false;
    const uint32_t now = clock_.TickMs();
    MakeRoom(now);
    data = cipher_.DecryptRtcp(data);

    uint32_t count = 0;
    if (!library_.Check("RTCP_MultiSessionCalcPacketsInBuffer",
                        RTCP_MultiSessionCalcPacketsInBuffer(data, count))) {
        return false;
    }
    // The records are kept between calls and only grow, so the span limits this compound to its
    // own count and hides what is left of a longer one.
    if (inRecords_.size() < count) inRecords_.resize(count);
    const std::span<RTCP_Packet> records = std::span(inRecords_).first(count);
    if (!CallLibrary("RTCP_MultiSessionUnpack", RTCP_MultiSessionUnpack, data, records, sender,
                     now)) {
        return false;
    }
    // The sender of the first record stands for the whole compound.
    if (const tSessionPeer* const peer = peers_.Find(records[0].sender))
        destination_.OnRtcp(peer->ssrc, sender, now);
    dump_.Rtcp(data);
    // Ends of our own kind send both requests at once, and again when the key picture is lost.
    const bool asksAgain =
        std::ranges::find(records, RTCP_Packet::kIntraRequest, &RTCP_Packet::type) != records.end();
    for (const RTCP_Packet& record : records) {
        // One lost picture would otherwise be reported twice: with an intra request in the
        // compound, the listener gets OnIntraRequest and no OnPictureLoss.
        if (asksAgain && record.type == RTCP_Packet::kPayloadFeedback) continue;
        HandleRtcp(record, sender, now);
    }
    return true;
}

void tSession::HandleRtcp(const RTCP_Packet& record, const RTP_Address& sender, uint32_t now) {
    const bool aboutUs = record.media == library_.Channel().id;
    switch (record.type) {
        case RTCP_Packet::kIntraRequest:
            if (record.size == 8 && listener_) listener_->OnIntraRequest();
            break;
        case RTCP_Packet::kSenderReport:
        case RTCP_Packet::kReceiverReport:
            if (tSessionPeer* const peer = peers_.Find(record.sender))
                HandleReportBlocks(*peer, record, now);
            break;
        case RTCP_Packet::kSdes:
            HandleSdes(record, now);
            break;
        case RTCP_Packet::kBye:
            HandleBye(record);
            break;
        case RTCP_Packet::kApp:
            HandleApp(record, now);
            break;
        case RTCP_Packet::kRtpFeedback:
            if (aboutUs && record.format == RTCP_Packet::kGenericNack) {
                // A request from somebody who is not a peer is passed on with the id 0, and is
                // told apart by its address alone.
                Retransmit(peers_.Find(record.sender) ? record.sender : 0, record.nacks, sender);
            }
            break;
        case RTCP_Packet::kPayloadFeedback:
            if (aboutUs && record.format == RTCP_Packet::kPictureLoss && listener_) {
                listener_->OnPictureLoss();
            }
            break;
        default:
            break;
    }
}

void tSession::HandleReportBlocks(tSessionPeer& peer, const RTCP_Packet& record, uint32_t now) {
    peers_.OnHeard(peer, now);
    peer.present = true;
    if (record.type == RTCP_Packet::kSenderReport) peer.ofPeer = SenderReportOf(record, now);
    int64_t roundTrip = 0;
    for (const RTCP_ReportBlock& block : record.reports) {
        // A report has a block for each source its sender hears. Those about others say nothing of
        // what this end sends.
        if (block.source != library_.Channel().id) continue;
        destination_.OnReportOnUs(peer.ssrc);
        peer.byPeer = ReceiverReportOf(block, now);
        // Starts from 0 and keeps the largest, so a negative result counts as 0. byPeer is
        // replaced as a whole for each block, so the round trip must be written again after it.
        roundTrip = std::max(roundTrip, sentReports_.GetRoundTrip(block, now));
        peer.byPeer.round_trip = static_cast<uint32_t>(roundTrip);
    }
}

void tSession::HandleSdes(const RTCP_Packet& record, uint32_t now) {
    for (const RTCP_SdesChunk& chunk : record.chunks) {
        tSessionPeer* const peer = peers_.Find(chunk.source);
        // A description alone doesn't make a peer: chunks of unknown sources are skipped.
        if (peer == nullptr) continue;
        peers_.OnHeard(*peer, now);
        for (const RTCP_SdesItem& item : record.ItemsOf(chunk)) peer->SetText(item);
    }
}

void tSession::HandleBye(const RTCP_Packet& record) {
    for (const RTCP_ByeEntry& bye : record.byes) {
        const tSessionPeer* const peer = peers_.Find(bye.source);
        if (peer == nullptr) continue;
        log_.Print(kLogWarnings, "Peer Removed by RTCP BYE: id=%08X; SSRC=%u", peer->id,
                   peer->ssrc);
        // Comes after the log line, since peer may not be used once it is removed.
        RemovePeer(peer->id);
    }
}

void tSession::HandleApp(const RTCP_Packet& record, uint32_t now) {
    tSessionPeer* const peer = peers_.Find(record.sender);
    if (peer == nullptr) return;
    peers_.OnHeard(*peer, now);
    // The check code tells the two uses of APP apart: with a valid one it is feedback for this
    // program, otherwise it goes to the client if it has set a callback.
    if (VerifyRtcpAppCheckCode(record)) {
        TakeArsFeedback(*peer, record.data);
    } else if (appRtcpCallback_) {
        tZelAppRtcp app{.subtype = record.format,
                        .name = {},
                        .reserved = {},
                        .length = static_cast<uint32_t>(record.data.size()),
                        .data = record.data.data()};
        // The name is copied, while data points into the received compound and holds only during
        // the callback.
        std::ranges::copy(record.name, app.name);
        const tClientCallScope scope(ClientCall::Data);
        appRtcpCallback_(appRtcpContext_, channelId_, peer->id, &app);
    }
}
