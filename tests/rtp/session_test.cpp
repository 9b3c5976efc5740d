/*
 * Drives RTP sessions against one another on a clock that moves by hand, and checks what they
 * send, accept, report and forget. What an end sends piles up in its rtp and rtcp lists until
 * DeliverTo carries it to the other end, so a test can look at the bytes, change the time or lose
 * packets in between. Forged or rare packets are written out in hex and handed in through Receive
 * and ReceiveRtcp with a chosen source address. Meet comes first where both sides must already
 * know each other, and Run lets time pass in small steps with reports flowing both ways.
 */
#include "rtp/session.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "base/big_endian.h"
#include "base/ntp_time.h"
#include "base/owed_calls.h"
#include "rtp/app_check_code.h"
#include "rtp/session_end.h"
#include "rtp/test_cipher.h"
#include "support/allocation_counter.h"
#include "support/temporary_folder.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr uint32_t kHostA = 0x0A000001;
constexpr uint32_t kHostB = 0x0A000002;
constexpr uint32_t kStranger = 0x0A0000FF;

class SessionTest : public testing::Test {
protected:
    void Meet() {  // each hears the other once
        // A failed ASSERT leaves Meet alone, not the test that called it. Afterwards each side has
        // one peer; the media lists are emptied, but peersAdded keeps its entry, which some tests
        // compare or pass on later.
        ASSERT_TRUE(a.Send(CT_G729, 1, 0, {1}));
        ASSERT_TRUE(b.Send(CT_G729, 1, 0, {1}));
        ASSERT_EQ(a.DeliverTo(b), 1u);
        ASSERT_EQ(b.DeliverTo(a), 1u);
        a.media.clear();
        b.media.clear();
    }
    // Time passes in steps of 10 ms, with what is sent on the way.
    void Run(uint32_t ms) {
        // A time that is no multiple of 10 is rounded up to the next step. Both sessions do their
        // work before delivery, so a report made in this step arrives in this step.
        for (uint32_t t = 0; t < ms; t += 10) {
            clock.Advance(10);
            a.session.Process();
            b.session.Process();
            a.DeliverTo(b);
            b.DeliverTo(a);
        }
    }
    // The bytes come by value, so a test can hand in the same constant many times, whatever the
    // session does with its buffer.
    static bool Receive(SessionEnd& end, uint32_t host, Bytes rtp) {
        return end.session.ReceiveRtp({RTP_Address::kIPv4, 5000, host, {}}, rtp);
    }
    // Reports come from the port one above that of the media, as is usual for RTCP.
    static bool ReceiveRtcp(SessionEnd& end, uint32_t host, Bytes rtcp) {
        return end.session.ReceiveRtcp({RTP_Address::kIPv4, 5001, host, {}}, rtcp);
    }

    // Must stand before the two ends: they are built with it, and members are destroyed in reverse
    // order, so it also outlives them.
    ManualClock clock;
    SessionEnd a{clock, 1, kHostA};
    SessionEnd b{clock, 2, kHostB};
    // Read once at construction. After a collision the session's SSRC differs from this constant,
    // which is how tests name the old one.
    const uint32_t ssrcA = a.session.GetSSRC();
    const uint32_t ssrcB = b.session.GetSSRC();
};

TEST_F(SessionTest, CarriesMediaWithTheCodecsClock) {
    // This codec's RTP clock runs at twice the media clock: 160 goes out as 320, which is 0x140 in
    // the header, and the receiver halves it again. 0x78 is payload type 120.
    ASSERT_TRUE(a.Send(CT_ZANT_V2_5, 7, 160, {1, 2, 3}));
    EXPECT_THAT(a.rtp,
                ElementsAre(FromHex("80 78 00 07 00 00 01 40") + Big32(ssrcA) + Bytes{1, 2, 3}));

    EXPECT_EQ(a.DeliverTo(b), 1u);
    ASSERT_EQ(b.media.size(), 1u);
    EXPECT_EQ(b.media[0].codecType, CT_ZANT_V2_5);
    EXPECT_EQ(b.media[0].sequence, 7);
    EXPECT_EQ(b.media[0].mediaTimestamp, 160u);
    EXPECT_EQ(b.media[0].payload, (Bytes{1, 2, 3}));
    EXPECT_THAT(b.peersAdded, ElementsAre(b.media[0].peer));
    EXPECT_EQ(b.session.GetPeerSSRC(b.media[0].peer), ssrcA);
    // The handle and the SSRC must lead to each other, since the application holds handles and
    // packets carry SSRCs.
    EXPECT_EQ(b.session.FindPeerBySSRC(ssrcA), b.media[0].peer);
}

TEST_F(SessionTest, DropsPacketsThatNoCodecMakes) {
    const Bytes header = FromHex("80 12 00 01 00 00 00 00") + Big32(ssrcA);
    // The limit counts the payload without the 12 bytes of header: 8000 bytes pass, one more is
    // refused and never reaches the listener.
    EXPECT_TRUE(Receive(b, kHostA, header + Bytes(8000)));
    EXPECT_FALSE(Receive(b, kHostA, header + Bytes(8001)));
    EXPECT_EQ(b.media.size(), 1u);
}

TEST_F(SessionTest, CarriesAnApplicationsPackets) {
    struct Seen {
        int rtp = 0;
        int rtcp = 0;
    } seen;
    // Plain function pointers can't capture, so the counters travel as the context. The counts
    // matter as much as the contents: without them a handler that is never called would pass
    // unnoticed.
    const auto onRtp = [](void* context, uint32_t channel, uint32_t, const tZelAppRtp* packet) {
        ++static_cast<Seen*>(context)->rtp;
        EXPECT_EQ(tClientCallScope::Current(), ClientCall::Data);
        EXPECT_EQ(channel, 2u);
        EXPECT_EQ(packet->marker, 1);
        EXPECT_EQ(packet->payload_type, 96);
        EXPECT_EQ(packet->sequence, 0x1234);
        EXPECT_EQ(packet->rtp_time, 0x01020304u);
        ASSERT_EQ(packet->length, 4u);
        EXPECT_EQ(memcmp(packet->payload, "\xDE\xAD\xBE\xEF", 4), 0);
    };
    const auto onRtcp = [](void* context, uint32_t, uint32_t, const tZelAppRtcp* packet) {
        ++static_cast<Seen*>(context)->rtcp;
        EXPECT_EQ(packet->subtype, 5);
        EXPECT_EQ(std::string_view(packet->name, 4), "TEST");
        ASSERT_EQ(packet->length, 4u);
        EXPECT_EQ(memcmp(packet->data, "\1\2\3\4", 4), 0);
    };
    // The sender registers the type as well, since AppRtpSend refuses one that isn't registered,
    // as 97 shows below. Both ends share one counter, so a count of 1 also says that the sender
    // didn't hear itself.
    ASSERT_EQ(a.session.RegisterAppPayload(96, onRtp, &seen), 0u);
    ASSERT_EQ(b.session.RegisterAppPayload(96, onRtp, &seen), 0u);
    b.session.SetAppRtcpHandler(onRtcp, &seen);
    const tPayloadTypeItem named[] = {{CT_APPLICATION + 96, 96, 90000}};
    ASSERT_TRUE(a.session.SetPayloadTypes(named, named, 3));

    EXPECT_EQ(a.session.AppRtpSend({1, 96, 0x1234, 0x01020304, 4, "\xDE\xAD\xBE\xEF"}), 0u);
    EXPECT_EQ(a.session.AppRtcpSend({5, {'T', 'E', 'S', 'T'}, {}, 4, "\1\2\3\4"}), 0u);
    // 0xE0 is the marker bit 0x80 plus payload type 96. Sequence and timestamp go out just as the
    // application gave them.
    EXPECT_THAT(a.rtp, ElementsAre(FromHex("80 E0 12 34 01 02 03 04") + Big32(ssrcA) +
                                   FromHex("DE AD BE EF")));
    // 0x85 is version 2 with subtype 5, and 0xCC is type 204, APP. The length 3 counts 32-bit
    // words less one: 16 bytes are 4 words.
    EXPECT_THAT(a.rtcp, ElementsAre(FromHex("85 CC 00 03") + Big32(ssrcA) +
                                    FromHex("54 45 53 54 01 02 03 04")));
    EXPECT_EQ(a.DeliverTo(b), 2u);
    EXPECT_EQ(seen.rtp, 1);
    EXPECT_EQ(seen.rtcp, 1);

    const std::string big(1401, 'x');
    // 1400 bytes is the most an application may send in one packet. A null pointer is refused when
    // a length comes with it, an unregistered type even without data, and RTCP data must fill
    // whole 32-bit words, which 6 bytes don't.
    EXPECT_EQ(a.session.AppRtpSend({0, 96, 1, 0, 1401, big.data()}), 3u);
    EXPECT_EQ(a.session.AppRtpSend({0, 96, 1, 0, 1400, big.data()}), 0u);
    EXPECT_EQ(a.session.AppRtpSend({0, 96, 1, 0, 4, nullptr}), 3u);
    EXPECT_EQ(a.session.AppRtpSend({0, 97, 1, 0, 0, nullptr}), 14u);
    EXPECT_EQ(a.session.AppRtcpSend({5, {'T', 'E', 'S', 'T'}, {}, 6, "\1\2\3\4\5\6"}), 1u);
}

TEST_F(SessionTest, SaysGoodbye) {
    Meet();
    EXPECT_EQ(a.session.SendBye(), 0u);
    // The BYE travels behind an empty receiver report, because a compound RTCP packet has to begin
    // with a report. Both parts form one datagram, so one delivery is counted.
    EXPECT_THAT(a.rtcp, ElementsAre(FromHex("80 C9 00 01") + Big32(ssrcA) + FromHex("81 CB 00 01") +
                                    Big32(ssrcA)));
    EXPECT_EQ(a.DeliverTo(b), 1u);
    // The handle told at removal has to be the one told at arrival, or the application couldn't
    // tell who left.
    EXPECT_EQ(b.peersRemoved, b.peersAdded);
    EXPECT_THAT(b.removedSsrcs, ElementsAre(ssrcA));  // still known while the listener hears of it
    EXPECT_EQ(b.session.GetPeerCount(), 0u);

    // Its late packets don't bring it back; a second later it may return.
    a.Send(CT_G729, 2, 0, {1});
    EXPECT_EQ(a.DeliverTo(b), 0u);
    clock.Advance(1200);
    a.Send(CT_G729, 3, 0, {1});
    EXPECT_EQ(a.DeliverTo(b), 1u);
}

TEST_F(SessionTest, NobodyElseRemovesOrImpersonatesAPeer) {
    Meet();
    // Well formed and with the next sequence number, so the source address is all that gives it
    // away.
    const Bytes fakeMedia = FromHex("80 12 00 02 00 00 00 A0") + Big32(ssrcA) + Bytes{9};
    const Bytes fakeReport = FromHex("80 C9 00 01") + Big32(ssrcA);
    // The report at its head bears the sender's own SSRC, 0x11111111, and just the BYE names a.
    // Thus the packet as a whole may be accepted while its BYE must have no effect, which is why
    // the result isn't checked.
    const Bytes fakeBye = FromHex("80 C9 00 01 11 11 11 11 81 CB 00 01") + Big32(ssrcA);
    EXPECT_FALSE(Receive(b, kStranger, fakeMedia));
    // Also before its first report: the stranger must not become its reporter.
    EXPECT_FALSE(ReceiveRtcp(b, kStranger, fakeReport));
    ReceiveRtcp(b, kStranger, fakeBye);
    EXPECT_THAT(b.peersRemoved, IsEmpty());
    EXPECT_THAT(b.media, IsEmpty());

    // The real a must still be heard and still be able to leave, so the forgeries may not have
    // tied its SSRC to the stranger's address.
    a.Send(CT_G729, 2, 160, {1});
    a.session.SendBye();
    EXPECT_EQ(a.DeliverTo(b), 2u);
    EXPECT_EQ(b.peersRemoved.size(), 1u);
}

TEST_F(SessionTest, KnowsWhoIsHeardThroughAMixer) {
    constexpr uint32_t kMixer = 0x0A000010;
    // 0x82 announces two contributing sources behind the mixer's own SSRC 0x77: first a, then
    // 0x88. The last byte, 0x55, is the payload.
    const Bytes mixed =
        FromHex("82 12 00 01 00 00 00 00 00 00 00 77") + Big32(ssrcA) + FromHex("00 00 00 88 55");
    const auto mixerOf = [&](uint32_t ssrc) {
        // The mask says what is asked for. As the struct starts zeroed, 0 comes back for a peer
        // without a mixer.
        tZelSdesInfo info{};
        info.mask = ZEL_INFO_MIXER;
        b.session.GetPeerInfo(b.session.FindPeerBySSRC(ssrc), info);
        return info.mixer;
    };
    ASSERT_TRUE(Receive(b, kMixer, mixed));
    EXPECT_EQ(b.session.GetPeerCount(), 1u) << "one packet alone could name anybody";
    ASSERT_TRUE(Receive(b, kMixer, mixed));
    // The mixer and the two sources that it names twice.
    EXPECT_EQ(b.session.GetPeerCount(), 3u);
    EXPECT_EQ(mixerOf(ssrcA), b.session.FindPeerBySSRC(0x77));

    // Then it speaks for itself, and the mixer goes on naming it.
    a.Send(CT_G729, 1, 0, {1});
    // Media and a report, both from a's own address, end its tie to the mixer.
    a.session.SendIntraRequest();
    EXPECT_EQ(a.DeliverTo(b), 2u);
    EXPECT_EQ(mixerOf(ssrcA), 0u);
    EXPECT_TRUE(Receive(b, kMixer, mixed));
    EXPECT_EQ(mixerOf(ssrcA), b.session.FindPeerBySSRC(0x77));
    EXPECT_EQ(mixerOf(0x88), b.session.FindPeerBySSRC(0x77));

    // The mixer says goodbye for itself and for those who are only heard through it.
    EXPECT_TRUE(ReceiveRtcp(
        b, kMixer,
        FromHex("80 C9 00 01 00 00 00 77 83 CB 00 03 00 00 00 77 00 00 00 88") + Big32(ssrcA)));
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    EXPECT_NE(b.session.FindPeerBySSRC(ssrcA), 0u);
}

TEST_F(SessionTest, KeepsWhoMovesBehindAMixer) {
    Meet();
    // Without a transport a sends neither media nor reports, so from here on the mixer's list of
    // sources is the one sign of its life.
    a.session.SetTransport(nullptr, false);
    const Bytes mixed = FromHex("81 12 00 01 00 00 00 00 00 00 00 77") + Big32(ssrcA) + Bytes{1};
    for (int second = 0; second < 60; ++second) {
        // Time passes before the packet comes, so the peer must last through a full second of
        // silence in each round, and through a whole minute without a word of its own.
        Run(1000);
        EXPECT_TRUE(Receive(b, kStranger, mixed));
    }
    tZelSdesInfo info{};
    info.mask = ZEL_INFO_MIXER;
    EXPECT_EQ(b.session.GetPeerInfo(b.session.FindPeerBySSRC(ssrcA), info), 0u);
    EXPECT_EQ(info.mixer, b.session.FindPeerBySSRC(0x77));
    // Now the mixer is silent too, and both it and the peer that it named are forgotten.
    Run(40'000);
    EXPECT_EQ(b.session.GetPeerCount(), 0u);
}

TEST_F(SessionTest, HearsAMixerWhomeverItNames) {
    Meet();
    a.session.SendBye();
    a.DeliverTo(b);
    // A mixer may well name the listener itself and somebody who has just left. Neither may count
    // as an SSRC collision, bring the departed back, or cost the packet.
    const Bytes voice = FromHex("82 12 00 01 00 00 00 00 00 00 00 77");
    const Bytes report = FromHex("80 C9 00 01 00 00 00 77");
    const Bytes empty = FromHex("00 00 00 00");  // no items
    for (int i = 0; i < 10; ++i) {
        // Our SSRC is read anew in each round. Were it to change, the mixer would name the new one
        // and so could provoke the next change.
        const Bytes us = Big32(b.session.GetSSRC()), whoLeft = Big32(ssrcA);
        EXPECT_TRUE(Receive(b, kStranger, voice + us + whoLeft + Bytes{1})) << i;
        // 0x82 0xCA is an SDES packet with two chunks of 8 bytes each: an SSRC and four zero bytes
        // that end an empty list. With its header that makes 20 bytes, hence the length 4.
        EXPECT_TRUE(ReceiveRtcp(b, kStranger,
                                report + FromHex("82 CA 00 04") + us + empty + whoLeft + empty))
            << i;
    }
    EXPECT_EQ(b.session.GetSSRC(), ssrcB);
    // The one peer is the mixer.
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
}

TEST_F(SessionTest, HearsWhoComesBackAfterAnOutage) {
    const Bytes report = FromHex("80 C9 00 01") + Big32(ssrcA);
    const auto speaks = [&] { return a.Send(CT_G729, 1, 0, {1}) && a.DeliverTo(b) == 1; };
    const auto reports = [&] { return ReceiveRtcp(b, kHostA, report); };
    const auto pause = [&] {
        // 80 steps of 500 ms make 40 s. It must not be one jump: a session that wasn't processed
        // for long doesn't hold that time against its peers, as WhoStoodStillBlamesNobodyForIt
        // shows.
        for (int i = 0; i < 80; ++i) {
            clock.Advance(500);
            b.session.Process();
        }
        // 40 s would be enough to forget a peer, but the alarm threshold of 60 s keeps it.
        EXPECT_EQ(b.session.GetPeerCount(), 1u);
    };
    b.session.SetAlarmThresholds({.silenceMs = 60'000});  // until then he counts as there
    EXPECT_TRUE(speaks());
    pause();
    EXPECT_TRUE(reports());
    // The same again in the other order: first reports alone, then media after the pause.
    // Whichever kind came first must not shut out the other.
    b.session.Reset();
    EXPECT_TRUE(reports());
    pause();
    EXPECT_TRUE(speaks());

    // Routers may give reports another port at any time.
    Bytes again = report;
    EXPECT_TRUE(b.session.ReceiveRtcp({RTP_Address::kIPv4, 7777, kHostA, {}}, again));
}

TEST_F(SessionTest, TakesANewSsrcAfterACollision) {
    // Somebody else's packet bears b's own SSRC. b gives way and tells its listener the new
    // number, and the sender becomes a peer under the old one.
    const Bytes own = FromHex("80 12 00 01 00 00 00 00") + Big32(ssrcB) + Bytes{1};
    EXPECT_TRUE(Receive(b, kHostA, own));
    const uint32_t changed = b.session.GetSSRC();
    EXPECT_NE(changed, ssrcB);
    EXPECT_THAT(b.changedSsrcs, ElementsAre(changed));
    EXPECT_NE(b.session.FindPeerBySSRC(ssrcB), 0u);

    // What comes back from there is our own echo from now on.
    EXPECT_FALSE(
        Receive(b, kHostA, FromHex("80 12 00 01 00 00 00 00") + Big32(changed) + Bytes{1}));
    EXPECT_EQ(b.session.GetSSRC(), changed);

    // The next reports take leave of the old one.
    clock.Advance(500);
    b.session.Process();
    ASSERT_EQ(b.rtcp.size(), 1u);
    const Bytes bye = FromHex("81 CB 00 01") + Big32(ssrcB);
    // The BYE is looked for anywhere in the packet, since reports stand before it.
    EXPECT_NE(std::search(b.rtcp[0].begin(), b.rtcp[0].end(), bye.begin(), bye.end()),
              b.rtcp[0].end());
}

TEST_F(SessionTest, ReportsMeasureLossAndRoundTrip) {
    RTP_Packet packet;
    uint8_t payload = 0;
    packet.codecType = CT_G729;
    packet.payload = &payload;
    packet.payloadSize = 1;
    packet.hasWallClock = 1;
    // Number 4 is missing: five packets expected and four received, so one is lost. The clock
    // stands still meanwhile.
    for (uint16_t sequence : {1, 2, 3, 5}) {
        packet.sequence = sequence;
        packet.wallClock = MicrosecondsToNtp(clock.WallMicros());
        a.session.SendPacket(packet);
        a.DeliverTo(b);
    }
    clock.Advance(500);
    a.session.Process();
    tZelSenderReport own{};
    ASSERT_EQ(a.session.GetLastSenderReport(own), 0u);
    EXPECT_EQ(own.packets, 4u);
    // Bytes count payload alone, one for each packet, without headers.
    EXPECT_EQ(own.bytes, 4u);
    ASSERT_EQ(a.DeliverTo(b), 1u);

    // b holds the report for 100 ms, and the way back takes 150.
    clock.Advance(100);
    b.session.Process();
    clock.Advance(150);
    ASSERT_EQ(b.DeliverTo(a), 1u);
    const uint32_t peer = a.session.FindPeerBySSRC(ssrcB);
    tZelReceiverReport report{};
    // The last argument asks for what the peer reports about us; the second, used below, for what
    // we measured of the peer ourselves. Null stands for what isn't wanted.
    ASSERT_EQ(a.session.GetPeerReports(peer, nullptr, nullptr, &report), 0u);
    EXPECT_EQ(report.lost, 1u);
    // The share lost is given in 256ths: 256 / 5 = 51.
    EXPECT_EQ(report.fraction_lost, 256u / 5);
    EXPECT_EQ(report.highest_sequence, 5u);
    // Delays are in 1/65536 s. 100 ms are 6553.6, cut off to 6553 or 0x1999.
    EXPECT_EQ(report.delay, 0x1999u);
    // The answer comes 250 ms after the sender report, which is 16384 units. Less the 6553 that b
    // held it, 9831 remain. The exact 150 ms would be 9830.4; the rest comes from cutting off the
    // delay.
    EXPECT_EQ(report.round_trip, 9831u);  // 150 ms

    tZelSenderReport seen{};
    b.session.GetPeerReports(b.session.FindPeerBySSRC(ssrcA), &report, &seen, nullptr);
    EXPECT_EQ(seen.ntp_seconds, own.ntp_seconds);
    EXPECT_EQ(report.lost, 1u);
    // b measured this when it made its report, 150 ms ago.
    EXPECT_EQ(report.age, 150u);
}

TEST_F(SessionTest, ResendsVideoOnRequest) {
    SessionEnd video{clock, 3, kHostA, true};
    const uint32_t ssrc = video.session.GetSSRC();
    // The numbers run over the wrap, so that the request below has to as well.
    for (uint16_t sequence : {65534, 65535, 0, 1}) video.Send(CT_VIDEO_H264, sequence, 0, {1, 2});
    // Takes the packets out of the list, so that what turns up there later was sent again.
    const std::vector<Bytes> sent = std::exchange(video.rtp, {});
    // Each pair is a first lost number and a bit mask for the 16 after it. FF FF 00 01 names 65535
    // and, by the lowest bit, 0. The same pair stands here twice.
    const Bytes nack = FromHex("80 C9 00 01 00 00 00 42 81 CD 00 04 00 00 00 42") + Big32(ssrc) +
                       FromHex("FF FF 00 01 FF FF 00 01");

    // Named twice, sent once: a request must not multiply itself.
    EXPECT_TRUE(ReceiveRtcp(video, kHostB, nack));
    // The very same bytes go out again, under their old numbers.
    EXPECT_THAT(video.rtp, ElementsAre(sent[1], sent[2]));
    EXPECT_THAT(video.resent, ElementsAre(65535, 0));

    video.rtp.clear();
    // After a second the packets are too old to be of use. The request is still accepted, but
    // nothing is sent.
    clock.Advance(1000);
    EXPECT_TRUE(ReceiveRtcp(video, kHostB, nack));
    EXPECT_THAT(video.rtp, IsEmpty());

    EXPECT_FALSE(video.session.IsRetransmitOff());
    video.session.SetRetransmitWindow(0);
    EXPECT_TRUE(video.session.IsRetransmitOff());

    // Voice is never sent again.
    a.Send(CT_G729, 0, 0, {1});
    a.rtp.clear();
    // Asks for number 0, which a has just sent, so the empty list is due to the kind of media and
    // not to an unknown number.
    ReceiveRtcp(a, kHostB,
                FromHex("80 C9 00 01 00 00 00 42 81 CD 00 03 00 00 00 42") + Big32(ssrcA) +
                    FromHex("00 00 00 00"));
    EXPECT_THAT(a.rtp, IsEmpty());
}

TEST_F(SessionTest, StrangersLeaveSomeOfWhatMayBeSentAgainToThePartner) {
    SessionEnd video{clock, 3, kHostA, true};
    // Makes b's host the partner; whoever else asks is a stranger.
    video.SendTo(b.address);
    video.Send(CT_VIDEO_H264, 1, 0, Bytes(900));
    video.rtp.clear();
    const auto ask = [&](uint32_t host) {  // which is its SSRC too
        return ReceiveRtcp(video, host,
                           FromHex("80 C9 00 01") + Big32(host) + FromHex("81 CD 00 03") +
                               Big32(host) + Big32(video.session.GetSSRC()) +
                               FromHex("00 01 00 00"));
    };
    // The clock stands still, so all hundred requests fall on one instant. A small request for a
    // large packet must not turn the session into an amplifier, hence the limit, of which the
    // partner's share stays untouched.
    for (int i = 0; i < 100; ++i) ask(kStranger);
    EXPECT_THAT(video.rtp, testing::SizeIs(testing::Lt(10u)));
    video.rtp.clear();
    EXPECT_TRUE(ask(kHostB));
    EXPECT_EQ(video.rtp.size(), 1u);
}

TEST_F(SessionTest, FeedbackReachesThePeerThatItConcerns) {
    Meet();
    const uint32_t peer = a.session.FindPeerBySSRC(ssrcB);
    RTCP_Packet nack;
    nack.type = RTCP_Packet::kRtpFeedback;
    nack.format = RTCP_Packet::kGenericNack;
    nack.nacks.push_back({0xFFFF, 1});
    EXPECT_TRUE(a.session.SendRtcpFeedback(peer, nack));
    // 0x81 0xCD is transport feedback with format 1, the generic NACK: the sender's SSRC, that of
    // the media concerned, then the pair. An empty receiver report goes ahead of it.
    EXPECT_THAT(a.rtcp, ElementsAre(FromHex("80 C9 00 01") + Big32(ssrcA) + FromHex("81 CD 00 03") +
                                    Big32(ssrcA) + Big32(ssrcB) + FromHex("FF FF 00 01")));
    a.rtcp.clear();

    RTCP_Packet pictureLoss;
    pictureLoss.type = RTCP_Packet::kPayloadFeedback;
    pictureLoss.format = RTCP_Packet::kPictureLoss;
    EXPECT_TRUE(a.session.SendRtcpFeedback(peer, pictureLoss));
    EXPECT_EQ(a.session.SendIntraRequest(), 0u);
    ASSERT_EQ(a.rtcp.size(), 2u);
    const Bytes request = FromHex("80 C0 00 01") + Big32(ssrcA);
    // Compared from the end, since the request comes last and the reports before it are of no
    // concern here.
    EXPECT_TRUE(std::equal(request.rbegin(), request.rend(), a.rtcp[1].rbegin()));
    EXPECT_EQ(a.DeliverTo(b), 2u);
    // The picture loss and the intra request arrive as the same wish, so the listener hears two.
    EXPECT_EQ(b.intraRequests, 2);

    EXPECT_FALSE(a.session.SendRtcpFeedback(peer + 100, nack));
    // The second argument turns RTCP off. All three ways to send it must then fail rather than
    // drop the packet in silence.
    a.session.SetTransport(&a, false);
    EXPECT_FALSE(a.session.SendRtcpFeedback(peer, nack));
    EXPECT_EQ(a.session.SendIntraRequest(), 15u);
    EXPECT_EQ(a.session.SendBye(), 15u);
}

TEST_F(SessionTest, AsksOthersForKeyPicturesInTheirLanguage) {
    Meet();
    ASSERT_EQ(a.session.SendIntraRequest(a.peersAdded), 0u);
    // With peers named, a picture loss indication (0x81 0xCE) for b's SSRC goes ahead of the
    // session's own request (0x80 0xC0), so both kinds of receiver find one that they understand.
    const Bytes request = FromHex("81 CE 00 02") + Big32(ssrcA) + Big32(ssrcB) +
                          FromHex("80 C0 00 01") + Big32(ssrcA);
    ASSERT_EQ(a.rtcp.size(), 1u);
    EXPECT_TRUE(std::ranges::equal(std::span(a.rtcp[0]).last(request.size()), request));
}

TEST_F(SessionTest, TellsItsOwnReportsFromAnApplicationsPackets) {
    int others = 0;
    b.session.SetAppRtcpHandler([](void* context, uint32_t, uint32_t,
                                   const tZelAppRtcp*) { ++*static_cast<int*>(context); },
                                &others);
    const Bytes report{4, 1, 0, 0, 9, 9, 9, 9};
    RTCP_Packet app;
    app.data = report;
    // The check code is what lets b tell the session's own report from an application's APP
    // packet, though both are of the same RTCP type.
    ASSERT_TRUE(MakeRtcpAppCheckCode(app));
    // Strangers' reports would slow the call down; he may be one who only listens.
    for (const bool isPresent : {false, true}) {
        // The first round comes from somebody not yet heard over RTCP, and both of its reports are
        // dropped. Once this request has arrived, both count: one by RTCP and one as a TAV_STAT
        // packet by RTP.
        if (isPresent) a.session.SendIntraRequest();
        a.DeliverTo(b);
        EXPECT_TRUE(a.session.SendRtcpApp(app));
        EXPECT_TRUE(a.Send(TAV_STAT, 0, 0, report));
        a.DeliverTo(b);
        EXPECT_EQ(b.feedback.size(), isPresent ? 2u : 0u);
    }
    // One changed bit in the format spoils the check code. The packet then belongs to the
    // application: its handler is called once, and the feedback stays as it was.
    app.format ^= 1;
    EXPECT_TRUE(a.session.SendRtcpApp(app));
    a.DeliverTo(b);
    EXPECT_THAT(b.feedback, ElementsAre(report, report));
    EXPECT_EQ(others, 1);
}

TEST_F(SessionTest, WithoutRtcpBelievesReportsFromWhereItSendsTo) {
    // With RTCP off there is no other proof of who the partner is, so the address that b sends to
    // decides.
    b.destination = a.address;
    b.session.SetTransport(&b, false);
    SessionEnd stranger{clock, 3, kStranger};
    for (SessionEnd* end : {&stranger, &a}) {
        EXPECT_TRUE(end->Send(TAV_STAT, 0, 0, {1}));
        end->DeliverTo(b);
        EXPECT_EQ(b.feedback.size(), end == &a ? 1u : 0u);
    }
}

TEST_F(SessionTest, RaisesAlarmsAndForgetsSilentPeers) {
    a.session.SetTransport(nullptr, false);
    // Limits for silence in milliseconds, for loss, and for the wait of media in milliseconds, in
    // this order.
    b.session.SetAlarmThresholds({2000, 100, 50});
    a.session.SetTransport(&a, false);
    a.Send(CT_G729, 1, 0, {1});
    a.DeliverTo(b);
    // a has a transport just for the moment of each Send, so nothing of it reaches b during Run.
    a.session.SetTransport(nullptr, false);
    Run(5000);
    // One event in 5 s of silence with a limit of 2 s: the alarm comes when the state changes and
    // isn't repeated.
    EXPECT_THAT(b.notifications, ElementsAre(ZEL_EVENT_SILENT));
    a.session.SetTransport(&a, false);
    a.Send(CT_G729, 2, 0, {1});
    a.DeliverTo(b);
    a.session.SetTransport(nullptr, false);
    EXPECT_THAT(b.notifications, ElementsAre(ZEL_EVENT_SILENT, ZEL_EVENT_HEARD_AGAIN));

    // Loss needs five samples; media that waits too long tells at once, and again.
    b.notifications.clear();
    // One more than the limit of 50.
    b.playout = {.waitingMs = 51};
    Run(2600);
    EXPECT_THAT(b.notifications, testing::Contains(ZEL_EVENT_DELAY));
    EXPECT_THAT(b.notifications, testing::Not(testing::Contains(ZEL_EVENT_LOSS)));
    for (int i = 0; i < 5; ++i) {
        // The counters are running totals. Each round adds 100 received and 11 lost, and five
        // rounds give the samples that a loss alarm needs.
        b.playout = {b.playout.received + 100, b.playout.lost + 11, 0};
        Run(2500);
    }
    EXPECT_THAT(b.notifications, testing::Contains(ZEL_EVENT_LOSS));
    for (int i = 0; i < 5; ++i) {  // more is rebuilt than lost
        // Just the last round is judged, as the earlier ones may still weigh the old losses. The
        // total of lost packets falls by one each time, a negative step that must not be read as a
        // huge loss.
        b.notifications.clear();
        b.playout = {b.playout.received + 100, b.playout.lost - 1, 0};
        Run(2500);
    }
    EXPECT_THAT(b.notifications, testing::Not(testing::Contains(ZEL_EVENT_LOSS)));

    // 27.6 s have passed since a was last heard: 2.6 s and ten rounds of 2.5 s. That is still too
    // little to forget it; 20 s more are enough.
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    Run(20000);
    EXPECT_EQ(b.session.GetPeerCount(), 0u);
    EXPECT_EQ(b.peersRemoved.size(), 1u);
}

TEST_F(SessionTest, WhoStoodStillBlamesNobodyForIt) {
    Meet();
    b.session.SetAlarmThresholds({2000, 100, 50});
    // Sets the time from which the jump is measured.
    b.session.Process();
    // A minute in one step, as when the computer slept. The peer may have spoken all the while, so
    // neither removal nor a silence alarm may follow.
    clock.Advance(60'000);
    b.session.Process();
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    EXPECT_THAT(b.notifications, IsEmpty());

    a.session.SetTransport(nullptr, false);
    Run(31'000);
    EXPECT_EQ(b.session.GetPeerCount(), 0u) << "but of silence afterwards";
}

TEST_F(SessionTest, ForgetsAFloodOfStrangersAltogether) {
    Meet();
    // The heap bytes in use according to glibc, taken after the sessions have met so that their
    // lasting buffers are already counted.
    const size_t before = mallinfo2().uordblks;
    const Bytes voice = FromHex("80 12 00 01 00 00 00 00");
    const Bytes report = FromHex("80 C9 00 01"), name = FromHex("81 CA 00 03");
    for (uint32_t i = 0; i < 10'000; ++i) {
        // One millisecond in every second round: the whole flood takes 5 s, too short for silence
        // to remove any of it.
        if (i % 2) clock.Advance(1);
        const uint32_t host = kStranger + i;
        EXPECT_TRUE(Receive(b, host, voice + Big32(0x10000000 + i) + Bytes(160)));
        // Reports use SSRCs of their own, so each round offers two new peers, 20,000 in all. The
        // name makes the session store text for them as well.
        const Bytes ssrc = Big32(0x20000000 + i);
        EXPECT_TRUE(
            ReceiveRtcp(b, host, report + ssrc + name + ssrc + FromHex("01 04 6E 61 6D 65 00 00")));
    }
    // A quarter of those offered: the number of peers has a limit. Packets beyond it are still
    // accepted.
    EXPECT_NEAR(b.session.GetPeerCount(), 5'000, 100);
    Run(40'000);
    // a remains, since its reports went on during Run.
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    const auto drop = [](auto&... lists) { ((lists.clear(), lists.shrink_to_fit()), ...); };
    // These lists belong to the test and grew with the flood. Freed first, they don't count as
    // memory that the session keeps.
    drop(b.media, b.peersAdded, b.peersRemoved, b.removedSsrcs, a.rtcp, b.rtcp);
    // The sanitizers' heaps tell nothing.
    EXPECT_LT(mallinfo2().uordblks, before + 300'000);
}

TEST_F(SessionTest, MatchesThePeersOfTwoSessions) {
    SessionEnd other{clock, 3, kHostB};  // of the same program: the same CNAME
    Meet();
    for (SessionEnd* const end : {&b, &other}) {
        RTP_Packet packet;
        uint8_t payload = 0;
        packet.codecType = CT_G729;
        packet.payload = &payload;
        packet.payloadSize = packet.hasWallClock = 1;
        // The wall clock ties each sender's media to real time, which is what peers without a
        // common name are matched by.
        packet.wallClock = MicrosecondsToNtp(clock.WallMicros());
        end->session.SendPacket(packet);
    }
    Run(600);
    // Run doesn't drive this third end, so its report has to be asked for and delivered by hand.
    other.session.SendIntraRequest();
    other.DeliverTo(a);
    tZelSdesInfo identity{};
    identity.mask = ZEL_INFO_CNAME;
    ASSERT_EQ(b.session.GetPeerInfo(b.session.FindPeerBySSRC(ssrcA), identity), 0u);
    ASSERT_EQ(identity.mask, ZEL_INFO_CNAME);
    EXPECT_EQ(std::string_view(identity.cname).substr(0, 4), "cln-");
    // Both senders fit equally well, having the same CNAME and the same clock. The lower handle
    // must win, so that the answer doesn't depend on chance.
    const uint32_t first = std::min(a.session.FindPeerBySSRC(ssrcB),
                                    a.session.FindPeerBySSRC(other.session.GetSSRC()));
    tZelSenderReport timing{};
    ASSERT_EQ(a.session.GetPeerReports(a.session.FindPeerBySSRC(ssrcB), nullptr, &timing, nullptr),
              0u);
    EXPECT_EQ(a.session.FindMatchingPeer(identity, timing), first);
    // 4,294,967 s are 4,294,967,000 ms, just 296 short of 2^32. In 32 bits that would look like a
    // difference of 296 ms and could pass for a match.
    for (const uint32_t seconds : {1, 4'294'967}) {  // 2^32 ms is where a product could wrap
        tZelSenderReport afterClockWasSet = timing;
        afterClockWasSet.ntp_seconds -= seconds;
        EXPECT_EQ(a.session.FindMatchingPeer(identity, afterClockWasSet), 0u) << seconds;
    }
    // Just over 10 s: a report this old says too little about the clock to match by.
    timing.age = 10001;
    EXPECT_EQ(a.session.FindMatchingPeer(identity, timing), 0u);

    // Without a CNAME the clocks decide. 0.1 s lies between these, over the end of a second.
    const auto report = [&](uint32_t host, const char* ssrc, const char* ntp) {
        // A sender report of 28 bytes: header, SSRC, 64-bit NTP time, then zeros for the RTP time
        // and the two counters.
        ReceiveRtcp(b, host,
                    FromHex("80 C8 00 06") + FromHex(ssrc) + FromHex(ntp) +
                        FromHex("00 00 00 00 00 00 00 00 00 00 00 00"));
    };
    report(21, "00 00 00 21", "00 00 00 64 F3 33 33 33");  // 100.95
    report(22, "00 00 00 22", "00 00 00 65 80 00 00 00");  // 101.5
    clock.Advance(10);
    // 101.05 lies 0.10 s from the first peer and 0.45 s from the second. Comparing fractions
    // alone, or whole seconds alone, would choose wrongly.
    EXPECT_EQ(b.session.FindMatchingPeer({}, {10, 101, 0x0CCCCCCC, 0, 0, 0}),  // 101.05
              b.session.FindPeerBySSRC(0x21));
}

TEST_F(SessionTest, SetsPayloadTypes) {
    const auto count = [&](bool peerMap) {
        // The second argument receives the size of the peer's map and the fourth that of our own;
        // the lists themselves aren't wanted.
        uint32_t counts[2];
        a.session.GetPayloadTypes(nullptr, &counts[0], nullptr, &counts[1]);
        return counts[peerMap ? 0 : 1];
    };
    const uint32_t before = count(true);
    // Payload types have 7 bits, so 200 is passed over and 99 holds. The codec moves instead of
    // being added, which leaves the count as it was.
    const tPayloadTypeItem moved[] = {{CT_G729, 200, 0}, {CT_G729, 99, 0}};
    ASSERT_TRUE(a.session.SetPayloadTypes(moved, moved, 3));
    EXPECT_EQ(count(true), before);
    a.Send(CT_G729, 1, 0, {1});
    EXPECT_EQ(a.rtp[0][1], 99);

    // What can't be is refused and changes nothing.
    const tPayloadTypeItem unknown[] = {{0x3FFFF, 98, 0}};
    EXPECT_FALSE(a.session.SetPayloadTypes(unknown, {}, 3));
    EXPECT_FALSE(a.session.SetPayloadTypes({}, {}, 0));  // nothing left to send with
    EXPECT_EQ(count(true), before);
    EXPECT_EQ(count(false), before);

    const tZelAppRtpCallback callback = [](void*, uint32_t, uint32_t, const tZelAppRtp*) {};
    // Sixteen registrations, 60 to 75, fill the table.
    for (uint32_t type = 60; type < 76; ++type) {
        EXPECT_EQ(a.session.RegisterAppPayload(type, callback, nullptr), 0u);
    }
    // Now that it is full, a good request gets 1. A type in use, a type out of range and a missing
    // callback keep their own codes, so these are checked before the room is.
    EXPECT_EQ(a.session.RegisterAppPayload(76, callback, nullptr), 1u);
    EXPECT_EQ(a.session.RegisterAppPayload(60, callback, nullptr), 14u);
    EXPECT_EQ(a.session.RegisterAppPayload(128, callback, nullptr), 14u);
    EXPECT_EQ(a.session.RegisterAppPayload(77, nullptr, nullptr), 3u);
    // A codec may take a type that an application has registered. The registration ends with that,
    // so there is nothing left to unregister.
    const tPayloadTypeItem taken[] = {{CT_G729, 60, 0}};
    ASSERT_TRUE(a.session.SetPayloadTypes(taken, {}, 3));
    EXPECT_EQ(a.session.UnregisterAppPayload(60), 14u);
    EXPECT_EQ(a.session.UnregisterAppPayload(61), 0u);
    // 16 were added, one was lost to the codec and one unregistered.
    EXPECT_EQ(count(false), before + 14);
}

TEST_F(SessionTest, KeysLastAsLongByEveryClock) {
    // The session counts keys at 8000 Hz and the wire here at 48000, a factor of 6 that applies to
    // the timestamp and to the duration inside the payload.
    const tPayloadTypeItem type[] = {{CT_DTMF, 101, 48000}};
    for (SessionEnd* const end : {&a, &b}) ASSERT_TRUE(end->session.SetPayloadTypes(type, type, 3));
    // The last two bytes are the duration: 0x0320 is 800, or 0.1 s, and goes out as 4800, 0x12C0.
    // 0x4E20 is 20,000 and would become 120,000, so it stops at 0xFFFF instead of wrapping to a
    // short key.
    const Bytes tenthOfASecond = FromHex("05 10 03 20"), long_ = FromHex("05 10 4E 20");
    a.Send(CT_DTMF, 1, 160, tenthOfASecond);
    a.Send(CT_DTMF, 2, 160, long_);  // more than a packet can say
    EXPECT_THAT(
        a.rtp,
        ElementsAre(FromHex("80 65 00 01 00 00 03 C0") + Big32(ssrcA) + FromHex("05 10 12 C0"),
                    FromHex("80 65 00 02 00 00 03 C0") + Big32(ssrcA) + FromHex("05 10 FF FF")));
    a.DeliverTo(b);
    ASSERT_EQ(b.media.size(), 2u);
    EXPECT_EQ(b.media[0].payload, tenthOfASecond);
}

TEST_F(SessionTest, DescribesBothEnds) {
    Meet();
    tZelSdesInfo info{};
    info.mask = 0x860;
    strcpy(info.name, "Ada");
    strcpy(info.email, "ada@example.org");
    strcpy(info.private_prefix, "ab");
    strcpy(info.private_value, "xyz");
    ASSERT_EQ(a.session.SetChannelInfo(info), 0u);
    Run(1000);

    const uint32_t peer = b.session.FindPeerBySSRC(ssrcA);
    tZelSdesInfo seen{};
    // The mask goes in as what is asked for and comes back as what is known, so a caller has to
    // set it anew before each question.
    seen.mask = 0xFFFFFFFF;
    ASSERT_EQ(b.session.GetPeerInfo(peer, seen), 0u);
    EXPECT_EQ(seen.mask, 0x3A71u);
    EXPECT_STREQ(seen.email, "ada@example.org");
    EXPECT_EQ(seen.ssrc, ssrcA);
    EXPECT_EQ(seen.address, kHostA);
    EXPECT_EQ(seen.port, 5000);
    EXPECT_STREQ(seen.name, "Ada");
    EXPECT_STREQ(seen.tool, "Nimbrel Client 3.2.0.381 (linux)");
    EXPECT_STREQ(seen.private_prefix, "ab");
    EXPECT_STREQ(seen.private_value, "xyz");
    EXPECT_EQ(b.session.GetPeerInfo(0, seen), 16u);

    Bytes voice = FromHex("80 12 00 01 00 00 00 00 00 00 00 99 01");
    // The address field holds IPv4 alone. For an IPv6 peer its bit is cleared, though the port is
    // still told.
    b.session.ReceiveRtp({RTP_Address::kIPv6, 7000, 0, {0x20, 1}}, voice);
    seen.mask = ZEL_INFO_ADDRESS | ZEL_INFO_PORT;
    EXPECT_EQ(b.session.GetPeerInfo(b.session.FindPeerBySSRC(0x99), seen), 0u);
    EXPECT_EQ(seen.mask, ZEL_INFO_PORT);
    EXPECT_EQ(seen.port, 7000);

    // An empty item takes the text away.
    ReceiveRtcp(b, kHostA,
                FromHex("80 C9 00 01") + Big32(ssrcA) + FromHex("81 CA 00 02") + Big32(ssrcA) +
                    FromHex("02 00 00 00"));
    seen.mask = 0x20;
    b.session.GetPeerInfo(peer, seen);
    EXPECT_EQ(seen.mask, 0u);

    // Texts that are too long for one packet don't stop the reports.
    tZelSdesInfo talkative{};
    talkative.mask = ZEL_INFO_NAME | ZEL_INFO_EMAIL | ZEL_INFO_PHONE | ZEL_INFO_LOCATION |
                     ZEL_INFO_TOOL | ZEL_INFO_NOTE;
    for (auto* text : {talkative.name, talkative.email, talkative.phone, talkative.location,
                       talkative.tool, talkative.note})
        memset(text, 'x', 254);
    ASSERT_EQ(a.session.SetChannelInfo(talkative), 0u);
    Run(10'000);
    seen.mask = ZEL_INFO_NAME;
    ASSERT_EQ(b.session.GetPeerInfo(peer, seen), 0u);
    EXPECT_STREQ(seen.name, talkative.name);

    // A peer's SSRC can't be taken.
    info.mask = ZEL_INFO_SSRC;
    info.ssrc = ssrcB;
    EXPECT_EQ(a.session.SetChannelInfo(info), 1u);
    EXPECT_EQ(a.session.GetSSRC(), ssrcA);
}

TEST_F(SessionTest, KeepsTheWayOpen) {
    const struct {
        uint32_t codecType;
        const char* keepAlive;
    } cases[] = {{CT_G729, "80 00 12 34 01 02 03 04"}, {CT_ZANT_V2_5, "80 00 12 34 02 04 06 08"}};
    for (const auto& c : cases) {
        // The keep-alive is a bare header of payload type 0 that repeats the number and timestamp
        // of the last voice packet. For the second codec the timestamp is doubled, as for its
        // media. The TAV_STAT packet sent in between must not change either.
        a.Send(c.codecType, 0x1234, 0x01020304, {1});
        a.Send(TAV_STAT, 0, 0, {1});
        a.rtp.clear();
        a.session.SendKeepAlive();
        EXPECT_THAT(a.rtp, ElementsAre(FromHex(c.keepAlive) + Big32(ssrcA)));
    }
}

TEST_F(SessionTest, EncryptsBothKinds) {
    TestCipher cipher;
    a.session.SetEncryption(&cipher);
    b.session.SetEncryption(&cipher);
    a.Send(CT_G729, 1, 0, {1});
    a.session.SendIntraRequest();
    ASSERT_FALSE(a.rtp.empty());
    // The test cipher inverts each byte, header included, so 0x80 becomes 0x7F.
    EXPECT_EQ(a.rtp[0][0], 0x7F);
    EXPECT_EQ(a.DeliverTo(b), 2u);

    // A cipher's claim about its output size has to be checked against the buffer, or the session
    // would send or read memory beyond it.
    cipher.claim = 100000;  // more than there was room for
    EXPECT_FALSE(a.Send(CT_G729, 2, 0, {1}));
    EXPECT_FALSE(Receive(b, kHostA, Bytes(20, 0x7F)));
}

// One direction of a cipher like SRTP: it tells packets apart by their numbers, counts those on
// past their wraps, and takes none twice. The last 4 bytes prove the rest.
struct NumberedCipher : tPacketCipher {
    // Needs 4 bytes of room behind the packet for the index. An index used twice fails the test
    // here, at the moment of sending.
    uint32_t EncryptRTP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        const uint64_t index = IndexOf(sent, ReadBig16(&in[2]));
        sent = std::max(sent, index);
        EXPECT_TRUE(used.insert(index).second) << "a key stream came twice";
        std::ranges::copy(in, out.begin());
        WriteBig32(&out[in.size()], static_cast<uint32_t>(index));
        return static_cast<uint32_t>(in.size()) + 4;
    }
    uint32_t DecryptRTP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        const size_t size = in.size() - 4;
        const uint64_t index = IndexOf(received, ReadBig16(&in[2]));
        // The trailer is compared first, so a packet that fails it doesn't use up its index in the
        // set.
        if (ReadBig32(&in[size]) != index || !taken.insert(index).second) {
            ++refused;
            return 0;
        }
        // Moves on after the packet has proved itself; a forged number can't shift the window.
        received = std::max(received, index);
        std::ranges::copy(in.first(size), out.begin());
        return static_cast<uint32_t>(size);
    }
    uint32_t EncryptRTCP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        std::ranges::copy(in, out.begin());
        return static_cast<uint32_t>(in.size());
    }
    uint32_t DecryptRTCP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        return EncryptRTCP(in, out);
    }
    // The low 16 bits of the difference, read with a sign, give the nearest index to the highest
    // so far. After 0x1FFFF the number 2 is 3 ahead and becomes 0x20002; after 0x20002 the number
    // 0xFFFF is 3 behind.
    static uint64_t IndexOf(uint64_t highest, uint16_t number) {
        return highest + static_cast<int64_t>(static_cast<int16_t>(number - highest));
    }

    // One wrap above zero, so that a first number such as 0xFFFF becomes index 0xFFFF and doesn't
    // fall below 0.
    uint64_t sent = 0x10000, received = 0x10000;
    std::set<uint64_t> used, taken;
    int refused = 0;
};

TEST_F(SessionTest, GivesACipherEachNumberOnce) {
    // One object serves a's sending and b's receiving, which use separate halves of its state.
    NumberedCipher cipher;
    a.session.SetEncryption(&cipher);
    b.session.SetEncryption(&cipher);
    // A keep-alive before the first media must not use a number that the media will need
    // afterwards.
    a.session.SendKeepAlive();  // who joins muted
    a.DeliverTo(b);
    uint16_t sequence = 0;
    size_t taken = 0;
    const auto speak = [&](uint32_t packets) {
        for (; packets != 0; --packets, clock.Advance(20)) {
            ++sequence;
            EXPECT_TRUE(a.Send(CT_G729, sequence, sequence * 160u, {1}));
            taken += a.DeliverTo(b);
        }
    };
    speak(20'000);
    // Copied before delivery, as a recording of a genuine packet to be played back later.
    const Bytes old = [&] {
        a.Send(CT_G729, ++sequence, 0, {1});
        return a.rtp.back();
    }();
    taken += a.DeliverTo(b);
    speak(100);

    for (int i = 0; i < 10; ++i) {  // a mute of two minutes
        clock.Advance(12'000);
        a.session.SendKeepAlive();
        // Keep-alives keep the peer known through the mute, though they count neither in taken nor
        // as media.
        EXPECT_EQ(a.DeliverTo(b), 1u);
        b.session.Process();
        EXPECT_FALSE(Receive(b, kHostA, old)) << "played back";
    }
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    // The old packet has to be turned away by its number before the cipher sees it.
    EXPECT_EQ(cipher.refused, 0) << "none of these needs to be deciphered";

    // The numbers must go on after a reset, for the cipher and its key stay the same.
    a.session.Reset();  // the channel stops and starts
    speak(20'000);
    // 20,000 + 1 + 100 + 20,000: none of the media was lost at the mute or the reset.
    EXPECT_EQ(taken, 40'101u);
    EXPECT_EQ(b.media.size(), taken);
}

TEST_F(SessionTest, TakesReportsOnThePortForMedia) {
    Meet();
    NumberedCipher numbered;
    for (tPacketCipher* const cipher : {(tPacketCipher*)nullptr, (tPacketCipher*)&numbered}) {
        a.session.SetEncryption(cipher);
        b.session.SetEncryption(cipher);
        a.session.SendIntraRequest();
        // A report handed in as if it were RTP, as happens when both share one port. It must be
        // told apart by its second byte, here with no cipher and with one that leaves headers
        // readable.
        EXPECT_TRUE(Receive(b, kHostA, std::exchange(a.rtcp, {}).at(0)));
    }
    EXPECT_EQ(b.intraRequests, 2);
    EXPECT_EQ(b.session.GetPeerCount(), 1u);
    EXPECT_EQ(b.session.GetSSRC(), ssrcB);

    // Where the header is enciphered, any packet may look like a report.
    TestCipher turning;
    // 205 ^ 0xFF is 50, an ordinary payload type that the cipher turns into 205, the type of
    // transport feedback. The packet must be deciphered as media all the same.
    const tPayloadTypeItem type{CT_G729, 205 ^ 0xFF, 0};
    for (SessionEnd* const end : {&a, &b}) {
        end->session.SetEncryption(&turning);
        end->session.SetPayloadTypes({&type, 1}, {&type, 1}, 0);
    }
    a.Send(CT_G729, 2, 160, {1});
    ASSERT_EQ(a.rtp.at(0)[1], 205);
    EXPECT_EQ(a.DeliverTo(b), 1u);
    EXPECT_EQ(b.media.size(), 1u);
}

TEST_F(SessionTest, DumpsWhatPassed) {
    const TemporaryFolder folder;
    const std::string path = folder / "all.brtp";
    const auto read = [](const std::filesystem::path& file) {
        std::ifstream in(file, std::ios::binary);
        return Bytes(std::istreambuf_iterator<char>(in), {});
    };
    char before[1024];
    // The log folder is shared by the whole program, so the old one is put back below.
    GetLogFolder(before, sizeof before);
    ASSERT_TRUE(SetLogFolder(folder.Path().c_str()));

    ManualClock early{1000};
    SessionEnd end{early, 77, kHostA};
    // As in SetsPayloadTypes, 200 is passed over and the codec goes out as 99.
    const tPayloadTypeItem moved[] = {{CT_G729, 200, 0}, {CT_G729, 99, 0}};
    end.session.SetPayloadTypes(moved, moved, 3);
    end.session.EnableDump(true);
    ASSERT_TRUE(end.session.SetDumpFile(path.c_str()));
    end.Send(CT_G729, 1, 0, {});
    // Both dumps are closed before the files are read, so that nothing is still waiting in a
    // buffer.
    end.session.SetDumpFile(nullptr);
    end.session.EnableDump(false);
    SetLogFolder(before);

    Bytes output;
    for (const auto& file : std::filesystem::directory_iterator(folder.Path())) {
        if (file.path().filename().string().starts_with("output-77-")) output = read(file);
        // What was said in a call is nobody else's business, so the files are for their owner
        // alone.
        EXPECT_EQ(file.status().permissions(),
                  std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    }
    // Each record has 4 bytes of time and 2 of length before the packet. 0x1F40 is 8000, eight
    // times the 1000 that the clock starts with, and 0x0C is the 12 bytes of a header without
    // payload.
    EXPECT_EQ(output, FromHex("00 00 1F 40 00 0C") + end.rtp[0]);

    // The common file has the payload type that everybody knows, and the packet went out unchanged.
    const Bytes all = read(path);
    // 6 bytes of record header and 12 of packet. Index 7 is thus the packet's second byte, its
    // payload type, where 18 is the fixed number for G.729.
    ASSERT_EQ(all.size(), 18u);
    EXPECT_EQ(all[7], 18);
    EXPECT_EQ(end.rtp[0][1], 99);
}

TEST_F(SessionTest, ProtectionNeedsNoSessionLock) {
    Meet();
    RTP_Packet out;
    out.codecType = CT_ZANT_V2_5;
    out.mediaTimestamp = 160;
    RTP_Packet rebuilt;
    rebuilt.source = b.session.FindPeerBySSRC(ssrcA);
    rebuilt.payloadType = 18;
    rebuilt.rtpTimestamp = 0xFFFFFFFF;  // one before the first packet
    // Held while another thread prepares and restores packets. Were either call to take this lock,
    // join would never return. It needs a second thread, because a lock that its holder may take
    // again would hide the mistake.
    tLockGuard receiving(b.session.GetLock());
    std::thread([&] {
        EXPECT_TRUE(b.session.PrepareBeforeFEC(out));
        EXPECT_TRUE(b.session.ProcessAfterFEC(rebuilt));
    }).join();
    EXPECT_EQ(out.ssrc, ssrcB);
    EXPECT_EQ(out.payloadType, 120);
    // Outgoing packets get the same doubling as in Send, 160 to 320.
    EXPECT_EQ(out.rtpTimestamp, 320u);
    EXPECT_EQ(rebuilt.codecType, CT_G729);
    // Meet's packet had timestamp 0, so the rebuilt one lies one step before it. The media time
    // must go backwards here, not 2^32 forwards.
    EXPECT_EQ(static_cast<uint32_t>(rebuilt.mediaTimestamp), 0xFFFFFFFF);
}

// All kinds of packets, for script/tshark-check to show to an independent reader.
TEST_F(SessionTest, WritesADumpForAnotherReader) {
    const char* const path = getenv("ZEL_RTP_DUMP");
    if (path == nullptr) GTEST_SKIP() << "ZEL_RTP_DUMP names no file";
    ASSERT_TRUE(a.session.SetDumpFile(path));
    Meet();
    const uint32_t peer = a.session.FindPeerBySSRC(ssrcB);
    RTCP_Packet feedback;
    feedback.type = RTCP_Packet::kRtpFeedback;
    feedback.format = RTCP_Packet::kGenericNack;
    feedback.nacks = {{0xFFFF, 1}, {20, 0}};
    EXPECT_TRUE(a.session.SendRtcpFeedback(peer, feedback));
    // Emptied first, or the NACK pairs would still be in the next packet.
    feedback = {};
    feedback.type = RTCP_Packet::kPayloadFeedback;
    feedback.format = RTCP_Packet::kPictureLoss;
    EXPECT_TRUE(a.session.SendRtcpFeedback(peer, feedback));
    EXPECT_EQ(a.session.AppRtcpSend({5, {'T', 'E', 'S', 'T'}, {}, 4, "\1\2\3\4"}), 0u);

    tZelSdesInfo info{};
    info.mask = ZEL_INFO_PRIVATE;
    strcpy(info.private_prefix, "prefix");
    strcpy(info.private_value, "value");
    a.session.SetChannelInfo(info);
    for (uint16_t i = 2; i < 500; ++i) {
        a.Send(CT_G729, i, i * 160u, Bytes(20, 1));
        // Each fiftieth packet of b is left out, so that a's reports have losses to show.
        if (i % 50 != 0) b.Send(CT_G729, i, i * 160u, Bytes(20, 2));
        Run(20);
    }
    const Bytes own = FromHex("80 12 00 01 00 00 00 00") + Big32(ssrcA) + Bytes{1};
    Receive(a, kStranger, own);  // the next report has a BYE for the SSRC given up
    EXPECT_EQ(a.session.SendIntraRequest(), 0u);
    EXPECT_EQ(a.session.SendBye(), 0u);
    // Closes the file, so that the other program finds it complete.
    EXPECT_TRUE(a.session.SetDumpFile(nullptr));
}

TEST_F(SessionTest, RunsWithoutAllocations) {
    Meet();
    ASSERT_EQ(a.session.SendIntraRequest(), 0u);
    // A real report of a's, handed in again and again; building new ones in the loop would
    // allocate.
    Bytes report = a.rtcp.at(0);
    RTP_Address rtcpAddress = a.address;
    ++rtcpAddress.port;
    std::array<uint8_t, 100> buffer{};
    // 12 bytes of header and 160 of payload. The SSRC goes to offset 8, and the loop rewrites the
    // sequence number at offsets 2 and 3.
    std::array<uint8_t, 172> datagram{0x80, 18};
    std::ranges::copy(Big32(ssrcA), datagram.begin() + 8);
    RTP_Packet packet;
    packet.codecType = CT_G729;
    packet.payload = buffer.data();
    packet.payloadSize = buffer.size();
    // Throws everything away. A SessionEnd would keep what is sent in its lists, and their growth
    // would be counted as the session's.
    struct : tTransport {
        void SendRTP(std::span<const uint8_t>) override {}
        void SendRTCP(std::span<const uint8_t>) override {}
        uint32_t Open(const tTransportParams&, tPreUdpTransport*) override { return 0; }
        void Close() override {}
        uint32_t SetTOS(uint32_t) override { return 0; }
    } sink;
    b.session.SetTransport(&sink, true);
    // The listener is removed for the same reason: it collects media in a list.
    b.session.SetListener(nullptr);
    const auto pass = [&] {
        // 1000 steps of 20 ms, or 20 s, which leaves time for b's own reports as well as for media
        // and the reports it receives.
        for (uint16_t i = 0; i < 1000; ++i) {
            clock.Advance(20);
            datagram[2] = static_cast<uint8_t>(i >> 8);
            datagram[3] = static_cast<uint8_t>(i);
            b.session.ReceiveRtp(a.address, datagram);
            if (i % 100 == 0) {
                EXPECT_TRUE(b.session.ReceiveRtcp(rtcpAddress, report));
            }
            packet.sequence = i;
            b.session.SendPacket(packet);
            b.session.Process();
        }
    };
    // The first pass may allocate what the session keeps from then on; just the second is counted.
    // It begins with number 0 again, so the restart of a sequence is covered too.
    pass();
    const AllocationCounter counter;
    pass();
    EXPECT_EQ(counter.Count(), 0u);
}

}  // namespace
