/*
 * Checks that a packet is copied into a single buffer in wire layout, and that a ring keeps pooled
 * packets ordered by their 16-bit sequence numbers. For the copies, the target's buffer and its
 * size in packetSize must be set before the call. The ring tests use packets that differ only in
 * their sequence number, so that order, refusal and overwriting can be read from the numbers
 * alone.
 */
#include <gmock/gmock.h>

#include <array>
#include <cstring>
#include <vector>

#include "rtp/packet_ring.h"
#include "rtp/rtp_packet.h"

using testing::ElementsAre;

namespace {

struct FullPacket {
    std::array<uint8_t, 8> extension{1, 2, 3, 4, 5, 6, 7};
    std::array<uint8_t, 5> payload{9, 8, 7, 6, 5};
    std::array<uint8_t, 3> padding{0, 0, 3};
    RTP_Packet packet;

    // 15 sources are the most that the 4-bit count in an RTP header can express. The extension of
    // 7 bytes is one short of a whole word, so the copy has to round it up to 8.
    FullPacket() {
        packet.csrcCount = 15;
        packet.csrcSources[14] = 77;
        packet.hasExtension = 1;
        packet.extSize = 7;
        packet.extension = extension.data();
        packet.payload = payload.data();
        packet.payloadSize = 5;
        packet.padding = padding.data();
        packet.paddingSize = 3;
        packet.nackTime = 5;
    }
};

}  // namespace

TEST(CopyPacket, LaysThePacketOutAsTheWireWantsIt) {
    const FullPacket full;
    std::array<uint8_t, 92> buffer;
    RTP_Packet copy;
    copy.buffer = buffer.data();
    copy.packetSize = 91;
    // 12 bytes of header, 15 * 4 of sources, 4 of extension header, 8 of extension, 5 of payload
    // and 3 of padding make 92. So the extension starts at 76 and the payload at 84.
    EXPECT_EQ(RTP_WireSize(full.packet), 92u);
    EXPECT_FALSE(RTP_CopyPacket(copy, full.packet, false));
    EXPECT_EQ(copy.packetSize, 91u);

    copy.packetSize = 92;
    ASSERT_TRUE(RTP_CopyPacket(copy, full.packet, false));
    EXPECT_EQ(copy.payload - copy.buffer, 84);
    EXPECT_EQ(copy.packetSize, 92u);
    EXPECT_EQ(copy.extSize, 8);
    EXPECT_EQ(std::memcmp(copy.buffer + 76, full.extension.data(), 8), 0);
    EXPECT_EQ(std::memcmp(copy.payload, full.payload.data(), 5), 0);
    EXPECT_EQ(buffer.back(), 3);
    EXPECT_EQ(copy.csrcSources[14], 77u);
    EXPECT_EQ(copy.nackTime, 5u);
}

TEST(CopyPacket, CopiesUserDataOnlyWhenAskedAndWhenItFits) {
    std::array<uint8_t, 4> from{1, 2, 3, 4}, to{};
    std::array<uint8_t, 24> buffer;
    RTP_Packet source, copy;
    source.userData = from.data();
    source.userDataSize = 4;
    source.isFec = 1;
    source.csrcCount = 3;
    copy.buffer = buffer.data();
    copy.packetSize = 24;
    copy.userData = to.data();
    copy.userDataSize = 3;
    // The packet itself fits into 24 bytes; the room of 3 for 4 bytes of user data is what fails
    // the copy.
    EXPECT_FALSE(RTP_CopyPacket(copy, source, true));
    copy.userDataSize = 4;
    ASSERT_TRUE(RTP_CopyPacket(copy, source, true));
    EXPECT_EQ(to, from);
    EXPECT_EQ(copy.payload, buffer.data() + 24);  // parity packets have no contributing sources
}

namespace {

struct RingQueue : testing::Test {
    tBlockPool pool{4000};
    std::vector<uint16_t> Order(const tRingQueue& ring) {
        std::vector<uint16_t> order;
        for (uint32_t i = 0; i < ring.Size(); ++i) order.push_back(ring[i]->sequence);
        return order;
    }
    tPooledPacket Packet(uint16_t sequence) {
        RTP_Packet packet;
        packet.sequence = sequence;
        return CopyToPool(pool, packet);
    }
};

}  // namespace

TEST_F(RingQueue, KeepsPacketsInTheOrderOfTheirWrappingNumbers) {
    tRingQueue ring(4);
    EXPECT_EQ(ring.Pop(), nullptr);
    for (int turn = 0; turn < 5; ++turn) {  // the ring itself wraps too
        for (const uint16_t sequence : {65535, 1, 0, 65534}) {
            EXPECT_TRUE(ring.PushSorted(Packet(sequence)));
        }
        // The ring is full with four packets, so even a new number is refused.
        EXPECT_FALSE(ring.PushSorted(Packet(2)));
        EXPECT_THAT(Order(ring), ElementsAre(65534, 65535, 0, 1));
        EXPECT_EQ(ring.LastInSequence()->sequence, 1);
        EXPECT_EQ(ring.Pop()->sequence, 65534);
        EXPECT_FALSE(ring.PushSorted(Packet(0)));  // it is there already
        EXPECT_TRUE(ring.PushSorted(Packet(3)));
        // 2 is missing between 1 and 3, so the unbroken run still ends at 1.
        EXPECT_EQ(ring.LastInSequence()->sequence, 1);
        for (int i = 0; i < 4; ++i) ring.Pop();
        EXPECT_TRUE(ring.IsEmpty());
    }
}

TEST_F(RingQueue, OverwritesTheOldest) {
    tRingQueue ring(2);
    // 5 and 3 fill the ring, then 4 drives out 3: the oldest is the one with the lowest number,
    // not the one that came first.
    for (const uint16_t sequence : {5, 3, 4}) EXPECT_TRUE(ring.PushOverwrite(Packet(sequence)));
    EXPECT_THAT(Order(ring), ElementsAre(4, 5));
}
