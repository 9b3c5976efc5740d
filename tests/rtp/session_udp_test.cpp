#include <gmock/gmock.h>

#include "platform/event.h"
#include "rtp/packet_fec.h"
#include "rtp/session_end.h"

namespace {

// A session on real sockets. Keeps what it hears, and rebuilds what was lost on the way.
class UdpEnd final : public tiTransportOwner,
                     public tiTransportErrorListener,
                     public tiSessionListener,
                     public tiCodecClockInfo {
public:
    explicit UdpEnd(bool ipv6) : ipv6_(ipv6) {
        EXPECT_EQ(CreatePreUdpTransport(ports_, *this, Host(), 0, true, ipv6), 0u);
        ports_->GetPorts(&port, nullptr);
        session.SetListener(this);
        session.Open(true, false);
    }
    ~UdpEnd() {
        transport_->Close();
        session.SetListener(nullptr);
    }

    void Connect(const UdpEnd& other) {
        tTransportParams params;
        params.kind = ZEL_TRANSPORT_UDP_RECEIVER;
        params.remoteHost = Host();
        params.remotePort = other.port;
        params.localPort = port;
        params.ipv6 = ipv6_;
        transport_ = CreateTransport(params.kind, *this, *this);
        ASSERT_EQ(transport_->Open(params, ports_.get()), 0u);
        session.SetTransport(transport_.get(), true);
    }

    // As an encoder does, with all but one packet sent.
    void SendProtected(uint16_t count, uint16_t lost) {
        tRSEncoder encoder;
        tPacketSinkFor sendParity([&](RTP_Packet& parity) {
            parity.codecType = TAV_FEC;
            return session.SendPacket(parity);
        });
        for (uint16_t i = 0; i < count; ++i) {
            Bytes payload(10 + i, uint8_t(i));
            RTP_Packet packet;
            packet.codecType = CT_ZANT_V2_5;
            packet.sequence = i;
            packet.mediaTimestamp = i * 160u;
            packet.payload = payload.data();
            packet.payloadSize = uint32_t(payload.size());
            ASSERT_TRUE(session.PrepareBeforeFEC(packet));
            if (i != lost) session.SendPacket(packet);
            encoder.Encode(packet, &sendParity);
        }
    }

    void OnMediaPacket(RTP_Packet& packet) override {
        std::vector<Kept>& list = packet.isFec ? parity_ : media;
        Keep(packet, list);
        if (!packet.isFec) return;
        tPacketSinkFor take([&](RTP_Packet& rebuilt) {
            EXPECT_TRUE(session.ProcessAfterFEC(rebuilt));
            Keep(rebuilt, media);
            return true;
        });
        std::vector<const RTP_Packet*> data;
        for (const Kept& kept : media) data.push_back(&kept.packet);
        const RTP_Packet* const parity = &parity_.back().packet;
        if (tRSDecoder().Decode(data, {&parity, 1}, take) != 0) rebuilt.Set();
    }
    void OnPeer(uint32_t, bool added) override {
        if (!added) gone.Set();
    }
    void OnArsFeedback(uint32_t, std::span<const uint8_t>) override {}
    void OnRetransmit(uint32_t, uint32_t, uint16_t) override {}
    void OnIntraRequest() override {}

    const char* GetName() const override { return "udp"; }
    tLog* GetLog() override { return nullptr; }
    bool IsVideo() const override { return false; }
    bool IsRtcpDisabled() const override { return false; }
    bool OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data, uint32_t) override {
        return session.ReceiveRtp(sender, data);
    }
    bool OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) override {
        return session.ReceiveRtcp(sender, data);
    }
    void OweEvent(std::function<void()>) override {}
    void OnSendError(uint32_t) override {}
    void OnReceiveError(uint32_t) override {}
    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtp, uint32_t* clock,
                           uint32_t* flags) override {
        return ::GetCodecClockInfo(codecType, rtp, clock, flags);
    }

    struct Kept {
        RTP_Packet packet;
        std::unique_ptr<uint8_t[]> bytes;
    };
    std::vector<Kept> media;
    Event rebuilt{Event::Reset::Manual};
    Event gone{Event::Reset::Manual};
    uint16_t port = 0;

private:
    const char* Host() const { return ipv6_ ? "::1" : "127.0.0.1"; }
    static void Keep(const RTP_Packet& packet, std::vector<Kept>& list) {
        const uint32_t size = RTP_WireSize(packet);
        Kept kept{{}, std::make_unique<uint8_t[]>(size)};
        kept.packet.buffer = kept.bytes.get();
        kept.packet.packetSize = size;
        ASSERT_TRUE(RTP_CopyPacket(kept.packet, packet, false));
        list.push_back(std::move(kept));
    }

    const bool ipv6_;
    tRawPool pool_{9000};
    std::vector<Kept> parity_;
    std::unique_ptr<tPreUdpTransport> ports_;
    std::unique_ptr<tTransport> transport_;

public:
    tSession session{1, pool_, *this, nullptr, nullptr};
};

}  // namespace

TEST(SessionOverUdp, RebuildsALostPacketAndSaysGoodbye) {
    for (const bool ipv6 : {false, true}) {
        SCOPED_TRACE(ipv6);
        UdpEnd a(ipv6), b(ipv6);
        a.Connect(b);
        b.Connect(a);
        a.SendProtected(4, 2);
        ASSERT_TRUE(b.rebuilt.Wait(5000));
        a.session.SendBye();
        ASSERT_TRUE(b.gone.Wait(5000));

        tLockGuard guard(b.session.GetLock());
        ASSERT_EQ(b.media.size(), 4u);
        const RTP_Packet& packet = b.media.back().packet;
        EXPECT_EQ(packet.recovered, 1u);
        EXPECT_EQ(packet.sequence, 2);
        EXPECT_EQ(packet.codecType, CT_ZANT_V2_5);
        EXPECT_EQ(packet.mediaTimestamp, 320u);
        EXPECT_EQ(Bytes(packet.payload, packet.payload + packet.payloadSize), Bytes(12, 2));
    }
}
