#pragma once

#include <string>
#include <vector>

#include "rtp/session.h"
#include "rtp/transport.h"

using Bytes = std::vector<uint8_t>;

// "80 C9 00 01" as bytes; spaces don't count.
inline Bytes FromHex(std::string_view text) {
    // Digits are gathered in pairs across spaces, so "8 0" is one byte too. A single digit left at
    // the end is dropped, and a character that isn't a hex digit makes std::stoul throw.
    Bytes bytes;
    std::string digits;
    for (char c : text) {
        if (c == ' ') continue;
        digits += c;
        if (digits.size() < 2) continue;
        bytes.push_back(static_cast<uint8_t>(std::stoul(digits, nullptr, 16)));
        digits.clear();
    }
    return bytes;
}

// Most significant byte first, as numbers stand in RTP and RTCP: 0x01020304 becomes 01 02 03 04.
inline Bytes Big32(uint32_t value) {
    return {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
}

inline Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// A session with everything around it: what it sends and tells is kept.
class SessionEnd final : public tiSessionListener,
                         public tTransport,
                         public tiCodecClockInfo,
                         public tiPlayoutInfo,
                         public tiNotificationPost {
public:
    struct Media {
        uint32_t peer;
        uint32_t codecType;
        uint16_t sequence;
        uint8_t marker;
        uint64_t mediaTimestamp;
        Bytes payload;
    };

    SessionEnd(const Clock& clock, uint32_t channel, uint32_t host, bool video = false)
        : address{RTP_Address::kIPv4, 5000, host, {}},
          session(channel, pool, *this, this, this, clock) {
        // Listener and transport are set before Open, so that nothing the session tells or sends
        // from then on is missed.
        session.SetListener(this);
        session.SetTransport(this, true);
        session.Open(!video, video);
    }
    // Closed here, while the lists that the callbacks write to still exist.
    ~SessionEnd() override { session.Close(); }

    // Hands all that was sent to another end; the number of datagrams that it accepted.
    size_t DeliverTo(SessionEnd& other) {
        size_t accepted = 0;
        // The list is emptied before the first datagram is handed over, so what is sent during the
        // delivery waits for the next one and can't disturb this loop.
        for (Bytes& packet : std::exchange(rtp, {})) {
            accepted += other.session.ReceiveRtp(address, packet);
        }
        RTP_Address rtcpAddress = address;
        // RTCP comes from the port above that of RTP, 5001 beside 5000.
        ++rtcpAddress.port;
        for (Bytes& packet : std::exchange(rtcp, {})) {
            accepted += other.session.ReceiveRtcp(rtcpAddress, packet);
        }
        return accepted;
    }

    // Over a transport like UDP's, as the client names the address.
    void SendTo(const RTP_Address& named) {
        // Set first, because GetRemote answers with it when the session asks its transport for the
        // address.
        destination = named;
        session.SetTransport(this, true);
    }

    // The payload is taken by value, as the packet needs a pointer to bytes that can be written
    // and that last for the whole call.
    bool Send(uint32_t codecType, uint16_t sequence, uint64_t timestamp, Bytes payload) {
        RTP_Packet packet;
        packet.codecType = codecType;
        packet.sequence = sequence;
        packet.mediaTimestamp = timestamp;
        packet.payload = payload.data();
        packet.payloadSize = static_cast<uint32_t>(payload.size());
        return session.SendPacket(packet);
    }

    // tiSessionListener
    void OnPeer(uint32_t peer, bool added) override {
        (added ? peersAdded : peersRemoved).push_back(peer);
        // Asked during the callback, so the list shows which SSRC the session still gives for a
        // peer that is being removed.
        if (!added) removedSsrcs.push_back(session.GetPeerSSRC(peer));
    }
    void OnSSRCChanged(uint32_t ssrc) override { changedSsrcs.push_back(ssrc); }
    void OnMediaPacket(RTP_Packet& packet) override {
        // The payload is copied, so an entry doesn't depend on how long the packet's buffer lives.
        media.push_back({packet.source, packet.codecType, packet.sequence, packet.marker,
                         packet.mediaTimestamp,
                         Bytes(packet.payload, packet.payload + packet.payloadSize)});
    }
    void OnArsFeedback(uint32_t, std::span<const uint8_t> data) override {
        feedback.emplace_back(data.begin(), data.end());
    }
    void OnRetransmit(uint32_t, uint32_t, uint16_t sequence) override {
        resent.push_back(sequence);
    }
    void OnIntraRequest() override { ++intraRequests; }

    // tTransport
    void SendRTP(std::span<const uint8_t> data) override {
        rtp.emplace_back(data.begin(), data.end());
    }
    void SendRTCP(std::span<const uint8_t> data) override {
        rtcp.emplace_back(data.begin(), data.end());
    }
    void SendRTCPCopy(std::span<const uint8_t> data, uint16_t port) override {
        rtcpCopies.emplace_back(port, Bytes(data.begin(), data.end()));
    }
    uint32_t Open(const tTransportParams&, tPreUdpTransport*) override { return 0; }
    void Close() override {}
    uint32_t SetTOS(uint32_t) override { return 0; }
    RTP_Address GetRemote() override { return destination; }
    void Redirect(const RTP_Address& rtp) override { destination = rtp; }

    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtp, uint32_t* media,
                           uint32_t* flags) override {
        // The leading :: picks the free function; without it the method would call itself without
        // end.
        return ::GetCodecClockInfo(codecType, rtp, media, flags);
    }
    bool GetPlayoutInfo(uint32_t, tPlayoutInfo& info) override {
        // The same values go out for whichever peer is asked about; a test changes them through
        // playout.
        info = playout;
        return true;
    }
    bool PostEvent(uint32_t) override { return true; }
    bool PostChannelEvent(uint32_t code, uint32_t, uint32_t) override {
        notifications.push_back(code);
        return true;
    }
    bool PostRecord(const tNotification&) override { return true; }

    tRawPool pool{9000};
    RTP_Address address;
    RTP_Address destination;
    std::vector<Bytes> rtp;
    std::vector<Bytes> rtcp;
    std::vector<std::pair<uint16_t, Bytes>> rtcpCopies;  // by port
    std::vector<Media> media;
    std::vector<Bytes> feedback;
    std::vector<uint32_t> peersAdded;
    std::vector<uint32_t> peersRemoved;
    std::vector<uint32_t> removedSsrcs;
    std::vector<uint32_t> changedSsrcs;
    std::vector<uint16_t> resent;
    std::vector<uint32_t> notifications;
    tPlayoutInfo playout;
    int intraRequests = 0;
    // Declared last, so that the pool and the lists exist before the session is built and outlast
    // it.
    tSession session;
};
