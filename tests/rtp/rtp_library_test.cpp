/*
 * Drives a multi-session with one channel through hand-made RTP and RTCP datagrams and compares
 * its counts, reports, timing and error codes with worked values. The fixture is also the
 * session's callback object: an unknown source in a datagram leads to OnNewSource, which adds a
 * peer, and from then on the channel keeps a link with that peer's statistics. Time is the plain
 * member now, which a test moves on by hand and passes to each call. The unpacking helpers leave
 * their results in packet and records, which the next call overwrites.
 */
#include "rtp/rtp_library.h"

#include <gmock/gmock.h>

#include "rtp/session_end.h"

using testing::ElementsAre;

namespace {

constexpr RTP_Address At(uint32_t host, uint16_t port = 5000) {
    return {RTP_Address::kIPv4, port, host, {}};
}

// A channel whose peers are added as they are heard.
class RtpLibrary : public testing::Test, public RTP_Callbacks {
protected:
    RtpLibrary() {
        params.flags = RTP_ChannelParams::kPayloadMap | RTP_ChannelParams::kCname;
        params.payloadMap = &map;
        params.texts[0] = "me";
        EXPECT_EQ(RTP_MultiSessionAddChannel(*session, params, now, channel), RTP_Error::Ok);
    }

    // Runs inside the unpacking call. The flag says whether the address was learnt from RTP or
    // from RTCP, and the returned id is the one that later appears as packet.source.
    uint32_t OnNewSource(RTP_Channel&, const RTP_SourceInfo& source) override {
        RTP_PeerParams peer;
        peer.flags = source.fromRtp ? RTP_PeerParams::kRtpAddress : RTP_PeerParams::kRtcpAddress;
        peer.rtpAddress = peer.rtcpAddress = source.address;
        peer.payloadMap = &map;
        uint32_t id = 0;
        EXPECT_EQ(RTP_MultiSessionAddPeer(*session, peer, id), RTP_Error::Ok);
        return id;
    }
    void OnSsrcCollision(RTP_Channel&, uint32_t, uint32_t) override {}
    bool CountsInStatistics(const RTP_Packet&) override { return true; }

    // Builds the fixed 12-byte header and one byte of payload. The SSRC serves as the host address
    // too, so each source has an address of its own. The bytes are kept in a member because packet
    // points into them after the return.
    RTP_Error Receive(uint32_t ssrc, uint16_t sequence, uint32_t timestamp = 0, uint8_t type = 18) {
        datagram = Bytes{0x80, type, uint8_t(sequence >> 8), uint8_t(sequence)} + Big32(timestamp) +
                   Big32(ssrc) + Bytes{1};
        return Unpack(datagram, ssrc);
    }
    RTP_Error Unpack(Bytes& bytes, uint32_t host) {
        packet = {};
        packet.buffer = bytes.data();
        packet.packetSize = static_cast<uint32_t>(bytes.size());
        return RTP_MultiSessionUnpack(*channel, packet, At(host), now);
    }
    RTP_Error UnpackRtcp(const Bytes& bytes, uint32_t host) {
        uint32_t count = 0;
        // Counting comes first, since the records must be sized before they are filled. A datagram
        // that fails here never reaches the unpacking, so an expected error may come from either
        // call.
        const RTP_Error error = RTCP_MultiSessionCalcPacketsInBuffer(bytes, count);
        if (error != RTP_Error::Ok) return error;
        records.resize(count);
        return RTCP_MultiSessionUnpack(*channel, bytes, records, At(host), now);
    }
    // The report that is ready now.
    const RTCP_Packet& Report() {
        // The result refers into records, so the next Report or UnpackRtcp replaces it.
        records.resize(3);
        uint32_t count = 0;
        EXPECT_EQ(RTCP_MultiSessionGetReadyPackets(*channel, records, count, now), RTP_Error::Ok);
        return records[0];
    }

    uint32_t now = 1000;
    // Declared before the session, and so destroyed after it, because the channel and the peers
    // are given its address.
    const tPayloadMap map = BuildPayloadTypeMap(true, true);
    std::unique_ptr<RTP_MultiSession> session = RTP_MultiSessionCreate(this, true);
    RTP_ChannelParams params;
    RTP_Channel* channel = nullptr;
    Bytes datagram;
    RTP_Packet packet;
    std::vector<RTCP_Packet> records;
};

TEST_F(RtpLibrary, CountsSequenceNumbers) {
    struct Case {
        const char* what;
        std::vector<uint16_t> sequences;
        uint32_t highest;
        int32_t lost;
        uint8_t fraction;
        uint8_t type = 18;
    };
    // Lost is the expected count minus the received one, and the fraction is lost * 256 /
    // expected, rounded down. From 65534 to 0x10001 are 4 packets, of which 3 came: 1 * 256 / 4 =
    // 64. For 1 to 10 with 7 received it is 3 * 256 / 10 = 76. Duplicates count as received, so
    // lost can be negative, but the fraction then stays 0. A single jump counts as received
    // without moving the highest number; a second packet in a row after it starts the count
    // afresh.
    const Case cases[] = {
        {"over the end of the count", {65534, 65535, 1}, 0x10001, 1, 64},
        {"duplicates", {10, 10, 11, 11, 12}, 12, -2, 0},
        {"late", {10, 12, 11}, 12, 0, 0},
        {"3 of 10 lost", {1, 2, 3, 4, 5, 6, 10}, 10, 3, 76},
        {"a jump that doesn't go on", {100, 5000, 101}, 101, -1, 0},
        {"a jump that goes on", {100, 5000, 5001, 5002}, 5002, 0, 0},
        {"only reports of rates", {7, 8}, 0, 0, 0, 124},
    };
    uint32_t ssrc = 0x1000;
    for (const Case& c : cases) {
        ++ssrc;
        for (uint16_t sequence : c.sequences)
            ASSERT_EQ(Receive(ssrc, sequence, 0, c.type), RTP_Error::Ok);
        const RTCP_Packet& report = Report();
        // Sources of the earlier cases are still known, yet there is one block: a source is
        // reported only if it was heard since the last report.
        ASSERT_EQ(report.reports.size(), 1u) << c.what;
        EXPECT_EQ(report.reports[0].ssrc, ssrc) << c.what;
        EXPECT_EQ(report.reports[0].highestSequence, c.highest) << c.what;
        EXPECT_EQ(report.reports[0].lost, c.lost) << c.what;
        EXPECT_EQ(report.reports[0].fractionLost, c.fraction) << c.what;
    }
}

TEST_F(RtpLibrary, KeysBetweenVoicePacketsAreNotLost) {
    constexpr uint8_t kKeys = 101;
    for (uint16_t sequence = 1; sequence <= 9; ++sequence) {
        const bool isKey = sequence >= 4 && sequence <= 6;
        // The three key packets take sequence numbers 4 to 6 but repeat timestamp 480, that of
        // voice packet 3. They must count as received, or 3 would be lost, yet stay out of the
        // jitter, since their timestamp stands still while 20 ms pass for each.
        ASSERT_EQ(Receive(7, sequence, isKey ? 480 : sequence * 160, isKey ? kKeys : 18),
                  RTP_Error::Ok);
        now += 20;
    }
    const RTCP_Packet& report = Report();
    ASSERT_EQ(report.reports.size(), 1u);
    EXPECT_EQ(report.reports[0].lost, 0);
    EXPECT_EQ(report.reports[0].jitter, 0u);
}

TEST_F(RtpLibrary, ExtendsTimestampsOverWrapsAndPauses) {
    const auto at = [&](uint32_t timestamp) {
        EXPECT_EQ(Receive(7, 1, timestamp), RTP_Error::Ok);
        return packet.mediaTimestamp;
    };
    EXPECT_EQ(at(0xFFFFFFA0), 0xFFFFFFA0u);
    // 0x40 is 160 ticks past 0xFFFFFFA0, so the 32-bit value has wrapped and the extended one
    // carries into bit 32.
    EXPECT_EQ(at(0x40), 0x100000040u);
    now += 10000;
    // At 8 ticks a millisecond, a pause of 10000 ms explains a step of 80000. The same step again
    // without any time passing doesn't fit the clock, so the upper half is dropped.
    EXPECT_EQ(at(0x40 + 80000), 0x100000040u + 80000);  // as long as it took
    EXPECT_EQ(at(0x40 + 160000), 0x40u + 160000);       // a new beginning
}

TEST_F(RtpLibrary, TiesTimestampsToTheSendersClock) {
    // NTP 100.5 s is timestamp 8000.
    const Bytes report = FromHex("80 C8 00 06 00 00 00 07 00 00 00 64 80 00 00 00 00 00 1F 40") +
                         FromHex("00 00 00 00 00 00 00 00");
    ASSERT_EQ(UnpackRtcp(report, 7), RTP_Error::Ok);
    // 4000 is 4000 ticks, or half a second, before the report's 8000, which gives 100.0 s; NTP
    // keeps whole seconds in the upper 32 bits.
    ASSERT_EQ(Receive(7, 1, 4000), RTP_Error::Ok);
    EXPECT_EQ(packet.hasWallClock, 1);
    EXPECT_EQ(packet.wallClock, 100ull << 32);
    // The media moves on by 80000 ticks, in step with the clock, but the sender's report is now
    // more than 10 s old and no longer gives a wall clock time.
    now += 10001;
    ASSERT_EQ(Receive(7, 2, 84000), RTP_Error::Ok);
    EXPECT_EQ(packet.hasWallClock, 0);
}

TEST_F(RtpLibrary, RefusesMalformedPackets) {
    struct Case {
        const char* what;
        const char* bytes;
        RTP_Error error;
        uint32_t payloadSize;
    };
    // The last byte of a padded packet is its padding count, itself included. With 05 00 02 two
    // bytes go and one is left; a count of 0 is tolerated and removes nothing; 4 is more than the
    // two bytes there are. Extension lengths are in words of 4 bytes, so 0x4000 means 65536 bytes,
    // which would become 0 in a 16-bit size and then pass the bounds check.
    const Case cases[] = {
        {"too short", "80 12 00 00 00 00 00 00 00 00 00", RTP_Error::InvalidPacket, 0},
        {"version 1", "40 12 00 00 00 00 00 00 00 00 00 07", RTP_Error::InvalidPacket, 0},
        {"no payload", "80 12 00 00 00 00 00 00 00 00 00 07", RTP_Error::Ok, 0},
        {"unmapped type", "80 63 00 00 00 00 00 00 00 00 00 07", RTP_Error::UnknownPayloadType, 0},
        {"CSRC missing", "81 12 00 00 00 00 00 00 00 00 00 07", RTP_Error::InvalidPacket, 0},
        {"padding 0", "A0 12 00 00 00 00 00 00 00 00 00 07 05 00", RTP_Error::Ok, 2},
        {"padding 2", "A0 12 00 00 00 00 00 00 00 00 00 07 05 00 02", RTP_Error::Ok, 1},
        {"too much padding", "A0 12 00 00 00 00 00 00 00 00 00 07 05 04", RTP_Error::InvalidPacket,
         0},
        {"extension", "90 12 00 00 00 00 00 00 00 00 00 07 AB CD 00 01 01 02 03 04 05",
         RTP_Error::Ok, 1},
        {"half an extension", "90 12 00 00 00 00 00 00 00 00 00 07 AB CD", RTP_Error::InvalidPacket,
         0},
        {"extension of 64 KB", "90 12 00 00 00 00 00 00 00 00 00 07 00 00 40 00",
         RTP_Error::InvalidPacket, 0},
        {"half a parity header",
         "80 7D 00 00 00 00 00 00 00 00 00 07 00 00 00 00 00 00 00 00 00 00 00",
         RTP_Error::InvalidPacket, 0},
    };
    for (const Case& c : cases) {
        Bytes bytes = FromHex(c.bytes);
        EXPECT_EQ(Unpack(bytes, 7), c.error) << c.what;
        if (c.error == RTP_Error::Ok) {
            EXPECT_EQ(packet.payloadSize, c.payloadSize) << c.what;
        }
    }
}

TEST_F(RtpLibrary, RefusesMalformedReports) {
    struct Case {
        const char* what;
        const char* bytes;
        RTP_Error error;
    };
    // The length field holds the words of 4 bytes after the first, so 00 01 means 8 bytes. A
    // datagram must begin with a report, except that an APP packet may come alone. Only the last
    // packet may be padded, by a multiple of 4 that fits behind its header. Item kinds and packet
    // types that aren't known are skipped and must not fail the datagram, while a length that
    // reaches past its packet must.
    const Case cases[] = {
        {"alone", "80 C9 00 01 00 00 00 07", RTP_Error::Ok},
        {"SDES first", "80 CA 00 00", RTP_Error::InvalidPacket},
        {"APP alone", "80 CC 00 02 00 00 00 07 41 42 43 44", RTP_Error::Ok},
        {"APP, then more", "80 CC 00 02 00 00 00 07 41 42 43 44 80 C9 00 01 00 00 00 07",
         RTP_Error::InvalidPacket},
        {"padded inside", "A0 C9 00 02 00 00 00 07 00 00 00 04 80 C9 00 01 00 00 00 07",
         RTP_Error::InvalidPacket},
        {"padded by 4", "A0 C9 00 02 00 00 00 07 00 00 00 04", RTP_Error::Ok},
        {"padded by 3", "A0 C9 00 02 00 00 00 07 00 00 00 03", RTP_Error::InvalidPacket},
        {"padded by more than it has", "A0 C9 00 02 00 00 00 07 00 00 00 0C",
         RTP_Error::InvalidPacket},
        {"longer than the datagram", "80 C9 00 02 00 00 00 07", RTP_Error::InvalidPacket},
        {"block missing", "81 C9 00 01 00 00 00 07", RTP_Error::InvalidPacket},
        {"half a sender report", "80 C8 00 01 00 00 00 07", RTP_Error::InvalidPacket},
        {"open SDES item", "80 C9 00 01 00 00 00 07 81 CA 00 02 00 00 00 07 01 09 41 42",
         RTP_Error::InvalidPacket},
        {"SDES without end", "80 C9 00 01 00 00 00 07 81 CA 00 02 00 00 00 07 01 02 41 42",
         RTP_Error::InvalidPacket},
        {"SDES item of a newer kind", "80 C9 00 01 00 00 00 07 81 CA 00 02 00 00 00 07 0F 01 30 00",
         RTP_Error::Ok},
        {"PRIV with a longer prefix",
         "80 C9 00 01 00 00 00 07 81 CA 00 03 00 00 00 07 08 02 02 42 00 00 00 00",
         RTP_Error::InvalidPacket},
        {"PRIV without prefix length",
         "80 C9 00 01 00 00 00 07 81 CA 00 02 00 00 00 07 08 00 00 00", RTP_Error::InvalidPacket},
        {"BYE reason", "80 C9 00 01 00 00 00 07 81 CB 00 02 00 00 00 09 02 41 42 00",
         RTP_Error::Ok},
        {"BYE with a longer reason", "80 C9 00 01 00 00 00 07 81 CB 00 02 00 00 00 09 04 41 42 43",
         RTP_Error::InvalidPacket},
        {"NACK without media", "80 C9 00 01 00 00 00 07 81 CD 00 01 00 00 00 07",
         RTP_Error::InvalidPacket},
        {"unknown type", "80 C9 00 01 00 00 00 07 80 D0 00 00", RTP_Error::Ok},
    };
    for (const Case& c : cases) EXPECT_EQ(UnpackRtcp(FromHex(c.bytes), 7), c.error) << c.what;

    // 0x16F is 367, and (367 + 1) * 4 = 1472, the longest datagram taken. One byte more is refused
    // as a bad argument and not as a bad packet.
    Bytes longest = FromHex("80 C9 01 6F 00 00 00 07");
    longest.resize(1472);
    EXPECT_EQ(UnpackRtcp(longest, 7), RTP_Error::Ok);
    longest.push_back(0);
    EXPECT_EQ(UnpackRtcp(longest, 7), RTP_Error::InvalidArgument);
}

TEST_F(RtpLibrary, WritesWhatItReads) {
    // The channel's own SSRC doesn't appear in the bytes below: the packets go out under the
    // senderSsrc of the records.
    channel->ssrc = 0x01020304;
    records.resize(3);
    records[0].type = RTCP_Packet::kReceiverReport;
    records[0].senderSsrc = 7;
    // The members aren't in wire order: the last two, lost -2 and fraction 3, are written first
    // after the SSRC, as 03 FF FF FE, with lost as a signed 24-bit number.
    records[0].reports.push_back({5, 0, 0x10002, 9, 8, 7, -2, 3});
    records[1].type = RTCP_Packet::kSdes;
    records[1].items = {
        {SdesType::Name, "N", {}}, {SdesType::Priv, "xyz", "ab"}, {SdesType::Cname, "c", {}}};
    records[1].chunks = {{7, 0, 0, 3}};
    records[2].type = RTCP_Packet::kBye;
    records[2].byes = {{7, 0}};
    const Bytes reason{'g', 'o', 'n', 'e'};
    records[2].data = reason;
    // Padding is rounded up to whole words, so 5 becomes 8, and the last byte on the wire says 08.
    records[2].padding = 5;
    Bytes out(1472);
    uint32_t size = 0;
    ASSERT_EQ(RTCP_MultiSessionPack(*channel, records, out, size, now), RTP_Error::Ok);
    out.resize(size);
    EXPECT_EQ(out,
              FromHex("81 C9 00 07 00 00 00 07 00 00 00 05 03 FF FF FE 00 01 00 02 00 00 00 09 "
                      "00 00 00 08 00 00 00 07 "
                      "81 CA 00 05 00 00 00 07 02 01 4E 08 06 02 61 62 78 79 7A 01 01 63 00 00 "
                      "A1 CB 00 05 00 00 00 07 04 67 6F 6E 65 00 00 00 00 00 00 00 00 00 00 08"));

    // Nobody but the source says goodbye for it, so the parser sees it leave.
    ASSERT_EQ(UnpackRtcp(out, 7), RTP_Error::Ok);
    EXPECT_EQ(records[0].reports[0].lost, -2);
    ASSERT_EQ(records[1].items.size(), 3u);
    EXPECT_EQ(records[1].items[1].prefix, "ab");
    EXPECT_EQ(records[1].items[1].text, "xyz");
    // The CNAME "c" was in the same datagram, but the goodbye behind it clears what was learnt.
    EXPECT_EQ(channel->links.begin()->second.cname, "");  // it has left
    EXPECT_EQ(records[2].byes[0].source, records[0].sender);
    EXPECT_EQ(channel->Members(), 1u);
}

TEST_F(RtpLibrary, ReportsAtOnceAndThenInTurn) {
    // The starts lie around the places where a signed or unsigned 32-bit time turns over. Only
    // differences such as start + t - last are compared, as these stay right across the wrap.
    for (uint32_t start : {0u, 1u, 2900u, 0x7FFFFFFFu, 0x80000001u, 0xFFFFFFF0u}) {
        RTP_Channel* fresh = nullptr;
        ASSERT_EQ(RTP_MultiSessionAddChannel(*session, params, start, fresh), RTP_Error::Ok);
        EXPECT_TRUE(RTCP_MultiSessionIsReportDue(*fresh, start)) << start;
        uint32_t last = start;
        // A positive answer also sets the time of the next report. 20 intervals of at most 6300 ms
        // need 126000 ms, so the limit of 200000 only ends the loop when reports stop coming.
        for (uint32_t t = 100, reports = 0; reports < 20; t += 100) {
            ASSERT_LE(t, 200000u) << start;
            if (!RTCP_MultiSessionIsReportDue(*fresh, start + t)) continue;
            EXPECT_GE(start + t - last, 2000u);
            EXPECT_LE(start + t - last, 6300u);
            last = start + t;
            ++reports;
        }
    }
}

TEST_F(RtpLibrary, ReportsOnManySourcesInTurn) {
    for (uint32_t ssrc = 1; ssrc <= 40; ++ssrc) ASSERT_EQ(Receive(ssrc, 1), RTP_Error::Ok);
    // The count field has 5 bits, so one report holds 31 blocks at most. The other 9 of the 40
    // sources wait for the next one, which goes on at source 32.
    EXPECT_EQ(Report().reports.size(), 31u);
    const RTCP_Packet& rest = Report();
    ASSERT_EQ(rest.reports.size(), 9u);
    EXPECT_EQ(rest.reports[0].ssrc, 32u);
}

TEST_F(RtpLibrary, ForgetsSourcesThatFellSilent) {
    RTCP_MultiSessionIsReportDue(*channel, now);
    Receive(1, 1);
    Receive(2, 1, 0, 99);  // not understood, but there
    // The channel counts itself as a member, and a source whose payload type isn't mapped counts
    // too.
    EXPECT_EQ(channel->Members(), 3u);
    // 78 steps of 500 ms make 39 s in which source 2 says nothing, while source 1 stays both a
    // member and a sender.
    for (uint16_t sequence = 2; sequence < 80; ++sequence) {
        now += 500;
        Receive(1, sequence);
        RTCP_MultiSessionIsReportDue(*channel, now);
    }
    EXPECT_EQ(channel->Members(), 2u);
    EXPECT_EQ(channel->Senders(), 1u);
}

TEST_F(RtpLibrary, ReportsAgainSoonAfterAFloodOfStrangers) {
    RTCP_MultiSessionIsReportDue(*channel, now);
    for (uint32_t ssrc = 1; ssrc <= 3000; ++ssrc) Receive(ssrc, 1);
    now += 7000;
    // A channel on its own would have reported within 6300 ms, so 7000 ms without a report comes
    // from the number of members. Once they are gone the waiting time must shrink at once, and not
    // after the long interval has run out: a report is due within 4 * 500 ms.
    EXPECT_FALSE(RTCP_MultiSessionIsReportDue(*channel, now));  // so many share the bandwidth
    while (!session->peers.empty()) {
        RTP_MultiSessionDeletePeer(*session, session->peers.begin()->first);
    }
    bool due = false;
    for (int i = 0; i < 4 && !due; ++i) due = RTCP_MultiSessionIsReportDue(*channel, now += 500);
    EXPECT_TRUE(due);
}

TEST_F(RtpLibrary, ChecksWhatItIsGiven) {
    const auto add = [&](RTP_ChannelParams p) {
        RTP_Channel* out = nullptr;
        return RTP_MultiSessionAddChannel(*session, p, now, out);
    };
    EXPECT_EQ(add({}), RTP_Error::TooFewPeerInfo);
    RTP_ChannelParams bad = params;
    const tPayloadMap empty{};
    bad.payloadMap = &empty;
    EXPECT_EQ(add(bad), RTP_Error::InvalidArgument);
    bad = params;
    // A text's length is sent in one byte, so 255 is the limit. A private item has to hold both
    // its texts and one byte for the prefix length: 1 + 100 + 155 = 256 is too long, and 255 fits.
    bad.texts[0] = std::string(256, 'x');
    EXPECT_EQ(add(bad), RTP_Error::InvalidArgument);
    bad = params;
    bad.flags |= RTP_ChannelParams::kPriv;
    bad.texts[7] = std::string(100, 'x');
    bad.texts[8] = std::string(155, 'x');
    EXPECT_EQ(add(bad), RTP_Error::InvalidArgument);
    bad.texts[8].pop_back();
    EXPECT_EQ(add(bad), RTP_Error::Ok);

    Receive(5, 1);
    // The session still has a channel and a peer, and it refuses to be deleted before these are.
    EXPECT_EQ(RTP_MultiSessionDelete(session), RTP_Error::NeedCleanup);
    RTP_ChannelParams taken = params;
    taken.flags |= RTP_ChannelParams::kSsrc;
    taken.ssrc = 5;
    EXPECT_EQ(RTP_MultiSessionSetChannelParams(*channel, taken), RTP_Error::SsrcExists);

    std::array<uint8_t, 100> buffer{};
    RTP_Packet out;
    out.buffer = buffer.data();
    out.codecType = CT_G729;
    // The tests below leave earlier faults in place, so the codes also show the order of the
    // checks: an unknown codec is reported before 16 sources, and those before an extension of 6
    // bytes.
    const auto pack = [&] { return RTP_MultiSessionPack(*channel, out, now); };
    EXPECT_EQ(pack(), RTP_Error::InvalidArgument);  // from nobody
    out.source = channel->id;
    out.csrcCount = 1;
    // Contributing sources are given as ids, not as SSRCs. The id is looked up and the SSRC 5
    // written instead, whose last byte is buffer[15], right behind the 12-byte header and the
    // first three.
    out.csrcSources[0] = packet.source + 1;
    EXPECT_EQ(pack(), RTP_Error::InvalidPeer);
    out.csrcSources[0] = packet.source;
    EXPECT_EQ(pack(), RTP_Error::Ok);
    EXPECT_EQ(buffer[15], 5);
    out.hasExtension = 1;
    out.extSize = 6;
    EXPECT_EQ(pack(), RTP_Error::ExtensionNotAligned);
    out.csrcCount = 16;
    EXPECT_EQ(pack(), RTP_Error::InvalidArgument);
    out.codecType = CT_USER;
    EXPECT_EQ(pack(), RTP_Error::UnknownPayloadHandler);

    // On behalf of a peer: with its SSRC, and not counted as our own.
    out = {};
    out.buffer = buffer.data();
    out.codecType = CT_G729;
    out.source = packet.source;
    EXPECT_EQ(pack(), RTP_Error::Ok);
    EXPECT_EQ(buffer[11], 5);
    // The one packet counted is the earlier one from the channel's own id.
    EXPECT_EQ(channel->packetsSent, 1u);
}

TEST_F(RtpLibrary, JoinsEachChannelWithEachPeer) {
    Receive(5, 1);
    RTP_Channel* second = nullptr;
    ASSERT_EQ(RTP_MultiSessionAddChannel(*session, params, now, second), RTP_Error::Ok);
    EXPECT_EQ(second->links.size(), 1u);
    RTP_Channel* third = nullptr;
    const uint32_t known[] = {packet.source};
    // A new channel is linked with the peers that exist already, except those named in the last
    // argument.
    ASSERT_EQ(RTP_MultiSessionAddChannel(*session, params, now, third, known), RTP_Error::Ok);
    EXPECT_EQ(third->links.size(), 0u);
    EXPECT_EQ(RTP_MultiSessionDeletePeer(*session, packet.source), RTP_Error::Ok);
    EXPECT_EQ(second->links.size(), 0u);
    EXPECT_EQ(channel->Members(), 1u);
}

}  // namespace
