/*
 * Sends H.264 units through the RTP packer and back through the unpacker and checks sizes, header
 * bytes and the restored stream. Unit builds a recognisable unit, TakeAll empties a packer while
 * it tests the packer's size and end queries, and Unpack turns one payload back into a byte
 * stream. Other cases feed handwritten and random payloads to the unpacker alone.
 */
#include <gtest/gtest.h>

#include <random>

#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/h264/packets/rtp_packetizer.h"

namespace {

using tBytes = std::vector<uint8_t>;
using tResult = h264_rtp_pack_result;

tBytes Unit(uint8_t header, size_t size) {
    tBytes unit = {0, 0, 0, 1, header};
    // The size counts the header byte but not the start code, so 100 gives 104 bytes.
    unit.resize(4 + size);
    // Never a start code.
    for (size_t i = 5; i < unit.size(); ++i) unit[i] = uint8_t(1 + i % 250);
    return unit;
}

std::vector<tBytes> TakeAll(h264_rtp_packer& packer) {
    std::vector<tBytes> packets;
    while (const uint32_t size = h264_rtp_pack_next_size(packer)) {
        // Asked before the packet is taken and compared below with what is really left.
        const bool is_last = h264_rtp_pack_is_last(packer);
        tBytes packet(size);
        // A buffer one byte short yields 0 and must leave the packet in place, as the next call
        // still gets it whole.
        EXPECT_EQ(h264_rtp_pack_get(packer, std::span(packet).first(size - 1)), 0u) << "no room";
        EXPECT_EQ(h264_rtp_pack_get(packer, packet), size);
        packets.push_back(packet);
        EXPECT_EQ(is_last, h264_rtp_pack_next_size(packer) == 0);
    }
    return packets;
}

tBytes Unpack(const tBytes& payload) {
    // Relies on h264_rtp_unpack_size being exact: Unpack also checks that as many bytes are
    // written.
    tBytes out(h264_rtp_unpack_size(payload));
    EXPECT_EQ(h264_rtp_unpack(out, payload), out.size());
    return out;
}

}  // namespace

TEST(RtpPackets, AUnitIsSentWholeOrInFragments) {
    const struct {
        size_t unit;
        uint32_t flags;
        std::vector<size_t> packets;
    } cases[] = {
        {1399, kRtpPackFragment, {1399}},
        {1400, kRtpPackFragment, {1400, 3}},
        {3000, kRtpPackFragment, {1400, 1400, 205}},
        {3000, kRtpPackOversize, {3000}},
        {100, kRtpPackFragment | kRtpPackAggregate, {100}},
        {3000, 0, {}},
    };
    for (const auto& [size, flags, expected] : cases) {
        const auto packer = h264_rtp_pack_create(1410, 10, flags);
        const tBytes unit = Unit(0x65, size);
        h264_rtp_pack_add(*packer, unit, 1);
        const auto packets = TakeAll(*packer);
        ASSERT_EQ(packets.size(), expected.size()) << size;
        tBytes stream;
        for (size_t i = 0; i < packets.size(); ++i) {
            EXPECT_EQ(packets[i].size(), expected[i]);
            EXPECT_EQ(h264_rtp_begins_stream(packets[i]), i == 0);
            EXPECT_TRUE(h264_rtp_is_reference(packets[i]));
            const tBytes part = Unpack(packets[i]);
            stream.insert(stream.end(), part.begin(), part.end());
        }
        EXPECT_EQ(stream, packets.empty() ? tBytes{} : unit);
    }
    const auto packer = h264_rtp_pack_create(1400, 0, kRtpPackFragment);
    // The header 0x01 has zero in its two reference bits, unlike 0x65 above, and the fragments
    // have to carry that on.
    const tBytes unneeded = Unit(0x01, 3000);
    h264_rtp_pack_add(*packer, unneeded, 1);
    for (const tBytes& packet : TakeAll(*packer)) EXPECT_FALSE(h264_rtp_is_reference(packet));
}

TEST(RtpPackets, FragmentsCarryTheirPlaceInTheUnit) {
    const auto packer = h264_rtp_pack_create(1400, 0, kRtpPackFragment);
    const tBytes unit = Unit(0x65, 3000);
    ASSERT_EQ(h264_rtp_pack_add(*packer, unit, 1), tResult::Ready);
    const auto packets = TakeAll(*packer);
    ASSERT_EQ(packets.size(), 3u);
    // The unit's type 5 with the start bit 0x80 on the first fragment, the end bit 0x40 on the
    // last and neither between. The byte before, 0x7C, joins the reference bits 0x60 with type 28,
    // a fragment.
    const uint8_t headers[3] = {0x85, 0x05, 0x45};
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(packets[i][0], 0x7C);
        EXPECT_EQ(packets[i][1], headers[i]);
    }
}

TEST(RtpPackets, SmallUnitsOfOnePictureTravelTogether) {
    const auto packer = h264_rtp_pack_create(1400, 0, kRtpPackFragment | kRtpPackAggregate);
    const tBytes first = Unit(0x21, 100), second = Unit(0x68, 50), large = Unit(0x61, 1300);
    EXPECT_EQ(h264_rtp_pack_add(*packer, first, 1), tResult::Open);
    EXPECT_EQ(h264_rtp_pack_add(*packer, second, 1), tResult::Open);
    // Adding it would make 155 + 2 + 1300 = 1457 bytes, above 1400. The next unit would fit but
    // belongs to another picture. Pending means that the unit was not taken: the single packet
    // below holds just the first two, so a caller has to drain the packer and add the unit again.
    EXPECT_EQ(h264_rtp_pack_add(*packer, large, 1), tResult::Pending);
    EXPECT_EQ(h264_rtp_pack_add(*packer, second, 2), tResult::Pending);
    const auto packets = TakeAll(*packer);
    ASSERT_EQ(packets.size(), 1u);
    // One header byte, then two bytes of length before each unit: 1 + 2 + 100 + 2 + 50.
    EXPECT_EQ(packets[0].size(), 155u);
    // Type 24 with the higher reference bits of the two units, 0x60 from 0x68 rather than 0x20
    // from 0x21.
    EXPECT_EQ(packets[0][0], 0x60 | 24);
    tBytes both = first;
    both.insert(both.end(), second.begin(), second.end());
    EXPECT_EQ(Unpack(packets[0]), both);
}

TEST(RtpPackets, ANewSizeWaitsForThePendingUnit) {
    const auto packer = h264_rtp_pack_create(100, 0, kRtpPackFragment);
    const tBytes unit = Unit(0x65, 300);
    h264_rtp_pack_add(*packer, unit, 1);
    // Asks for 1 and gets 3, the least that holds two header bytes and one byte of the unit. The
    // pending unit still goes out by the old limit: 299 bytes at 98 each make 4 packets. The next
    // one needs 299.
    EXPECT_EQ(h264_rtp_pack_set_max_size(*packer, 1), 3u);
    EXPECT_EQ(TakeAll(*packer).size(), 4u);
    h264_rtp_pack_add(*packer, unit, 2);
    EXPECT_EQ(TakeAll(*packer).size(), 299u);
}

TEST(RtpPackets, UnpacksTheKindsThatOthersSend) {
    const struct {
        const char* name;
        tBytes payload, stream;
    } cases[] = {
        {"STAP-B", {25, 9, 9, 0, 2, 0x65, 7, 0, 1, 0x61}, {0, 0, 0, 1, 0x65, 7, 0, 0, 0, 1, 0x61}},
        {"MTAP16", {26, 9, 9, 0, 2, 1, 2, 3, 0x65, 7}, {0, 0, 0, 1, 0x65, 7}},
        {"MTAP24", {27, 9, 9, 0, 2, 1, 2, 3, 4, 0x65, 7}, {0, 0, 0, 1, 0x65, 7}},
        {"FU-B", {0x7D, 0x85, 9, 9, 7}, {0, 0, 0, 1, 0x65, 7}},
        {"truncated unit", {24, 0, 1, 0x61, 0, 9, 0x65}, {0, 0, 0, 1, 0x61}},
        {"empty and foreign units", {24, 0, 0, 0, 1, 30, 0, 1, 0x61}, {0, 0, 0, 1, 0x61}},
        {"unknown", {31, 1, 2, 3}, {}},
        {"one byte", {0x65}, {}},
    };
    for (const auto& [name, payload, stream] : cases) EXPECT_EQ(Unpack(payload), stream) << name;
}

// Under the address sanitizer this finds any read or write outside the buffers.
TEST(RtpPackets, SurvivesAnyPayload) {
    std::mt19937 random(7);
    for (int round = 0; round < 20000; ++round) {
        tBytes payload(random() % 40);
        // Three bytes in four are below 8, so that many length fields are small enough to fit and
        // the parser gets further than the first unit.
        for (uint8_t& byte : payload) byte = uint8_t(random() % 4 ? random() % 8 : random());
        if (!payload.empty()) payload[0] = uint8_t(random() % 8 ? 24 + random() % 6 : random());
        const tBytes exact(payload);  // no spare capacity behind it
        const size_t size = h264_rtp_unpack_size(exact);
        // The densest growth is an aggregated unit of one byte: 3 bytes in, 5 out with its start
        // code.
        EXPECT_LE(size, 5 * exact.size());
        tBytes out(size);
        EXPECT_EQ(h264_rtp_unpack(out, exact), size);
        // Too little room must give 0 rather than a part of the stream.
        EXPECT_EQ(h264_rtp_unpack(std::span(out).first(size / 2), exact), 0u);
        h264_rtp_begins_stream(exact);
    }
}
