// Who draws what we send to himself, and who doesn't: partners whose address changes in the middle
// of a call, and strangers.
#include "rtp/destination.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <optional>
#include <utility>

#include "base/big_endian.h"
#include "rtp/session_end.h"
#include "rtp/test_cipher.h"

namespace {

constexpr RTP_Address kOurs{RTP_Address::kIPv4, 5000, 0x0A000001, {}};
constexpr RTP_Address kNamed{RTP_Address::kIPv4, 5000, 0x0A000002, {}};
constexpr RTP_Address kMoved{RTP_Address::kIPv4, 6000, 0x0A000003, {}};
constexpr RTP_Address kStranger{RTP_Address::kIPv4, 5000, 0x0A0000FF, {}};
// Differs from kNamed in the port alone, so a check that compares only hosts would take one for
// the other.
constexpr RTP_Address kNeighbour{RTP_Address::kIPv4, 7000, 0x0A000002, {}};  // on the same host

// Works on its own copy: port 5000 becomes 5001, the usual place of RTCP beside RTP.
constexpr RTP_Address RtcpOf(RTP_Address address) {
    ++address.port;
    return address;
}

// An RTP header of 12 bytes, with its numbers in big-endian order, and one byte of payload. It
// bypasses SessionEnd, so it is not ciphered even in a ciphered call.
Bytes Voice(uint32_t ssrc, uint16_t sequence) {
    return FromHex("80 12") + Bytes{uint8_t(sequence >> 8), uint8_t(sequence)} + Big32(0) +
           Big32(ssrc) + Bytes{1};
}

// We speak all the time; the partner speaks, or is muted and sends keep-alives, or reports of rates
// instead for as long as he hears us.
class Call {
public:
    // Both ends know each other's address from the start and share one cipher, so each can read
    // what the other has ciphered.
    explicit Call(bool isCiphered, bool isMuted = false) : isMuted(isMuted) {
        us.address = kOurs;
        us.SendTo(kNamed);
        partner.SendTo(kOurs);
        if (!isCiphered) return;
        us.session.SetEncryption(&cipher_);
        partner.session.SetEncryption(&cipher_);
    }

    // Plays the call in steps of 20 ms, one voice packet each. The loop ends only when the clock
    // meets the end exactly, so ms must be a multiple of 20.
    void Run(uint32_t ms) {
        for (const uint32_t end = clock.TickMs() + ms; clock.TickMs() != end;) {
            clock.Advance(20);
            if (!isMuted) {
                ++sequence;
                partner.Send(CT_G729, sequence, sequence * 160u, {1});
                silence_ = 0;
            } else if (reportsRates && heard != reportedOn_) {
                // At most one report a step, and only after something new of ours has arrived.
                // Once our packets miss him he falls silent, and only keep-alives follow.
                reportedOn_ = heard;
                partner.Send(TAV_STAT, uint16_t(heard), 0, {1});
                silence_ = 0;
            } else if ((silence_ += 20) >= kKeepAliveMs) {
                // In a silence of 15'000 ms this happens at step 750.
                partner.session.SendKeepAlive();
                silence_ = 0;
            }
            ++ours_;
            // The number goes on even while we only watch, so a later start would show as a gap.
            if (!weOnlyWatch) us.Send(CT_G729, ours_, ours_ * 160u, {1});
            us.session.Process();
            if (isThere) partner.session.Process();
            Deliver();
        }
    }

    // Takes the packet by value, so a recorded one can be handed in again and again.
    void Receive(const RTP_Address& from, Bytes rtp) { us.session.ReceiveRtp(from, rtp); }
    void ReceiveRtcp(const RTP_Address& from, Bytes rtcp) { us.session.ReceiveRtcp(from, rtcp); }

    static constexpr uint32_t kKeepAliveMs = 15'000;

    ManualClock clock;
    SessionEnd us{clock, 1, 0};
    SessionEnd partner{clock, 2, kNamed.ipv4};
    // Initialised after partner, on whose session it depends; the order of the members matters.
    const uint32_t ssrc = partner.session.GetSSRC();
    bool isMuted;
    bool reportsRates = false;
    bool isThere = true;  // the partner; else he has not answered yet
    bool weOnlyWatch = false;
    std::optional<RTP_Address> reportsFrom, reportsTo;  // his, else of RTP's next port
    uint16_t sequence = 0;
    // Sees each RTP packet of the partner at the moment of sending, 100 ms before that packet
    // itself reaches us.
    std::function<void(const Bytes&)> overtake = [](const Bytes&) {};
    std::vector<Bytes> said, reported;  // by the partner, as somebody on the way sees it
    int heard = 0;                      // by the partner, of what we send
    int strayed = 0;                    // to anybody else
    int reportsHeard = 0;

private:
    // Empties both ends' outboxes. The partner's RTP is delayed, while our packets and all RTCP
    // arrive within the same step. The sender's address is noted at sending, so what he sent
    // before a move still arrives from the old place.
    void Deliver() {
        // The outbox is emptied before the loop, so anything sent meanwhile goes to a fresh one
        // and doesn't disturb the iteration.
        for (Bytes& packet : std::exchange(partner.rtp, {})) {
            said.push_back(packet);
            overtake(packet);
            onTheWay_.push_back({clock.TickMs(), partner.address, std::move(packet)});
        }
        // Packets are queued in order of sending, so looking at the front is enough. One sent at
        // 1000 arrives at 1100, five steps later; the unsigned difference also holds when the
        // clock wraps.
        for (; !onTheWay_.empty() && clock.TickMs() - onTheWay_.front().sent >= kDelayMs;
             onTheWay_.pop_front()) {
            Receive(onTheWay_.front().from, std::move(onTheWay_.front().bytes));
        }
        // Recorded before the loop below moves the packets away.
        reported.insert(reported.end(), partner.rtcp.begin(), partner.rtcp.end());
        for (Bytes& packet : std::exchange(partner.rtcp, {}))
            ReceiveRtcp(reportsFrom.value_or(RtcpOf(partner.address)), std::move(packet));
        // Hands a packet over only if we sent it to where the partner is now; otherwise it has
        // strayed. Voice and RTCP both count towards heard.
        const auto arrive = [&](std::vector<Bytes>& sent, const RTP_Address& to,
                                const RTP_Address& his, auto receive) {
            for (Bytes& packet : std::exchange(sent, {})) {
                if (to == his) receive(packet);
                (to == his ? heard : strayed) += 1;
            }
        };
        arrive(us.rtp, us.destination, partner.address,
               [&](Bytes& packet) { partner.session.ReceiveRtp(kOurs, packet); });
        const RTP_Address reports = reportsTo.value_or(RtcpOf(partner.address));
        const auto report = [&](Bytes& packet) {
            ++reportsHeard;
            partner.session.ReceiveRtcp(RtcpOf(kOurs), packet);
        };
        arrive(us.rtcp, RtcpOf(us.destination), reports, report);
        // Copies carry only a port, no host. One counts as a report if it goes to the port where
        // he takes them, and as strayed if it goes neither there nor to the port from which he
        // sends them.
        for (auto& [port, packet] : std::exchange(us.rtcpCopies, {})) {
            if (port == reports.port) report(packet);
            strayed += port != reports.port && port != reportsFrom.value_or(reports).port;
        }
    }

    static constexpr uint32_t kDelayMs = 100;
    struct Datagram {
        uint32_t sent;
        RTP_Address from;
        Bytes bytes;
    };

    TestCipher cipher_;
    std::deque<Datagram> onTheWay_;
    uint32_t silence_ = 0;
    int reportedOn_ = 0;
    uint16_t ours_ = 0;
};

struct Stranger {
    const char* what;
    // This and isPartnerHeard set up the call before act runs. If the partner has not been heard,
    // he is also absent until act or the test brings him in.
    bool isCiphered;
    bool isPartnerHeard;  // before
    void (*act)(Call&);
};

constexpr uint32_t kHisOwn = 0xBAD;

// In the partner's name, or as a member of the conference that is relayed from there.
void SpeakFromNamed(Call& call) {
    call.Receive(kNamed, Voice(kHisOwn, 1));
}

// A receiver report with one block about our own source, as from somebody who hears us. The length
// field 7 stands for (7 + 1) * 4 = 32 bytes: 4 + 4 + 4 + 20.
void ReportFromNamed(Call& call, uint32_t ssrc = kHisOwn) {
    call.ReceiveRtcp(RtcpOf(kNamed), FromHex("81 C9 00 07") + Big32(ssrc) +
                                         Big32(call.us.session.GetSSRC()) + Bytes(20));
}

// After a second's pause, speaks for another second from the stranger's address, with numbers that
// follow the given one: after 1 come 2 to 51, one every 20 ms.
void GoOnElsewhere(Call& call, uint32_t ssrc, uint16_t sequence) {
    call.Run(1000);
    for (const int last = sequence + 50; sequence < last; call.Run(20)) {
        call.Receive(kStranger, Voice(ssrc, ++sequence));
    }
}

// Somebody speaks and reports from the partner's address; then the partner himself talks for 40 s
// and falls silent. Only now does the other go on from elsewhere, with the number after his last.
void LeaveRelay(Call& call) {
    SpeakFromNamed(call);
    ReportFromNamed(call);
    call.isThere = true;
    call.isMuted = false;
    call.Run(40'000);
    call.isMuted = true;
    GoOnElsewhere(call, kHisOwn, 1);
}

// The packets of the last second before the pause, from somewhere else.
void PlayBack(Call& call, const RTP_Address& from) {
    // Iterates over a copy, because Run may append to said and move its contents. At least 50
    // packets must have been recorded: 50 * 20 ms make up the last second.
    for (const Bytes& packet : std::vector(call.said.end() - 50, call.said.end())) {
        call.Receive(from, packet);
        call.Run(20);
    }
    for (const Bytes& report : std::vector(call.reported)) call.ReceiveRtcp(RtcpOf(from), report);
}

const Stranger kStrangers[] = {
    {"forges the partner's address once, with a source of his own, and moves that", false, true,
     [](Call& call) {
         SpeakFromNamed(call);
         GoOnElsewhere(call, kHisOwn, 1);
     }},
    {"does so before the partner is heard", false, false,
     [](Call& call) {
         SpeakFromNamed(call);
         GoOnElsewhere(call, kHisOwn, 1);
     }},
    {"was in a relayed conference with both, and has left it", false, false, LeaveRelay},
    {"was there too, and had spoken in the partner's name before, from elsewhere", false, false,
     [](Call& call) {
         // Uses the partner's own SSRC, so that this source is first known from the wrong address.
         call.Receive(kStranger, Voice(call.ssrc, 1));
         LeaveRelay(call);
     }},
    {"was the partner in an earlier call", false, false,
     [](Call& call) {
         SpeakFromNamed(call);
         ReportFromNamed(call);
         // The next call goes to the same address, but what was learned about the other source
         // must not carry over.
         call.us.session.Reset();
         call.us.SendTo(kNamed);
         GoOnElsewhere(call, kHisOwn, 1);
     }},
    {"knows the SSRC of a partner who has only reported", false, false,
     [](Call& call) {
         ReportFromNamed(call, call.ssrc);
         GoOnElsewhere(call, call.ssrc, 1);
     }},
    {"knows the SSRC, and tries all numbers", false, true,
     [](Call& call) {
         // Two successive numbers, 200 ms apart, are offered in every hundred: 0 and 1, 100 and
         // 101, and so on. That makes 656 rounds, or about 131 s.
         for (int i = 0; i < 65536; i += 100) {
             call.Receive(kStranger, Voice(call.ssrc, uint16_t(i)));
             call.Run(200);
             call.Receive(kStranger, Voice(call.ssrc, uint16_t(i + 1)));
         }
     }},
    {"knows the SSRC, and tries the numbers of keep-alives", false, true,
     [](Call& call) {
         call.Run(2000);
         for (int i = 0; i < 65536; ++i) {
             Bytes packet = Voice(call.ssrc, uint16_t(i));
             // Cuts the packet to its bare header, the shape of a packet without payload. The
             // clock stands still in this loop, so all 65536 numbers come at one moment.
             packet.resize(RTP_Packet::kHeaderSize);
             call.Receive(kStranger, packet);
         }
     }},
    {"knows the SSRC, and forges the number from which he goes on", false, true,
     [](Call& call) {
         call.Run(200);
         // A single packet from the right address lifts the expected number to 30000; the stranger
         // then goes on with 30001.
         call.Receive(kNamed, Voice(call.ssrc, 30000));
         GoOnElsewhere(call, call.ssrc, 30000);
     }},
    {"plays packets back", true, true, [](Call& call) { PlayBack(call, kStranger); }},
    {"does so on the partner's host", true, true, [](Call& call) { PlayBack(call, kNeighbour); }},
    {"sends copies that overtake the partner's packets", true, true,
     [](Call& call) {
         // The stranger's copy is thus the first to arrive, and the partner's own packet looks
         // like the repetition.
         call.overtake = [&call](const Bytes& packet) { call.Receive(kStranger, packet); };
         call.isMuted = false;
         call.Run(5000);
         call.isMuted = true;
         call.Run(5000);
     }},
};

TEST(Destination, IsNoStrangers) {
    for (const Stranger& stranger : kStrangers) {
        SCOPED_TRACE(stranger.what);
        Call call(stranger.isCiphered, !stranger.isPartnerHeard);
        call.isThere = stranger.isPartnerHeard;
        if (call.isThere) call.Run(10'000);
        call.isMuted = true;
        stranger.act(call);
        call.isThere = true;
        call.isMuted = false;
        call.Run(5000);
        // Counts over the whole call, RTCP included: not one packet of ours may have gone
        // elsewhere, even for a moment.
        EXPECT_EQ(call.strayed, 0);
        EXPECT_GT(call.heard, 250);

        // The same kind of call without the stranger. It shows that we do follow a partner who
        // really moves, so the check above can't pass just because we never change the
        // destination.
        Call honest(stranger.isCiphered, !stranger.isPartnerHeard);
        // Long enough for a muted partner's first keep-alive at 15'000 ms, so that he too has been
        // heard before he moves.
        honest.Run(16'000);
        honest.isMuted = true;
        honest.Run(2000);
        honest.partner.address = kMoved;
        honest.isMuted = false;
        // Of the 20 packets sent in this time, 15 can arrive, as each is 100 ms on the way.
        honest.Run(400);
        EXPECT_EQ(honest.us.destination, kMoved);
    }
}

TEST(Destination, FollowsThePartner) {
    for (const bool isCiphered : {false, true}) {
        SCOPED_TRACE(isCiphered);
        Call call(isCiphered);
        call.Run(10'000);
        // Moves the partner and gives us atMost ms to follow. More media must have come out as
        // well, so a changed destination alone does not pass.
        const auto speaksFrom = [&](const RTP_Address& address, uint32_t atMost) {
            call.partner.address = address;
            const size_t before = call.us.media.size();
            call.Run(atMost);
            EXPECT_EQ(call.us.destination, address);
            EXPECT_GT(call.us.media.size(), before);
        };
        speaksFrom(kMoved, 1200);

        // One datagram is enough, and he need not be its sender.
        call.Receive(kNamed, {0});
        EXPECT_EQ(call.us.destination, kNamed);
        speaksFrom(kMoved, 1200);

        // Nobody has heard of him for so long that he is no participant any more.
        call.isMuted = true;
        // Lets the packets still on the way arrive, so that none of them counts as a sign of life
        // later.
        call.Run(200);
        // Here the clock advances without Run, so nothing is delivered: 80 * 500 ms are 40 s of
        // silence, after which the session has dropped him.
        for (int i = 0; i < 80; ++i, call.clock.Advance(500)) call.us.session.Process();
        EXPECT_EQ(call.us.session.GetPeerCount(), 0u);
        call.isMuted = false;
        speaksFrom(kNeighbour, 400);
    }
}

TEST(Destination, IsAlsoThePortThatTakesReports) {
    // The usual RTCP port beside kNamed, 5001. In the cases, his reports come from another port on
    // the same host, and he takes ours either there or here.
    constexpr RTP_Address kNext = RtcpOf(kNamed);
    const struct {
        const char* what;
        RTP_Address from, to;
        bool isPlayedBack;  // his first report, by a neighbour
    } cases[] = {
        {"his router's own one", kNeighbour, kNeighbour, false},
        {"not the one from which he only sends them", kNeighbour, kNext, false},
        {"a neighbour plays one back", kNeighbour, kNeighbour, true},
        {"also there", kNeighbour, kNext, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Call call(false);
        call.weOnlyWatch = true;
        call.reportsFrom = c.from;
        call.reportsTo = c.to;
        call.Run(10'000);
        // Only reports after the first 10 s count, so the early ones can't hide that later ones go
        // to the wrong port.
        call.reportsHeard = 0;
        for (int i = 0; i < 80; ++i) {
            // His first report comes again from port 7001 every 500 ms, which must not draw our
            // reports away from him.
            if (c.isPlayedBack) call.ReceiveRtcp(RtcpOf(kNeighbour), call.reported.front());
            call.Run(500);
        }
        EXPECT_GT(call.reportsHeard, 3);
    }
}

// Both kinds of his come from one port, where ours would go beside the voice.
TEST(Destination, GetsNoReportsWithoutRtcp) {
    for (const bool hasRtcp : {true, false}) {
        Call call(false);
        call.us.session.SetTransport(&call.us, hasRtcp);
        // His RTP and RTCP share port 5000. The run with RTCP serves as the control: reports do
        // arrive there, so their absence in the other run is due to hasRtcp.
        call.reportsFrom = call.reportsTo = kNamed;
        call.Run(20'000);
        EXPECT_EQ(call.reportsHeard > 0, hasRtcp);
    }
}

TEST(Destination, HearsThePartnerAtOnceWhereHeIsCalled) {
    for (const bool isCiphered : {false, true}) {
        SCOPED_TRACE(isCiphered);
        Call call(isCiphered);
        call.partner.address = kMoved;  // from there he answers
        call.Run(1000);
        call.partner.address = kNamed;
        const size_t before = call.us.media.size();
        // Ten steps: the first five bring packets sent before from kMoved, the last five the first
        // ones from kNamed. Of these ten, at least nine must come out as media.
        call.Run(200);  // half of it on the way
        EXPECT_GE(call.us.media.size(), before + 9);
    }
}

TEST(Destination, FollowsThePartnerBackToWhereHeWasInTheLastCall) {
    for (const bool isCiphered : {false, true}) {
        SCOPED_TRACE(isCiphered);
        Call call(isCiphered);
        call.Run(1000);
        call.us.session.Reset();
        call.us.SendTo(kNeighbour);
        call.partner.address = kNeighbour;
        call.Run(10'000);
        // A foreign source now speaks and reports from the address to which the partner will
        // return, which must not keep us from following him.
        SpeakFromNamed(call);  // as who is still there may do
        ReportFromNamed(call);
        const Bytes lateGoodbye =
            FromHex("80 C9 00 01") + Big32(call.ssrc) + FromHex("81 CB 00 01") + Big32(call.ssrc);
        // A goodbye with the partner's SSRC, but from the address of the earlier call. The count
        // of 1 below shows that it doesn't remove him, and that the foreign source is no second
        // peer.
        call.ReceiveRtcp(RtcpOf(kNamed), lateGoodbye);
        EXPECT_EQ(call.us.session.GetPeerCount(), 1u);
        call.partner.address = kNamed;
        call.Run(1400);
        EXPECT_EQ(call.us.destination, kNamed);
    }
}

TEST(Destination, FollowsWhoHasJoinedMuted) {
    // Any stretch of this length holds one keep-alive, due every 15'000 ms, together with the 100
    // ms it is on the way.
    constexpr uint32_t kUntilKeepAliveMs = Call::kKeepAliveMs + 200;
    const struct {
        const char* what;
        bool isCiphered, reportsRates;
        uint32_t mutedMs;  // over there
        bool isFollowedMuted;
    } cases[] = {
        {"reports no rates", false, false, kUntilKeepAliveMs, true},
        {"with a cipher, when anybody could have repeated it", true, false, kUntilKeepAliveMs,
         false},
        {"reports rates", false, true, kUntilKeepAliveMs, true},
        {"reports rates, and speaks soon", false, true, 1000, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Call call(c.isCiphered, true);
        call.reportsRates = c.reportsRates;
        // Routers give RTCP a port of its own, and he reports before he speaks.
        call.ReceiveRtcp(kNeighbour, FromHex("80 C9 00 01") + Big32(call.ssrc));
        // The first keep-alive comes at 15'000 ms, so he has been heard from his old address
        // before he moves.
        call.Run(Call::kKeepAliveMs + 1000);
        call.partner.address = kMoved;
        call.Run(c.mutedMs);
        // While he is muted, a keep-alive makes us follow only without a cipher, and his reports
        // of rates alone don't within the first second.
        EXPECT_EQ(call.us.destination, c.isFollowedMuted ? kMoved : kNamed);
        call.isMuted = false;
        // His voice settles it in all cases: once he speaks, 400 ms are enough to follow him and
        // to get his media.
        call.Run(400);
        EXPECT_EQ(call.us.destination, kMoved);
        EXPECT_GT(call.us.media.size(), 5u);
    }
}

}  // namespace
