/*
 * Checks packet-level erasure coding and the parts it rests on, with seeded random data and a few
 * exact values. The packet tests run a group of packets through tRSEncoder into a collecting sink,
 * leave some out and compare what tRSDecoder rebuilds with the originals. Code words, header bits,
 * row arithmetic, the Reed-Solomon code and the packet list are then tested by themselves. Draws
 * from a generator build on each other, so an extra one changes the data after it.
 */
#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "rtp/fec_packet_list.h"
#include "rtp/fec_rows.h"
#include "rtp/packet_fec.h"
#include "rtp/reed_solomon.h"

namespace {

using tBytes = std::vector<uint8_t>;

// A packet that owns its payload.
struct Media {
    RTP_Packet packet;
    tBytes payload;

    Media(uint16_t sequence, uint32_t timestamp, tBytes bytes, bool marker = false)
        : payload(std::move(bytes)) {
        packet.sequence = sequence;
        packet.mediaTimestamp = packet.rtpTimestamp = timestamp;
        packet.payloadType = 18;
        packet.marker = marker;
        packet.ssrc = 0x11223344;
        packet.source = 7;
        packet.payload = payload.data();
        packet.payloadSize = static_cast<uint32_t>(payload.size());
    }
    // Declaring the move constructor removes the copying one. A move hands over the payload's heap
    // block, so packet.payload stays right; a copied packet would point into the payload of its
    // source.
    Media(Media&&) = default;
};

// Keeps copies of what it gets.
struct Collector final : tiPacketSink {
    struct Kept {
        // The packet points into this block, which stays in place when kept grows and its elements
        // move.
        std::unique_ptr<uint8_t[]> bytes;
        RTP_Packet packet;
    };
    std::vector<Kept> kept;

    bool PushMediaPacket(RTP_Packet& packet) override {
        const uint32_t size = RTP_WireSize(packet);
        Kept copy{std::make_unique<uint8_t[]>(size), {}};
        copy.packet.buffer = copy.bytes.get();
        copy.packet.packetSize = size;
        EXPECT_TRUE(RTP_CopyPacket(copy.packet, packet, false));
        kept.push_back(std::move(copy));
        return true;
    }
    std::vector<const RTP_Packet*> Pointers() const {
        std::vector<const RTP_Packet*> pointers;
        for (const Kept& k : kept) pointers.push_back(&k.packet);
        return pointers;
    }
};

std::vector<Media> MakeStream(uint16_t first, uint32_t count, std::mt19937& random,
                              uint32_t longest = 300) {
    std::vector<Media> stream;
    for (uint32_t i = 0; i < count; ++i) {
        tBytes payload(random() % longest + 1);
        for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
        // The cast lets numbers wrap: from 65533 on, the fourth packet gets 0.
        stream.emplace_back(static_cast<uint16_t>(first + i), i * 160, payload, random() % 2);
    }
    return stream;
}

void ExpectSame(const RTP_Packet& rebuilt, const RTP_Packet& lost) {
    EXPECT_EQ(rebuilt.sequence, lost.sequence);
    EXPECT_EQ(rebuilt.marker, lost.marker);
    EXPECT_EQ(rebuilt.payloadType, lost.payloadType);
    EXPECT_EQ(rebuilt.rtpTimestamp, lost.rtpTimestamp);
    EXPECT_EQ(rebuilt.source, lost.source);
    EXPECT_EQ(rebuilt.recovered, 1u);
    EXPECT_EQ(tBytes(rebuilt.payload, rebuilt.payload + rebuilt.payloadSize),
              tBytes(lost.payload, lost.payload + lost.payloadSize));
}

// Bit i of lostMask drops packet i: of four packets, mask 0b0101 leaves the second and the fourth.
// The pointers lead into group, which has to outlive them.
std::vector<const RTP_Packet*> Without(const std::vector<Media>& group, uint32_t lostMask) {
    std::vector<const RTP_Packet*> rest;
    for (size_t i = 0; i < group.size(); ++i) {
        if (!(lostMask >> i & 1)) rest.push_back(&group[i].packet);
    }
    return rest;
}

}  // namespace

// A parity byte is a sum in GF(256), reduced by 0x11D, with weights 16, 8, 4 and 2 for the four
// packets. Short payloads count as padded with zeros, so the parity has the 3 bytes of the
// longest. Second column: 0x11 * 16 ^ 0x12 * 8 ^ 0x14 * 2 = 0x1A8, reduced to 0xB5.
TEST(PacketFec, MakesTheParityPacketThatPeersExpect) {
    std::vector<Media> group;
    group.emplace_back(100, 0, tBytes{1, 0x11}, true);
    group.emplace_back(101, 160, tBytes{2, 0x12, 0x22});
    group.emplace_back(102, 320, tBytes{3});
    group.emplace_back(103, 480, tBytes{4, 0x14});

    // A fresh encoder works with four data packets and one parity packet.
    tRSEncoder encoder;
    Collector parity;
    for (const Media& media : group) EXPECT_TRUE(encoder.Encode(media.packet, &parity));
    ASSERT_EQ(parity.kept.size(), 1u);

    RTP_Packet& packet = parity.kept[0].packet;
    packet.payloadType = 125;
    packet.ssrc = 0x11223344;
    RTP_WriteFecHeader(packet, std::span<uint8_t, 24>(packet.buffer, 24));
    // After the 12 bytes of RTP header come the first sequence number, 0x0064 = 100, and parity
    // over the fields a lost packet needs back. The lengths 2, 3, 1 and 2 give 2 * 16 ^ 3 * 8 ^ 1
    // * 4 ^ 2 * 2 = 0x38, marker and payload type 0x29, the timestamps 0x06A9. 0x0F is the code
    // word.
    EXPECT_EQ(
        tBytes(packet.buffer, packet.buffer + packet.packetSize),
        (tBytes{0x80, 0x7D, 0x00, 0x00, 0x00, 0x00, 0x01, 0xE0, 0x11, 0x22, 0x33, 0x44, 0x00, 0x64,
                0x00, 0x38, 0x29, 0x00, 0x00, 0x0F, 0x00, 0x00, 0x06, 0xA9, 0x04, 0xB5, 0x0D}));
}

TEST(PacketFec, RebuildsEveryLossThatItsParityCovers) {
    std::mt19937 random(1);
    for (const tFecScheme scheme : {tFecScheme{4, 1, 0}, {1, 1, 0}, {5, 3, 0}, {15, 8, 0}}) {
        SCOPED_TRACE(std::to_string(scheme.dataCount) + "+" + std::to_string(scheme.parityCount));
        // Starting at 65533, groups of four or more run over the wrap of the sequence number.
        const std::vector<Media> group = MakeStream(65533, scheme.dataCount, random);
        tRSEncoder encoder;
        Collector sent;
        ASSERT_TRUE(encoder.SetFecType(scheme));
        for (const Media& media : group) encoder.Encode(media.packet, &sent);
        ASSERT_EQ(sent.kept.size(), scheme.parityCount);

        tRSDecoder decoder;
        // Each set bit is a lost packet. For 15 packets the step of 37 tries 886 of the 32767
        // masks.
        for (uint32_t lost = 1; lost < 1u << scheme.dataCount;
             lost += scheme.dataCount > 8 ? 37 : 1) {
            // Of the parity packets some are lost as well.
            std::vector<const RTP_Packet*> parity = sent.Pointers();
            std::shuffle(parity.begin(), parity.end(), random);
            parity.resize(random() % parity.size() + 1);

            Collector rebuilt;
            const auto lostCount = static_cast<size_t>(std::popcount(lost));
            // A parity packet makes up for one loss, whichever it is. With too few of them nothing
            // is rebuilt: 3 lost and 2 parity packets give 0, not 2.
            const bool possible = lostCount <= parity.size();
            ASSERT_EQ(decoder.Decode(Without(group, lost), parity, rebuilt),
                      possible ? lostCount : 0);
            auto next = rebuilt.kept.begin();
            for (uint32_t i = 0; possible && i < scheme.dataCount; ++i) {
                if (lost >> i & 1) ExpectSame((next++)->packet, group[i].packet);
            }
        }
        EXPECT_EQ(decoder.GetSpan(), scheme.dataCount);
    }
}

TEST(PacketFec, InterleavedParityLeavesBetweenTheNextPackets) {
    std::mt19937 random(2);
    tRSEncoder encoder;
    encoder.SetFecType({4, 3, 1});
    Collector sent;
    std::vector<size_t> sentAfter;
    for (const Media& media : MakeStream(0, 8, random)) {
        encoder.Encode(media.packet, &sent);
        sentAfter.push_back(sent.kept.size());
    }
    // The fourth packet fills the group and takes its first parity packet along; the fifth and
    // sixth take the other two. The eighth fills the second group, two of whose parity packets are
    // still waiting at the Reset below.
    EXPECT_THAT(sentAfter, testing::ElementsAre(0, 0, 0, 1, 2, 3, 3, 4));
    EXPECT_EQ(sent.kept[2].packet.fecSnBase, 0);
    EXPECT_EQ(sent.kept[3].packet.fecSnBase, 4);

    encoder.Reset();  // what waits still goes out
    encoder.Encode(MakeStream(20, 1, random)[0].packet, &sent);
    EXPECT_EQ(sent.kept.size(), 5u);
}

TEST(PacketFec, AGapOrAnotherSchemeBeginsANewGroup) {
    std::mt19937 random(3);
    tRSEncoder encoder;
    Collector sent;
    const std::vector<Media> stream = MakeStream(10, 20, random);
    const auto send = [&](size_t from, size_t to) {
        while (from < to) encoder.Encode(stream[from++].packet, &sent);
    };
    // The missing 12 breaks off the group of 10 and 11. The new one begins at 13 and is full with
    // 16.
    send(0, 2);
    send(3, 7);
    ASSERT_EQ(sent.kept.size(), 1u);
    EXPECT_EQ(sent.kept[0].packet.fecSnBase, 13);

    // Packets 17 to 22 do not fill a group of eight, and the change of scheme drops them. The next
    // group is 23 to 26.
    EXPECT_TRUE(encoder.SetFecType({8, 1, 0}));
    send(7, 13);
    EXPECT_TRUE(encoder.SetFecType({4, 1, 0}));
    send(13, 17);
    ASSERT_EQ(sent.kept.size(), 2u);
    EXPECT_EQ(sent.kept[1].packet.fecSnBase, 23);
    Collector rebuilt;
    const std::array data = {&stream[13].packet, &stream[14].packet, &stream[16].packet};
    const std::array parity = {&std::as_const(sent.kept[1].packet)};
    tRSDecoder decoder;
    ASSERT_EQ(decoder.Decode(data, parity, rebuilt), 1u);
    ExpectSame(rebuilt.kept[0].packet, stream[15].packet);

    // A refused scheme leaves the one before it in force. One without parity packets is accepted
    // and turns protection off.
    EXPECT_FALSE(encoder.SetFecType({4, 9, 0}));
    EXPECT_FALSE(encoder.SetFecType({16, 1, 0}));
    EXPECT_EQ(encoder.GetFecType(), (tFecScheme{4, 1, 0}));
    EXPECT_TRUE(encoder.SetFecType({4, 0, 0}));
    send(0, 20);
    EXPECT_EQ(sent.kept.size(), 2u);
}

TEST(PacketFec, APacketTooLongForItLeavesItsGroupUnprotected) {
    tRSEncoder encoder;
    encoder.SetFecType({2, 1, 0});
    Collector sent;
    // 4088 bytes is the longest payload taken. The temporary Media is gone after this statement,
    // so the encoder must have taken in its bytes before the second call makes the parity packet.
    EXPECT_TRUE(encoder.Encode(Media(1, 0, tBytes(4088)).packet, &sent));
    EXPECT_TRUE(encoder.Encode(Media(2, 0, tBytes(1)).packet, &sent));
    EXPECT_EQ(sent.kept.size(), 1u);
    // One byte more and Encode fails. Packet 4 is accepted but brings no parity, since parity that
    // lacks packet 3 could not restore the pair.
    EXPECT_FALSE(encoder.Encode(Media(3, 0, tBytes(4089)).packet, &sent));
    EXPECT_TRUE(encoder.Encode(Media(4, 0, tBytes(1)).packet, &sent));
    EXPECT_EQ(sent.kept.size(), 1u);
}

// Parity packets say which packets they belong to and how long those are: none of it may be
// believed.
TEST(PacketFec, SurvivesHostileParityPackets) {
    std::mt19937 random(4);
    tRSDecoder decoder;
    uint32_t rebuiltCount = 0;
    for (int round = 0; round < 10000; ++round) {
        const std::vector<Media> group = MakeStream(static_cast<uint16_t>(random()), 6, random, 80);
        tRSEncoder encoder;
        encoder.SetFecType(
            {static_cast<uint8_t>(random() % 6 + 1), static_cast<uint8_t>(random() % 4 + 1), 0});
        Collector sent;
        for (const Media& media : group) encoder.Encode(media.packet, &sent);

        // As they would come from the wire, damaged and cut or lengthened.
        std::vector<tBytes> wires;
        std::vector<RTP_Packet> parsed;
        for (auto& kept : sent.kept) {
            RTP_WriteFecHeader(kept.packet, std::span<uint8_t, 24>(kept.packet.buffer, 24));
            tBytes wire(kept.packet.buffer, kept.packet.buffer + kept.packet.packetSize);
            // The 24 bytes that RTP_ReadFecHeader needs stay. The length can grow to 24 + 4999,
            // beyond what an encoder would make.
            if (random() % 4 == 0) wire.resize(24 + random() % 5000);
            // Up to three bits flip, from byte 12 on, so the FEC fields and the parity suffer but
            // not the RTP header.
            for (uint32_t i = random() % 4; i > 0; --i)
                wire[12 + random() % (wire.size() - 12)] ^= 1 << random() % 8;
            wires.push_back(std::move(wire));
        }
        for (tBytes& wire : wires) {
            RTP_Packet packet;
            RTP_ReadFecHeader(packet, std::span<const uint8_t, 24>(wire.data(), 24));
            packet.payload = wire.data() + 24;
            packet.payloadSize = static_cast<uint32_t>(wire.size() - 24);
            parsed.push_back(packet);
        }
        // Pointers are taken once parsed is full, because a growing vector moves its packets.
        std::vector<const RTP_Packet*> parity;
        for (const RTP_Packet& packet : parsed) parity.push_back(&packet);
        Collector rebuilt;
        rebuiltCount += decoder.Decode(Without(group, random() % 64), parity, rebuilt);
    }
    // Contents are not compared, as damaged parity gives damaged data. The count rules out a
    // decoder that gets through by refusing everything.
    EXPECT_GT(rebuiltCount, 500u);
}

// The low 15 bits have a one for each data packet: 4 give 0xF, 15 give 0x7FFF. The bits above
// describe the parity side, with the index of the parity packet from bit 19 on. 15 + 8 with
// interleaving and index 7 sets all 22 bits.
TEST(FecCode, BuildsAndReadsCodeWords) {
    uint32_t code = 1;
    EXPECT_TRUE(tFecScheme::Build({4, 1, 0}, code, 0));
    EXPECT_EQ(code, 0xFu);
    EXPECT_TRUE(tFecScheme::Build({15, 8, 1}, code, 7));
    EXPECT_EQ(code, 0x3FFFFFu);
    // No parity, no data, too much data, too much parity, an index past the last. A failed Build
    // also clears code, which still holds 0x3FFFFF in the first case.
    for (const auto& [scheme, index] : {std::pair{tFecScheme{4, 0, 0}, 0u},
                                        {{0, 1, 0}, 0},
                                        {{16, 1, 0}, 0},
                                        {{4, 9, 0}, 0},
                                        {{4, 2, 0}, 2}}) {
        EXPECT_FALSE(tFecScheme::Build(scheme, code, index));
        EXPECT_EQ(code, 0u);
    }

    tFecScheme scheme;
    uint32_t index = 9;
    EXPECT_TRUE(tFecScheme::Parse(scheme, 0x7, &index));
    EXPECT_EQ(scheme, (tFecScheme{3, 1, 0}));
    EXPECT_EQ(index, 0u);
    EXPECT_FALSE(tFecScheme::Parse(scheme, 0x5, nullptr));      // a hole
    EXPECT_FALSE(tFecScheme::Parse(scheme, 0x8000F, nullptr));  // the second of one
    EXPECT_FALSE(tFecScheme::Parse(scheme, 0, nullptr));
}

TEST(FecCode, RowBytesTravelInTheHeadersOddBits) {
    RTP_Packet packet;
    packet.payloadType = 125;
    packet.fecRow0 = 0xB7;
    packet.fecRow1 = 0x92;
    packet.fecCode = 0x3FFFFF;
    std::array<uint8_t, 24> wire;
    RTP_WriteFecHeader(packet, wire);
    // 0xAD is RTP version 2 in the top two bits and 0xB7 >> 2 = 0x2D below. The two bits left
    // over, 0xB7 & 3 = 3, are at the top of byte 17.
    EXPECT_EQ(wire[0], 0xAD);
    EXPECT_EQ(wire[17] >> 6, 3);
    RTP_Packet read;
    RTP_ReadFecHeader(read, wire);
    EXPECT_EQ(read.fecRow0, 0xB7);
    EXPECT_EQ(read.fecRow1, 0x92);
    EXPECT_EQ(read.fecCode, 0x3FFFFFu);
}

TEST(FecRows, VectorAndPlainFormAgree) {
    std::mt19937 random(5);
    for (int factor = 0; factor < 256; ++factor) {
        // Lengths of 0 to 199 cover the empty row and uneven tails. out starts as noise, since
        // AddRow adds to what is there and zeros would hide an overwrite.
        tBytes in(random() % 200), out(in.size());
        for (uint8_t& byte : in) byte = static_cast<uint8_t>(random());
        for (uint8_t& byte : out) byte = static_cast<uint8_t>(random());
        tBytes plain = out;
        const uint64_t header = uint64_t{random()} << 32 | random();
        const auto by = static_cast<uint8_t>(factor);
        ASSERT_EQ(AddRow(out.data(), in.data(), in.size(), by, header),
                  AddRowPlain(plain.data(), in.data(), in.size(), by, header));
        ASSERT_EQ(out, plain) << factor;
    }
}

TEST(ReedSolomon, CorrectsErasuresAndErrorsUpToItsParity) {
    std::mt19937 random(6);
    // Bits per symbol, symbols per word, and how many of those are parity.
    for (const auto [m, length, parity] :
         {std::array{8u, 23u, 8u}, {8u, 5u, 1u}, {8u, 255u, 32u}, {4u, 15u, 6u}, {2u, 3u, 2u}}) {
        const auto code = tReedSolomon::Create(m, length, parity);
        ASSERT_TRUE(code);
        for (int round = 0; round < 200; ++round) {
            tBytes word(length);
            for (uint8_t& symbol : word) symbol = static_cast<uint8_t>(random() % (1u << m));
            const std::span<uint8_t> symbols(word);
            code->Encode(symbols.first(length - parity), symbols.last(parity));
            EXPECT_EQ(code->Decode(word, {}), 0);

            std::vector<uint32_t> positions(length);
            std::iota(positions.begin(), positions.end(), 0);
            std::shuffle(positions.begin(), positions.end(), random);
            // An erasure, whose place is known, costs one parity symbol, an error two. With 8
            // parity symbols and 3 erasures, (8 - 3) / 2 = 2 errors still fit: 3 + 2 * 2 = 7.
            const uint32_t erasures = random() % (parity + 1);
            const uint32_t errors = (parity - erasures) / 2;
            tBytes damaged = word;
            for (uint32_t i = 0; i < erasures + errors; ++i) {
                // The value XORed in is 1 to 2^m - 1, so the symbol really changes and stays
                // within m bits.
                damaged[positions[i]] ^= static_cast<uint8_t>(random() % ((1u << m) - 1) + 1);
            }
            positions.resize(erasures);
            EXPECT_GE(code->Decode(damaged, positions), 0);
            ASSERT_EQ(damaged, word);
        }
    }
    EXPECT_FALSE(tReedSolomon::Create(17, 20, 2));
    EXPECT_FALSE(tReedSolomon::Create(8, 256, 2));
    // The eighth power of 2 is 0x100, which 0x11D reduces to 0x1D = 29.
    EXPECT_EQ(tReedSolomon::Create(8, 5, 1)->Power(8), 29);
}

TEST(FecPacketList, TakesPacketsAgainWhenTheOldestHaveLeft) {
    const Media media(0, 0, tBytes(100, 7));
    const size_t entry = tFecPacketList::EntrySize(RTP_WireSize(media.packet));
    // Room for three and a half entries: a fourth is refused until the oldest has left.
    tFecPacketList list(entry * 3 + entry / 2);
    uint16_t added = 0;
    const auto add = [&] {
        RTP_Packet packet = media.packet;
        packet.sequence = added;
        const bool fits = list.Add(packet) != nullptr;
        // A refused number is tried again, so the list holds consecutive ones: 0 to 2 at first, 1
        // to 3 after one round below.
        if (fits) ++added;
        return fits;
    };
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(add());
    for (uint16_t oldest = 0; oldest < 20; ++oldest) {
        EXPECT_FALSE(add());
        ASSERT_EQ(list.First()->sequence, oldest);
        EXPECT_EQ(list.First()->payload[99], 7);
        list.RemoveFirst();
        EXPECT_TRUE(add());
    }
    EXPECT_EQ(list.Count(), 3u);
}
