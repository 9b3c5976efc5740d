#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "rtp/session.h"
#include "rtp/transport.h"

bool tSession::SendPacket(const RTP_Packet& packet) {
    tLockGuard guard(lock_);
    // Reports and parity packets are numbered apart.
    const bool isMedia = !packet.isFec && packet.codecType != TAV_STAT;
    return PackAndSend(packet, true, isMedia);
}

bool tSession::PackAndSend(const RTP_Packet& packet, bool keep, bool remember) {
    if (!library_.IsOpen()) return false;
    const uint32_t size = RTP_WireSize(packet);
    if (wire_.size() < size + 16) wire_.resize(size + 16);
    RTP_Packet record;
    record.buffer = wire_.data();
    record.packetSize = static_cast<uint32_t>(wire_.size());
    if (!RTP_CopyPacket(record, packet, false)) return false;
    if (record.source == 0) record.source = library_.Channel().id;

    if (!CallLibrary("RTP_MultiSessionPack", RTP_MultiSessionPack, record, clock_.TickMs())) {
        return false;
    }
    if (record.codecType == CT_DTMF) {
        const tPayloadMapEntry& clock = library_.OwnMap()[record.payloadType];
        RTP_ScaleKeyLength(record, clock.rtpRate, clock.mediaRate);
    }
    if (remember) {
        lastSequence_ = record.sequence;
        lastTimestamp_ = static_cast<uint32_t>(record.rtpTimestamp);
    }
    return SendWire(std::span(wire_).first(record.packetSize), record, keep, remember);
}

bool tSession::SendWire(std::span<uint8_t> wire, const RTP_Packet& packet, bool keep,
                        bool remember) {
    const uint32_t now = clock_.TickMs();
    dump_.Sent(wire, packet.codecType, now);
    wire = cipher_.EncryptRtp(wire);
    if (wire.empty()) return false;
    if (keep && video_ && rtcpEnabled_ && !packet.isFec && packet.codecType != TAV_STAT) {
        sent_.Keep(packet, wire, now);
    }
    if (transport_) transport_->SendRTP(wire);
    if (remember) cipher_.KeepSent(static_cast<uint32_t>(wire.size()));
    return true;
}

void tSession::Retransmit(uint32_t peer, std::span<const RTCP_Nack> nacks,
                          const RTP_Address& sender) {
    const uint32_t now = clock_.TickMs();
    sent_.Resend(nacks, now, destination_.IsOtherHost(sender), [&](tSentPackets::Packet& packet) {
        dump_.Sent(packet.Bytes(), packet.codecType, now);
        if (transport_) transport_->SendRTP(packet.Bytes());
        if (listener_) listener_->OnRetransmit(peer, packet.length, packet.sequence);
    });
}

void tSession::SetRetransmitWindow(uint32_t ms) {
    tLockGuard guard(lock_);
    sent_.SetWindow(ms);
}

void tSession::SetAdaptedRate(uint32_t rate) {
    tLockGuard guard(lock_);
    sent_.SetRate(rate);
}

bool tSession::IsRetransmitOff() {
    return !rtcpEnabled_ || sent_.GetWindow() == 0;
}

void tSession::SendKeepAlive() {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return;
    if (const std::span<const uint8_t> sent = cipher_.GetSent(); !sent.empty()) {
        if (transport_) transport_->SendRTP(sent);
        return;
    }
    RTP_Packet packet;
    packet.codecType = CT_G711_ULAW;
    const tPayloadMap& map = library_.OwnMap();
    const auto type = std::ranges::find(map, packet.codecType, &tPayloadMapEntry::codecType);
    // By default no map has the codec: then the type is 0. Nobody is to play this.
    std::array<uint8_t, RTP_Packet::kHeaderSize> wire{0x80};
    if (type != map.end()) wire[1] = static_cast<uint8_t>(type - map.begin());
    WriteBig16(&wire[2], lastSequence_);
    WriteBig32(&wire[4], lastTimestamp_);
    WriteBig32(&wire[8], GetSSRC());
    SendWire(wire, packet, false, true);
}

uint32_t tSession::AppRtpSend(const tZelAppRtp& packet) {
    constexpr uint32_t kMaxAppPayload = 1400;
    if (packet.length > kMaxAppPayload || (packet.length != 0 && packet.payload == nullptr))
        return ZEL_INVALID;
    tLockGuard guard(lock_);
    if (FindAppPayload(packet.payload_type) == nullptr) return ZEL_BAD_PAYLOAD;
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    RTP_Packet record;
    record.codecType = CT_APPLICATION + packet.payload_type;
    record.marker = packet.marker != 0;
    record.sequence = packet.sequence;
    record.mediaTimestamp = record.rtpTimestamp = packet.rtp_time;
    record.payload = static_cast<uint8_t*>(const_cast<void*>(packet.payload));  // only read
    record.payloadSize = packet.length;
    return PackAndSend(record, false) ? ZEL_OK : ZEL_FAILED;
}

uint32_t tSession::AppRtcpSend(const tZelAppRtcp& packet) {
    if (packet.length != 0 && packet.data == nullptr) return ZEL_FAILED;
    RTCP_Packet app;
    app.format = packet.subtype;
    std::ranges::copy(packet.name, app.name.begin());
    app.data = {static_cast<const uint8_t*>(packet.data), packet.length};
    return SendRtcpApp(app) ? ZEL_OK : ZEL_FAILED;
}

bool tSession::SendRtcpApp(const RTCP_Packet& app) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return false;
    outRecords_[0] = app;
    outRecords_[0].type = RTCP_Packet::kApp;
    outRecords_[0].sender = 0;
    return PackAndSendRtcp(std::span(outRecords_).first(1));
}

bool tSession::PackAndSendRtcp(std::span<const RTCP_Packet> records) {
    std::array<uint8_t, kMaxRtcpSize> compound;
    uint32_t size = 0;
    return CallLibrary("RTCP_MultiSessionPack", RTCP_MultiSessionPack, records, compound, size,
                       clock_.TickMs()) &&
           SendRtcp(std::span(compound).first(size));
}

bool tSession::SendRtcp(std::span<uint8_t> compound) {
    if (compound.empty() || transport_ == nullptr) return false;
    dump_.Rtcp(compound);
    compound = cipher_.EncryptRtcp(compound);
    if (compound.empty()) return false;
    transport_->SendRTCP(compound);
    // Without RTCP the transport drops reports, but a copy might take RTP's way.
    if (const uint16_t port = destination_.OtherRtcpPort(); port != 0 && rtcpEnabled_)
        transport_->SendRTCPCopy(compound, port);
    return true;
}

RTCP_Packet& tSession::StartReceiverReport() {
    for (RTCP_Packet& record : outRecords_) record.Clear();
    outRecords_[0].type = RTCP_Packet::kReceiverReport;
    outRecords_[0].senderSsrc = GetSSRC();
    return outRecords_[1];
}

uint32_t tSession::SendBye() {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    if (!rtcpEnabled_) return ZEL_RTCP_DISABLED;
    RTCP_Packet& bye = StartReceiverReport();
    bye.type = RTCP_Packet::kBye;
    bye.byes.push_back({outRecords_[0].senderSsrc, 0});
    return PackAndSendRtcp(std::span(outRecords_).first(2)) ? ZEL_OK : ZEL_FAILED;
}

bool tSession::SendRtcpFeedback(uint32_t peer, const RTCP_Packet& feedback) {
    tLockGuard guard(lock_);
    const bool isFeedback = feedback.type == RTCP_Packet::kApp ||
                            feedback.type == RTCP_Packet::kRtpFeedback ||
                            feedback.type == RTCP_Packet::kPayloadFeedback;
    if (!isFeedback || !library_.IsOpen() || !rtcpEnabled_ || peers_.Find(peer) == nullptr)
        return false;
    RTCP_Packet& record = StartReceiverReport();
    record = feedback;
    record.sender = 0;
    record.media = peer;
    return PackAndSendRtcp(std::span(outRecords_).first(2));
}

uint32_t tSession::PackReadyPackets(std::span<uint8_t> out, uint32_t& count) {
    const uint32_t now = clock_.TickMs();
    uint32_t size = 0;
    const bool packed = CallLibrary("RTCP_MultiSessionGetReadyPackets",
                                    RTCP_MultiSessionGetReadyPackets, outRecords_, count, now) &&
                        CallLibrary("RTCP_MultiSessionPack", RTCP_MultiSessionPack,
                                    std::span(outRecords_).first(count), out, size, now);
    return packed ? size : 0;
}

uint32_t tSession::SendIntraRequest(std::span<const uint32_t> peers) {
    constexpr uint32_t kSize = 8, kLossSize = 12;
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    if (!rtcpEnabled_) return ZEL_RTCP_DISABLED;
    std::array<uint8_t, kMaxRtcpSize> compound;
    uint32_t count = 0;
    uint32_t size = PackReadyPackets(compound, count);
    if (size == 0 || size + kSize > compound.size()) return ZEL_FAILED;
    for (const uint32_t id : peers) {
        const tSessionPeer* const peer = peers_.Find(id);
        if (peer == nullptr || size + kLossSize + kSize > compound.size()) continue;
        WriteBig32(&compound[size], 0x81CE0002);  // picture loss indication
        WriteBig32(&compound[size + 4], GetSSRC());
        WriteBig32(&compound[size + 8], peer->ssrc);
        size += kLossSize;
    }
    WriteBig32(&compound[size], 0x80C00001);
    WriteBig32(&compound[size + 4], GetSSRC());
    return SendRtcp(std::span(compound).first(size + kSize)) ? ZEL_OK : ZEL_FAILED;
}
