// Calls through the public interface alone, with the virtual devices.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <ranges>

#include "engine/client_kit.h"
#include "engine/l16_codec.h"
#include "platform/clock.h"
#include "support/allocation_counter.h"
#include "support/relay.h"

namespace {

// Each test lets the engine talk to itself: channels in one process send to each other over UDP on
// the loopback address, while sound_ takes the place of microphone and speaker.
class Call : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(ZelInit(), 0u);
        // The engine calls itself: what the speaker plays would pass for the echo of what comes
        // next. And gain control tells the client of its steps, which isn't free.
        tSolvaneSettings processing{};
        // Reads the record first, so that only these two switches change.
        ASSERT_EQ(ZelaudioGetSolvaneParams(&processing), 0u);
        processing.echo_cancellation = processing.gain_control = 0;
        ASSERT_EQ(ZelaudioSetSolvaneParams(&processing), 0u);
    }
    void TearDown() override { EXPECT_EQ(ZelExit(), 0u); }

    // A channel with ports of its own.
    struct Leg {
        uint32_t channel = 0;
        uint16_t port = 0;
    };
    // Asks for port 0 and reads back the port that was given, so legs never compete for a fixed
    // number. It uses EXPECT because ASSERT only works in functions that return void.
    static Leg MakeLeg(uint8_t noRtcp = 0) {
        Leg leg;
        EXPECT_EQ(ZelaudioCreateChannel(&leg.channel), 0u);
        EXPECT_EQ(ZelaudioAllocUDPReceiver(leg.channel, "127.0.0.1", 0, noRtcp, 0), 0u);
        EXPECT_EQ(ZelaudioGetUDPReceiver(leg.channel, &leg.port, nullptr), 0u);
        return leg;
    }
    // Needs the ports of both legs, so both have to be made before either one starts. Of the other
    // leg only the port is used.
    static tZelAudioStart StartRecord(const Leg& leg, const Leg& other) {
        tZelAudioStart start{};
        start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
        start.transport.to.udp.remote_host = "127.0.0.1";
        start.transport.to.udp.remote_port = other.port;
        start.transport.to.udp.local_port = leg.port;
        return start;
    }
    static uint32_t Start(const Leg& leg, const Leg& other) {
        const tZelAudioStart start = StartRecord(leg, other);
        return ZelaudioStartChannel(leg.channel, &start);
    }

    // Built before SetUp and destroyed after TearDown, so it is there from before ZelInit until
    // after ZelExit.
    const VirtualSound sound_{Hum(1000, 16000, 20)};
};

TEST_F(Call, CarriesTheVoiceOverUdpAndTellsTheClientInOrder) {
    Notifications notifications;
    const Leg a = MakeLeg(), b = MakeLeg();
    ASSERT_EQ(ZelaudioRegisterCodec(a.channel, &l16::kCodec, nullptr), 0u);
    tZelAudioEncoder encoder{};
    encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE;
    encoder.codec = "l16";
    encoder.payload_type = 96;
    ASSERT_EQ(ZelaudioSetEncoderParams(a.channel, &encoder), 0u);
    // Without CreateEncoder b can take in this codec but not send it, so only the direction from a
    // to b uses it. Payload type 96 has to be the same at both ends.
    tExtAudioCodecDesc onlyDecodes = l16::kCodec;
    onlyDecodes.CreateEncoder = nullptr;
    ASSERT_EQ(ZelaudioRegisterCodec(b.channel, &onlyDecodes, nullptr), 0u);
    ASSERT_EQ(ZelaudioSetDecoderPayload(b.channel, "l16", 96), 0u);
    std::array<tZelPayloadType, 128> types;
    // Goes in as the room in the array.
    uint32_t count = types.size();
    EXPECT_EQ(ZelaudioGetPayloadTypes(b.channel, types.data(), &count, nullptr, nullptr), 0u);
    ASSERT_EQ(Start(a, b), 0u);
    ASSERT_EQ(Start(b, a), 0u);
    // A channel that already runs refuses a second start.
    EXPECT_EQ(Start(b, a), 27u);

    const int64_t participant = notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel);
    ASSERT_GT(participant, 0);
    ZelaudioSetMute(b.channel, 1);  // both ends share one speaker, where two voices can cancel out
    Sleep(2000);
    tZelAudioStatistics statistics{};
    ASSERT_EQ(ZelaudioGetIncomingStatistics(b.channel, uint32_t(participant), &statistics), 0u);
    EXPECT_STREQ(statistics.codec, "L16");
    EXPECT_GT(statistics.received, kKeepsUp ? 80u : 10u);
    EXPECT_EQ(statistics.lost, 0u);
    if (kKeepsUp) {
        EXPECT_GT(ToneLevel(sound_.LastSecond(), 1000, 48000), 500);
    }

    ASSERT_EQ(ZelaudioStopChannel(a.channel), 0u);
    // Stopping a is enough for b to be told, and it must name the participant that joined.
    EXPECT_EQ(notifications.Wait(ZEL_EVENT_LEFT, b.channel), participant);
    // b is deleted without being stopped first, and still has to report STOPPED.
    ASSERT_EQ(ZelaudioDeleteChannel(b.channel), 0u);
    notifications.Wait(ZEL_EVENT_STOPPED, b.channel);
    // The whole list is compared, so an extra or repeated event fails as well as a wrong order.
    EXPECT_EQ(notifications.CodesOf(b.channel),
              (std::vector<uint32_t>{ZEL_EVENT_STARTED, ZEL_EVENT_JOINED, ZEL_EVENT_FIRST_JOINED,
                                     ZEL_EVENT_LEFT, ZEL_EVENT_STOPPED}));
}

TEST_F(Call, SpeaksTheBuiltInCodecByDefault) {
    Notifications notifications;
    // No codec is registered or chosen here, so both ends use what a new channel starts with.
    const Leg a = MakeLeg(), b = MakeLeg();
    ASSERT_EQ(Start(a, b), 0u);
    ASSERT_EQ(Start(b, a), 0u);
    const int64_t participant = notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel);
    ASSERT_GT(participant, 0);
    ZelaudioSetMute(b.channel, 1);
    Sleep(2000);
    tZelAudioStatistics statistics{};
    ASSERT_EQ(ZelaudioGetIncomingStatistics(b.channel, uint32_t(participant), &statistics), 0u);
    EXPECT_STREQ(statistics.codec, "TAVREL ZANT Ver2.5");
    EXPECT_EQ(statistics.lost, 0u);
    if (kKeepsUp) {
        EXPECT_GT(ToneLevel(sound_.LastSecond(), 1000, 48000), 500);
    }
}

// Stands in for a cipher. Flipping every bit twice gives the original, 0x0F to 0xF0 and back, so
// one function serves both directions, and the length stays the same.
uint32_t Turn(void*, uint32_t, uint32_t, const void* input, uint32_t length, void* output,
              uint32_t* outputLength) {
    const auto* const bytes = static_cast<const uint8_t*>(input);
    std::transform(bytes, bytes + length, static_cast<uint8_t*>(output), std::bit_not());
    *outputLength = length;
    return 1;
}

TEST_F(Call, FollowsThePartnerToANewPort) {
    const struct {
        const char* what;
        uint32_t secureMode;
        uint8_t noRtcp;
    } kinds[] = {{"plain", ZEL_SECURE_NONE, 0},
                 {"with a cipher", ZEL_SECURE_CALLBACKS, 0},
                 {"without RTCP", ZEL_SECURE_NONE, 1}};
    // One relay for each call. Every channel sends to a port of its relay instead of to its
    // partner, which lets the test change ports in the middle of a call.
    Relay relays[std::size(kinds)];
    uint32_t plain = 0;
    for (size_t i = 0; i < std::size(kinds); ++i) {
        for (const uint32_t end : {0, 1}) {
            const Leg leg = MakeLeg(kinds[i].noRtcp);
            // StartRecord takes only the port from its second leg, so a channel number of 0 does
            // no harm.
            tZelAudioStart start = StartRecord(leg, {0, relays[i].PortFor(end, Relay::kSound)});
            start.secure_mode = kinds[i].secureMode;
            start.encrypt = start.decrypt = Turn;
            start.no_rtcp = kinds[i].noRtcp;
            ASSERT_EQ(ZelaudioStartChannel(leg.channel, &start), 0u);
            if (i == 0 && end == 0) plain = leg.channel;
        }
    }
    // Packets move only while this loop steps the relays, so waiting has to go through it; a plain
    // Sleep would hold up all three calls. It ends when isDone holds or the time is up, and
    // returns what isDone says then.
    const auto carryOn = [&](auto&& isDone, uint32_t ms) {
        const uint32_t start = Clock::System().TickMs();
        for (uint32_t passed = 0; passed < ms && !isDone(); Sleep(1)) {
            const uint32_t now = Clock::System().TickMs();
            for (Relay& relay : relays) relay.Step(now);
            // Unsigned subtraction stays right when the tick counter wraps: from 0xFFFFFFF0 to
            // 0x10 gives 32.
            passed = now - start;
        }
        return isDone();
    };
    // Without a cipher he has to report first; without RTCP that comes sooner.
    const auto hasReported = [&] {
        uint32_t partner = 0, count = 1;
        tZelReceiverReport report{};
        ZelaudioEnumParticipants(plain, &count, &partner, 0);
        return zelRTCP_GetParticipantReports(plain, partner, nullptr, nullptr, &report) == 0 &&
               report.age != 0;
    };
    // Never done, so this runs for the full two seconds and gives the calls time to get going.
    carryOn([] { return false; }, 2000);
    ASSERT_TRUE(carryOn(hasReported, 10'000));
    for (Relay& relay : relays) relay.ChangePorts(0, Relay::kSound);
    size_t before[std::size(kinds)];
    // Looks at before through a reference, so the counts must be filled in before the first use.
    // More than ten new packets are asked for, so that a few stragglers don't pass for success.
    const auto follows = [&](size_t call) {
        return relays[call].VoiceWaitsFrom(0).size() > before[call] + 10;
    };
    const auto all = std::views::iota(size_t{0}, std::size(kinds));
    for (const size_t call : all) before[call] = relays[call].VoiceWaitsFrom(0).size();
    carryOn([&] { return std::ranges::all_of(all, follows); }, kKeepsUp ? 2000 : 10'000);
    // Checked one by one, so that a failure names the kind of call.
    for (const size_t call : all) EXPECT_TRUE(follows(call)) << kinds[call].what;
}

TEST_F(Call, HearsNothingOfTheOneBeforeOnTheSamePorts) {
    const Leg a = MakeLeg(), b = MakeLeg(), c = MakeLeg();
    ASSERT_EQ(Start(a, b), 0u);
    ASSERT_EQ(Start(b, a), 0u);
    Sleep(1000);
    ZelaudioStopChannel(a.channel);
    Sleep(300);  // b speaks into a's port, and then says goodbye there
    ZelaudioStopChannel(b.channel);
    Sleep(1200);
    // Made only now, so that it records the second call and nothing of the first.
    Notifications notifications;
    ASSERT_EQ(Start(a, b), 0u);
    ASSERT_EQ(Start(b, a), 0u);
    Sleep(kKeepsUp ? 700 : 3000);
    // A single JOINED shows that what b sent after a had stopped doesn't turn up as a participant
    // of the new call.
    EXPECT_EQ(notifications.CodesOf(a.channel),
              (std::vector<uint32_t>{ZEL_EVENT_STARTED, ZEL_EVENT_JOINED, ZEL_EVENT_FIRST_JOINED}));

    // Now b goes on, and somebody else is called.
    const auto countOthers = [&] {
        // Goes in as room for four and comes back as the number found.
        uint32_t others[4], count = 4;
        EXPECT_EQ(ZelaudioEnumParticipants(a.channel, &count, others, 0), 0u);
        return count;
    };
    EXPECT_EQ(countOthers(), 1u);
    ZelaudioStopChannel(a.channel);
    Sleep(1200);
    // b still runs and sends to a's port, while c never starts. So a has to find nobody, though
    // packets do arrive.
    ASSERT_EQ(Start(a, c), 0u);
    Sleep(300);
    EXPECT_EQ(countOthers(), 0u);
    ZelaudioStopChannel(a.channel);
    // The same b that was ignored a moment ago has to be heard again once a calls it.
    ASSERT_EQ(Start(a, b), 0u);
    EXPECT_TRUE(WaitFor([&] { return countOthers() == 1; }));
}

TEST_F(Call, TakesNothingFromTheHeapForAPacket) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    const Leg a = MakeLeg(), b = MakeLeg();
    ASSERT_EQ(Start(a, b), 0u);
    ASSERT_EQ(Start(b, a), 0u);
    // Lets the calls settle first, so that what their start allocates isn't counted.
    Sleep(1500);
    const AllocationCounter counter;
    Sleep(1500);
    EXPECT_LT(counter.Count(), 10u);  // of 150 packets; a queue may still grow
}

}  // namespace
