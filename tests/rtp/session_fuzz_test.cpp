/*
 * Feeds a session with thousands of damaged datagrams and checks that it keeps running and that
 * its peer count stays true. Datagrams makes them by changing valid ones at random; Attack sends
 * them in as RTP or RTCP from a known host or a stranger while time moves on. Media that gets
 * through reaches RebuildingListener, whose Rebuilder keeps recent packets and gives those
 * recovered from parity back to the session. All randomness comes from the seed, so a failure can
 * be repeated.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "rtp/packet_fec.h"
#include "rtp/session_end.h"

namespace {

// Datagrams as they might come from anybody: true ones with wrong bits, lengths and senders.
class Datagrams {
public:
    explicit Datagrams(uint32_t seed) : random_(seed) {}

    Bytes Next() {
        Bytes bytes = Pick(seeds_);
        // Zero to three changes, so some datagrams go in as they are and others with several
        // faults at once.
        for (uint32_t i = Below(4); i > 0; --i) Change(bytes);
        bytes.shrink_to_fit();  // so that a sanitizer sees each byte read behind the end
        return bytes;
    }
    // The limit must not be 0, so callers check for emptiness first.
    uint32_t Below(uint32_t limit) { return random_() % limit; }
    void Add(const Bytes& seed) { seeds_.push_back(seed); }

private:
    const Bytes& Pick(const std::vector<Bytes>& from) { return from[Below(uint32_t(from.size()))]; }

    void Change(Bytes& bytes) {
        static constexpr uint8_t kEdges[] = {0,    1,    4,    0x7F, 0x80, 0xC8,
                                             0xCA, 0xCB, 0xCC, 0xCD, 0xFF};
        // An earlier change may have cut the datagram down to nothing, which is why the position
        // and the cases that write to it check for that.
        const size_t at = bytes.empty() ? 0 : Below(uint32_t(bytes.size()));
        switch (Below(6)) {
            case 0:
                bytes.resize(at);
                break;
            case 1:
                bytes.insert(bytes.end(), Below(64), uint8_t(random_()));
                break;
            case 2:
                bytes = bytes + Pick(seeds_);
                break;
            case 3:
                if (!bytes.empty()) bytes[at] = kEdges[Below(std::size(kEdges))];
                break;
            // Cases 4 and 5 both end here, which makes a random byte twice as likely as each other
            // change.
            default:
                if (!bytes.empty()) bytes[at] = uint8_t(random_());
        }
    }

    std::mt19937 random_;
    std::vector<Bytes> seeds_;
};

// Keeps the last packets and rebuilds others from them, as a jitter buffer does.
class Rebuilder {
public:
    void Push(tSession& session, RTP_Packet& packet) {
        // Both arrays share one counter, and a packet overwrites what its slot held before.
        Kept& slot = (packet.isFec ? parity_ : data_)[next_++ % 8];
        slot.bytes.resize(RTP_WireSize(packet));
        // Set after the resize, which may move the bytes. The copy needs the buffer and its size
        // in packetSize beforehand.
        slot.packet.buffer = slot.bytes.data();
        slot.packet.packetSize = uint32_t(slot.bytes.size());
        ASSERT_TRUE(RTP_CopyPacket(slot.packet, packet, false));
        // Media is only kept; a parity packet starts the decoding, with what both arrays hold by
        // then.
        if (!packet.isFec) return;
        tPacketSinkFor sink([&](RTP_Packet& rebuilt) {
            rebuilt.payloadType = uint8_t(rebuilt.codecType);
            return session.ProcessAfterFEC(rebuilt);
        });
        decoder_.Decode(List(data_), List(parity_), sink);
    }

private:
    struct Kept {
        RTP_Packet packet;
        Bytes bytes;
    };
    static std::vector<const RTP_Packet*> List(const std::array<Kept, 8>& kept) {
        std::vector<const RTP_Packet*> list;
        for (const Kept& one : kept) {
            // A slot that was never filled has no buffer and must not reach the decoder.
            if (one.packet.buffer) list.push_back(&one.packet);
        }
        return list;
    }

    std::array<Kept, 8> data_;
    std::array<Kept, 8> parity_;
    size_t next_ = 0;
    tRSDecoder decoder_;
};

struct RebuildingListener : tiSessionListener {
    explicit RebuildingListener(tSession& s) : session(s) {}
    // Counts up and down, so that at any time it should equal the session's own number of peers.
    void OnPeer(uint32_t, bool added) override { peers += added ? 1 : -1; }
    void OnMediaPacket(RTP_Packet& packet) override {
        ++media;
        rebuilder.Push(session, packet);
    }
    void OnArsFeedback(uint32_t, std::span<const uint8_t>) override {}
    void OnRetransmit(uint32_t, uint32_t, uint16_t) override {}
    void OnIntraRequest() override {}

    tSession& session;
    Rebuilder rebuilder;
    int64_t peers = 0;
    uint64_t media = 0;
};

void Attack(uint32_t seed) {
    SCOPED_TRACE(seed);
    ManualClock clock{0xFFFF0000};
    SessionEnd end{clock, 1, 1, true};
    SessionEnd friendly{clock, 2, 2};
    RebuildingListener listener(end.session);
    end.session.SetListener(&listener);
    const Bytes own = Big32(end.session.GetSSRC());

    Datagrams datagrams(seed);
    for (uint16_t i = 0; i < 4; ++i) friendly.Send(CT_G729, 100 + i, i * 160u, Bytes(i + 1, 7));
    friendly.session.SendIntraRequest();
    // Taken before DeliverTo, which empties both lists.
    for (const Bytes& sent : friendly.rtp) datagrams.Add(sent);
    for (const Bytes& sent : friendly.rtcp) datagrams.Add(sent);
    friendly.DeliverTo(end);  // first come, so that the true sender is known
    const Bytes peer = Big32(friendly.session.GetSSRC());
    datagrams.Add(FromHex("80 7D 00 00 00 00 01 E0") + peer +
                  FromHex("00 64 00 38 29 00 00 0F 00 00 06 A9 04 B5 0D"));
    // A packet with two contributing sources, one of them the receiving session's own SSRC, then
    // an extension of one word and a single byte of payload.
    datagrams.Add(FromHex("92 12 00 65 00 00 00 A0") + peer + own + peer +
                  FromHex("BE DE 00 01 01 02 03 04 05"));
    // Each entry of this NACK is a sequence number and 16 bits for those after it: the first asks
    // for 0 to 16, the second for 32 and 33.
    datagrams.Add(FromHex("80 C9 00 01") + peer + FromHex("81 CD 00 04") + peer + own +
                  FromHex("00 00 FF FF 00 20 00 01"));
    // A length of 0x0C means 13 words, 52 bytes: 8 of header and sender, 20 about the sender, and
    // a block of 24 on the receiving session.
    datagrams.Add(FromHex("81 C8 00 0C") + peer + Bytes(20, 3) + own + Bytes(20, 9));

    // Rare, or nearly all would be late packets of a source that has left.
    const Bytes bye = FromHex("80 C9 00 01") + peer + FromHex("81 CB 00 01") + peer;

    for (uint32_t i = 0; i < 20000; ++i) {
        // Seven in eight come from the friendly end's host, the others from a stranger that uses
        // the same SSRCs.
        const uint32_t host = datagrams.Below(8) ? 2 : 3;
        const RTP_Address sender{RTP_Address::kIPv4, 5000, host, {}};
        // On average 4 of the 20000 are goodbyes.
        Bytes bytes = datagrams.Below(5000) ? datagrams.Next() : bye;
        // RTCP types lie in 192 to 223, which tells the two kinds apart by the second byte.
        const bool isRtcp = bytes.size() > 1 && bytes[1] >= 192 && bytes[1] < 224;
        if (isRtcp == (datagrams.Below(8) == 0)) {  // few come to the wrong port
            end.session.ReceiveRtp(sender, bytes);
        } else {
            end.session.ReceiveRtcp(sender, bytes);
        }
        // 1250 rounds of 10 ms give 12.5 s of session time, in which timers run and the session
        // sends too. Its output is thrown away so that it doesn't pile up.
        if (i % 16 == 0) {
            clock.Advance(10);
            end.session.Process();
            end.Send(CT_VIDEO_H264, uint16_t(i / 16), i, {1, 2, 3});
            end.rtp.clear();
            end.rtcp.clear();
        }
    }
    EXPECT_GT(listener.media, 100u);  // also when it left early, and a stranger took its place
    EXPECT_EQ(listener.peers, end.session.GetPeerCount());
    // A reset has to report each peer that is left as removed, which brings the count back to 0.
    end.session.Reset();
    EXPECT_EQ(listener.peers, 0);
}

}  // namespace

// The same seed gives the same datagrams.
TEST(SessionFuzz, SurvivesAnyDatagram) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    // The time is checked only between seeds, so a seed that has begun runs to its end. After a
    // failure no other starts, and the trace names the seed.
    for (uint32_t seed = 1; std::chrono::steady_clock::now() < end && !HasFailure(); ++seed)
        Attack(seed);
}
