/*
 * Feeds numbered packets to a decoder and listens to what the mixer gets from it. The numbering
 * codec turns a packet's number into its samples, so what is heard tells which packet is playing,
 * whether it was concealed, or that there is silence. Time passes only when the manual clock is
 * advanced, which the fixture does with each 10 ms pulled, so delays and time limits are exact.
 * The tests cover order, loss, repair by parity or copies, keys, settings and threads, and check
 * the counters along with the sound.
 */
#include "media/decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <thread>
#include <vector>

#include "base/codec_types.h"
#include "base/rate_codes.h"
#include "media/callback_ref.h"
#include "media/dtmf_events.h"
#include "media/fake_mixer.h"
#include "media/numbering_codec.h"
#include "media/pcm_codec.h"
#include "media/test_packet.h"
#include "rtp/packet_fec.h"
#include "support/allocation_counter.h"

namespace {

constexpr uint32_t kPeer = 7;
constexpr int16_t kConcealed = tNumberingDecoder::kConcealed;

// What a session does with rebuilt packets, under the same lock.
class tFakeSession final : public tiAfterFecProcessor {
public:
    bool ProcessAfterFEC(RTP_Packet& packet) override {
        tLockGuard guard(lock_);
        // Gives a rebuilt packet its kind by payload type, so that keys and comfort noise aren't
        // taken for voice.
        packet.codecType = packet.payloadType == 101  ? CT_DTMF
                           : packet.payloadType == 13 ? CT_COMFORT_NOISE
                                                      : CT_USER;
        packet.mediaTimestamp = packet.rtpTimestamp;
        return true;
    }

private:
    tLock lock_{LockRank::RtpLibrary, "test library"};
};

class DecoderTest : public testing::Test, protected tiDTMFListener {
protected:
    struct tKey {
        uint32_t participant, event, state;
        bool operator==(const tKey&) const = default;
    };

    // Derived fixtures pass another codec class here, and keep the rest.
    explicit DecoderTest(const tiSoundDecoderClass* codec = &kNumberingDecoderClass) {
        decoder_.RegisterCodec(codec, CT_USER);
        decoder_.SetDTMFListener(this);
        decoder_.CreateParticipant(kPeer, nullptr);
    }

    void OnDTMF(uint32_t participantId, uint32_t event, uint32_t state) override {
        keys_.push_back({participantId, event, state});
    }

    // Packet `number` has that sequence number, and a timestamp to match.
    static tTestPacket Voice(int16_t number, uint32_t codecType = CT_USER) {
        // The number travels in the first two bytes and comes back as the decoded samples. A step
        // of 160 in the timestamp is 20 ms at 8 kHz.
        std::array<uint8_t, 20> payload{};
        std::memcpy(payload.data(), &number, sizeof(number));
        return {kPeer, codecType, uint16_t(number), uint32_t(number) * 160, payload};
    }
    void Push(int16_t number) { decoder_.PushPacket(Voice(number)); }

    // The sample that fills the next 10 ms; nothing for silence.
    std::optional<int16_t> Pull() {
        // The first sample stands for the whole 10 ms. Since 0 means silence, tests number their
        // packets from 1 on.
        const int16_t first = mixer_.Pull()[0];
        clock_.Advance(10);
        return first ? std::optional(first) : std::nullopt;
    }
    // What is heard in the next `count` packets' time.
    std::vector<int16_t> Listen(size_t count) {
        std::vector<int16_t> heard;
        for (size_t i = 0; i < count; ++i) {
            // A packet lasts 20 ms, which is two pulls. Only the second is noted, so there is one
            // entry per packet.
            Pull();
            heard.push_back(Pull().value_or(0));
        }
        return heard;
    }
    // Plays the first of these packets.
    void Start(int16_t first, int16_t last) {
        // The first packet has been played on return; the others, up to the last, still wait in
        // the buffer.
        Begin(first);
        for (int i = first + 1; i <= last; ++i) Push(int16_t(i));
        ASSERT_EQ(Listen(1), std::vector{first});
    }
    // Playing begins with this packet, and what is pushed from now on isn't old. The mixer learns
    // the codec's rate; until then it gets silence.
    void Begin(int16_t number) {
        Push(number);
        clock_.Advance(20);  // a single packet waits for company
        ASSERT_EQ(Pull(), std::nullopt);
        ASSERT_EQ(mixer_.RateCode(), ZEL_RATE_8000);
    }
    tPacketCounters Counters() const {
        tParticipantStatistics statistics;
        EXPECT_TRUE(decoder_.GetStatistics(kPeer, statistics));
        return statistics.packets;
    }

    ManualClock clock_;
    tFakeMixer mixer_;
    tFakeSession session_;
    // Declared after the clock, mixer and session it is given, so that it is destroyed before
    // them.
    Quelta::tDecoder decoder_{1, &mixer_, &session_, clock_};
    std::vector<tKey> keys_;
};

TEST_F(DecoderTest, PacketsPlayInOrderWhateverOrderTheyCameIn) {
    Begin(100);
    for (const int16_t number : {103, 101, 102, 101}) Push(number);
    // The second 101 is rejected and not played again. The fifth place finds the buffer empty and
    // is concealed.
    EXPECT_EQ(Listen(5), (std::vector<int16_t>{100, 101, 102, 103, kConcealed}));
    EXPECT_EQ(Counters().received, 4u);
    EXPECT_EQ(Counters().rejected, 1u);
}

TEST_F(DecoderTest, OldSoundIsSkippedAndItsKeysCount) {
    const uint8_t key[] = {5, 0x90, 0x03, 0x20};
    const auto wait = [&](int16_t from, int16_t to) {
        for (int16_t i = from; i <= to; ++i, clock_.Advance(20)) {
            // In each stretch the twenty-first packet is a key, and the eleventh is never sent.
            if (i == from + 20)
                decoder_.PushPacket(tTestPacket(kPeer, CT_DTMF, i, i * 160, key));
            else if (i != from + 10)
                Push(i);
        }
    };
    wait(1, 100);  // before anybody listens
    EXPECT_EQ(Pull(), std::nullopt);
    EXPECT_EQ(Listen(2), (std::vector<int16_t>{99, 100}));
    // Number 11. The key's number 21 isn't missed.
    EXPECT_EQ(Counters().lost, 1u);
    wait(101, 150);  // the speaker is away
    Push(151);
    Push(152);
    EXPECT_EQ(Listen(2), (std::vector<int16_t>{151, 152}));
    // One from each stretch, though the sound around them was skipped.
    EXPECT_EQ(keys_.size(), 2u);
}

TEST_F(DecoderTest, WhoStoodStillGoesOnWithWhatIsNew) {
    Start(1, 5);
    // 1000 ms are 50 packets, so the sender has meanwhile got from 1 to 51.
    clock_.Advance(1000);
    EXPECT_EQ(Pull(), std::nullopt);
    for (int16_t i = 51; i <= 53; ++i) Push(i);  // what the socket held in between was dropped
    EXPECT_EQ(Listen(2).back(), 53);
}

TEST_F(DecoderTest, SoundFromBeforeAPauseDoesNotDelayWhatFollowsIt) {
    Push(1);
    clock_.Advance(1000);
    tTestPacket packet = Voice(51);
    // The sequence goes on from 1 without a gap while the timestamp is 50 packets further: the
    // sender paused, and nothing was lost.
    packet.sequence = 2;
    packet.marker = true;
    decoder_.PushPacket(packet);
    clock_.Advance(20);
    EXPECT_EQ(Pull(), std::nullopt);
    EXPECT_EQ(Listen(1).back(), 51);
}

TEST_F(DecoderTest, WhenBothWereAwayTheirPauseIsNotPlayed) {
    Start(1, 4);
    clock_.Advance(1000);
    EXPECT_EQ(Pull(), std::nullopt) << "old by now";
    for (int16_t i = 54; i < 57; ++i) {
        tTestPacket packet = Voice(i);
        // 54 becomes 5, which follows 4, so only the timestamps show the pause.
        packet.sequence = uint16_t(i - 49);
        decoder_.PushPacket(packet);
    }
    clock_.Advance(20);
    EXPECT_EQ(Listen(1).back(), 55);
}

TEST_F(DecoderTest, StrangersAndReportsChangeNothing) {
    Push(1);
    tTestPacket stranger = Voice(2);
    stranger.source = 8;
    decoder_.PushPacket(stranger);
    decoder_.PushPacket(Voice(2, TAV_STAT));
    decoder_.PushPacket(Voice(2, CT_VIDEO_H264));
    // Redundant audio is accepted, but not played.
    const uint8_t red[] = {0x60, 1, 2, 3};
    decoder_.PushPacket(tTestPacket(kPeer, CT_REDUNDANT, 2, 320, red));
    // Only the first packet counts: the others have a foreign source or a type that isn't played
    // as voice.
    EXPECT_EQ(Counters().received, 1u);
}

TEST_F(DecoderTest, NinePacketsBehindIsAcceptedTenIsTooLate) {
    Start(100, 102);
    // The distance is counted from 100, which is playing, and not from 102, the newest: 100 - 91 =
    // 9.
    Push(91);
    EXPECT_EQ(Counters().received, 4u);
    Push(90);
    EXPECT_EQ(Counters().received, 4u);
    EXPECT_EQ(Counters().tooLate, 1u);
}

TEST_F(DecoderTest, TheEighthPacketFarAheadBeginsANewStream) {
    Start(100, 100);
    const auto far = [&](int16_t number) {
        tTestPacket packet = Voice(number);
        // Number 2101 gets the time of number 101, so the sequence alone has jumped.
        packet.mediaTimestamp = (number - 2000) * 160;  // the sender's clock goes on
        decoder_.PushPacket(packet);
    };
    for (int16_t i = 2101; i <= 2107; ++i) far(i);
    EXPECT_EQ(Counters().outOfWindow, 7u);
    EXPECT_EQ(Counters().received, 1u);
    far(2108);
    far(2109);
    // Number 100 and the last two. The seven before them stay dropped, even after the new stream
    // has begun.
    EXPECT_EQ(Counters().received, 3u);
    EXPECT_EQ(Listen(2), (std::vector<int16_t>{2108, 2109}));
}

TEST_F(DecoderTest, ASourceThatStopsIsConcealedAndThenSilent) {
    Start(1, 1);
    const std::vector<int16_t> heard = Listen(100);
    // 64 packets of 20 ms: concealment ends after 1.28 s.
    EXPECT_EQ(std::ranges::count(heard, kConcealed), 64);
    EXPECT_EQ(heard.back(), 0);
    // The buffer has begun anew, so the sequence may as well.
    Push(30000);
    Push(30001);
    EXPECT_EQ(Listen(1).back(), 30000);
}

TEST_F(DecoderTest, WhatAnOutageSwallowedIsLost) {
    Start(1, 1);
    Listen(100);
    Push(101);
    Push(102);
    EXPECT_EQ(Listen(1).back(), 101);
    // After 100 packets' time number 101 arrives, so 2 to 100 are missing.
    EXPECT_EQ(Counters().lost, 99u);
    // A sender that was silent has lost nothing.
    Listen(100);
    // Follows 102 directly, so the 2 s without packets count as a pause.
    Push(103);
    Push(104);
    Listen(2);
    EXPECT_EQ(Counters().lost, 99u);
}

TEST_F(DecoderTest, ConcealmentSwitchedOffBeforeTheFirstPacketStaysOff) {
    decoder_.SetParams({.lossConcealment = false});
    Start(1, 1);
    EXPECT_EQ(Listen(2), (std::vector<int16_t>{0, 0}));
}

TEST_F(DecoderTest, ALostPacketIsRebuiltBeforeItIsMissed) {
    decoder_.SetParams({.minimumDelay = 1600});

    tRSEncoder fec;  // 4+1
    tPacketSinkFor parity([&](RTP_Packet& packet) {
        packet.codecType = TAV_FEC;
        decoder_.PushPacket(packet);
        return true;
    });
    std::vector<int16_t> heard;
    for (int16_t i = 1; i <= 60; ++i) {
        const tTestPacket packet = Voice(i);
        // Number 30 isn't delivered, but the encoder below still gets it, so parity covers it.
        // Delivering comes before encoding because Encode may send the parity that follows the
        // packet.
        if (i != 30) decoder_.PushPacket(packet);
        fec.Encode(packet, &parity);
        for (const int16_t number : Listen(1))
            if (number) heard.push_back(number);
    }
    ASSERT_GT(heard.size(), 40u);
    // Some are stretched, to have more time for the next loss; none is left out.
    for (size_t i = 1; i < heard.size(); ++i)
        ASSERT_EQ((heard[i] - heard[i - 1]) / 2, 0) << heard[i];
    // The division above lets differences from -1 to 1 pass. Sorted order leaves 0, the same
    // packet heard longer, and 1, the next one.
    ASSERT_TRUE(std::ranges::is_sorted(heard));
    // A rebuilt packet counts as lost too.
    EXPECT_EQ(Counters().lost, 1u);
    EXPECT_EQ(Counters().rebuilt, 1u);
}

TEST_F(DecoderTest, SoundWaitsNoLongerForParityThanItTakes) {
    tRSEncoder fec;  // 4+1
    tPacketSinkFor parity([&](RTP_Packet& packet) {
        packet.codecType = TAV_FEC;
        decoder_.PushPacket(packet);
        return true;
    });
    int longest = 0;
    for (int16_t i = 1; i <= 2000; ++i) {
        const tTestPacket packet = Voice(i);
        if (i % 50 != 0) decoder_.PushPacket(packet);
        fec.Encode(packet, &parity);
        const int16_t heard = Listen(1)[0];
        // The first packets are left out of the measurement, while the delay still adapts.
        if (i < 200) continue;
        ASSERT_GT(heard, 0) << i;
        // How many packets the sound is behind the sender.
        longest = std::max(longest, i - heard);
    }
    EXPECT_LE(longest, 5);
}

TEST_F(DecoderTest, ParityRebuildsAllThatItCanOfABurst) {
    decoder_.SetParams({.minimumDelay = 3200});
    tRSEncoder fec;
    fec.SetFecType({.dataCount = 4, .parityCount = 2});

    // Bursts of 1 to 6 packets that begin anywhere in a group of 4+2.
    uint32_t sent = 0, possible = 0;
    const auto isLost = [](uint32_t packet) {
        // A burst starts every 31 packets, one more than five groups of 6, so each starts one
        // place later in its group. Burst 1 takes packets 31 and 32, places 1 and 2 of their
        // group. The first 31 packets all arrive.
        const uint32_t burst = packet / 31, place = packet % 31;
        return burst > 0 && place < 1 + burst % 6;
    };
    const auto send = [&](const RTP_Packet& packet) {
        // Counts voice and parity alike, in the order of sending, so that parity can be lost as
        // well.
        if (!isLost(sent++)) decoder_.PushPacket(packet);
        return true;
    };
    tPacketSinkFor parity([&](RTP_Packet& packet) {
        packet.codecType = TAV_FEC;
        return send(packet);
    });
    for (int16_t i = 1; i <= 1500; ++i) {
        // At the start of a group, looks ahead at its six packets. Two parity packets make up for
        // two losses at most, so a group that loses more adds nothing. Of the others only the
        // first four places count, which are voice: packets 31 and 32 add 2.
        if (sent % 6 == 0) {
            uint32_t lost = 0, voice = 0;
            for (uint32_t k = 0; k < 6; ++k)
                lost += isLost(sent + k), voice += k < 4 && isLost(sent + k);
            if (lost <= 2) possible += voice;
        }
        const tTestPacket packet = Voice(i);
        send(packet);
        fec.Encode(packet, &parity);
        Listen(1);
    }
    // Plays out what is still waiting before the counters are compared.
    Listen(30);
    EXPECT_GT(possible, 40u);
    EXPECT_EQ(Counters().rebuilt, possible);
}

TEST_F(DecoderTest, ParityThatWasOffRepairsAsMuchAsBefore) {
    decoder_.SetParams({.minimumDelay = 1600});
    tPacketSinkFor parity([&](RTP_Packet& packet) {
        packet.codecType = TAV_FEC;
        decoder_.PushPacket(packet);
        return true;
    });
    int16_t next = 1;
    uint32_t lost = 0;
    for (const tFecScheme scheme : {tFecScheme{4, 1, 0}, {4, 1, 0}, {4, 2, 0}}) {
        // Sequence numbers run on through next while the encoder starts afresh, so the decoder has
        // to find the new groups by itself.
        tRSEncoder fec;  // as after a pause: it counts from 0
        fec.SetFecType(scheme);
        for (int i = 0; i < 400; ++i) {
            const tTestPacket packet = Voice(next++);
            // The third packet of every second group of four: 25 losses per round. The 200 packets
            // after them arrive whole, so the repairs are done before the count.
            const bool isLost = i < 200 && i % 8 == 6;
            lost += isLost;
            if (!isLost) decoder_.PushPacket(packet);
            fec.Encode(packet, &parity);
            Listen(1);
        }
        EXPECT_EQ(Counters().rebuilt, lost);
    }
}

TEST_F(DecoderTest, RebuiltKeysAndNoiseAreNotPlayedAsSound) {
    tRSEncoder fec;
    std::vector<int16_t> heard;
    tPacketSinkFor parity([&](RTP_Packet& packet) {
        packet.codecType = TAV_FEC;
        decoder_.PushPacket(packet);
        return true;
    });
    for (int16_t i = 1; i <= 12; ++i) {
        tTestPacket packet = Voice(i);
        if (i == 6 || i == 10)
            packet.payloadType = i == 6 ? 101 : 13;
        else if (i == 1)
            Begin(i);
        else
            decoder_.PushPacket(packet);
        fec.Encode(packet, &parity);
    }
    EXPECT_EQ(Listen(11),
              (std::vector<int16_t>{1, 2, 3, 4, 5, kConcealed, 7, 8, 9, kConcealed, 11}));
}

TEST_F(DecoderTest, KeysAreReportedOnceAndEndByThemselves) {
    // The first byte is the key. The second differs in its top bit: with it set the key is over at
    // once, without it the key is held.
    const uint8_t whole[] = {5, 0x90, 0x03, 0x20}, begun[] = {6, 0x10, 0x03, 0x20};
    decoder_.PushPacket(tTestPacket(kPeer, CT_DTMF, 1, 160, whole));
    // The same timestamp means the same key, so it isn't reported again.
    decoder_.PushPacket(tTestPacket(kPeer, CT_DTMF, 2, 160, whole));
    decoder_.PushPacket(tTestPacket(kPeer, CT_DTMF, 3, 1600, begun));
    // Checks at 0 to 1000 ms, and then moves on to 1100 ms. The held key is still down at 1000 ms
    // and released at the next check.
    for (int i = 0; i < 11; ++i, clock_.Advance(100)) decoder_.CheckDTMFTimeouts();
    EXPECT_EQ(keys_, (std::vector<tKey>{{kPeer, 5, ZEL_KEY_PRESSED}, {kPeer, 6, ZEL_KEY_DOWN}}));
    decoder_.CheckDTMFTimeouts();
    EXPECT_EQ(keys_.back(), (tKey{kPeer, 6, ZEL_KEY_UP}));
}

TEST_F(DecoderTest, AKeysPacketsAreNotMissedFromTheVoice) {
    Start(1, 1);
    const uint8_t key[] = {5, 0x90, 0x03, 0x20};
    for (const uint16_t number : {2, 3, 3}) {
        decoder_.PushPacket(tTestPacket(kPeer, CT_DTMF, number, 320, key));
    }
    Push(5);  // 4 is lost
    Listen(4);
    // Numbers 1 and 5. The key's packets aren't counted here, but their numbers 2 and 3 aren't
    // missed either.
    EXPECT_EQ(Counters().received, 2u);
    EXPECT_EQ(Counters().lost, 1u);
}

TEST_F(DecoderTest, APhraseBehindComfortNoiseIsAsLateAsTheOneBefore) {
    Begin(1);
    for (int16_t i = 2; i <= 4; ++i) Push(i);
    int16_t heard = 0;
    for (int16_t i = 5; i <= 30; ++i) {
        tTestPacket packet = Voice(i, i == 10 ? CT_COMFORT_NOISE : CT_USER);
        // Number 20 gets sequence 11, right behind the comfort noise at 10, while its timestamp
        // includes the pause.
        if (i >= 20) packet.sequence = uint16_t(i - 9);
        packet.marker = i == 20;
        if (i <= 10 || i >= 20) decoder_.PushPacket(packet);
        heard = Listen(1)[0];
        // Sound is 4 packets late: after number 5 is sent, 1 is heard. So the noise from 10 lasts
        // from 14 on, and 20 can't be heard before 24.
        if (i < 24 && i >= 14) {
            EXPECT_EQ(heard, kConcealed) << i;
        }
    }
    // 30 - 26 = 4, the same delay as before the pause.
    EXPECT_EQ(heard, 26);
    EXPECT_EQ(Counters().lost, 0u);
}

TEST_F(DecoderTest, SettingsReachPresentAndFutureParticipantsAndTheMixer) {
    Push(1);
    decoder_.SetParams({.gain = 0.5f});
    decoder_.SetParams({.gain = 0.5f});  // nothing new
    ASSERT_EQ(mixer_.Changes().size(), 1u);
    EXPECT_EQ(mixer_.Changes()[0].mask, tExtendedIOChannelParams::kGain);

    decoder_.CreateParticipant(3, nullptr);
    // The new participant takes on the set gain only with its first packet, below.
    EXPECT_EQ(mixer_.Registered().gain, 1.0f);  // who says nothing isn't mixed
    decoder_.PushPacket(tTestPacket(3, CT_USER, 1, 160, {}));
    EXPECT_EQ(mixer_.Registered().gain, 0.5f);
    EXPECT_EQ(mixer_.Registered().mask, 0x17Du);
    EXPECT_EQ(decoder_.GetParams().gain, 0.5f);

    uint32_t ids[2] = {};
    // Without room for ids the result is the number of participants; with room, how many were
    // written.
    EXPECT_EQ(decoder_.EnumParticipants(nullptr, 0), 2u);
    EXPECT_EQ(decoder_.EnumParticipants(ids, 1), 1u);
    EXPECT_EQ(ids[0], 3u);
    decoder_.Start();
    EXPECT_EQ(decoder_.EnumParticipants(nullptr, 0), 0u);
}

TEST_F(DecoderTest, ACodecThatIsTakenAwayIsNoLongerUsed) {
    Start(1, 3);
    EXPECT_TRUE(decoder_.UnregisterCodec(CT_USER));
    EXPECT_FALSE(decoder_.UnregisterCodec(CT_USER));
    Push(4);
    Push(5);
    // Numbers 2 and 3 were accepted while the codec was there, yet they are silent too: decoding
    // happens only when they are played.
    EXPECT_EQ(Listen(3), (std::vector<int16_t>{0, 0, 0}));
    EXPECT_EQ(mixer_.RateCode(), ZEL_RATE_16000);
    EXPECT_FALSE(decoder_.RegisterCodec(nullptr, CT_USER));
    EXPECT_EQ(decoder_.GetError(), -2);
}

TEST_F(DecoderTest, CountsWhatWasPlayedAlikeAtEveryRate) {
    PcmCodec wide(ZEL_RATE_48000);
    ASSERT_TRUE(decoder_.RegisterCodec(wide.DecoderClass(), CT_USER + 1));
    const std::vector<uint8_t> payload(2 * 960);  // 20 ms
    for (uint16_t number = 1; number <= 3; ++number)
        decoder_.PushPacket(
            tTestPacket(kPeer, CT_USER + 1, number, uint32_t{number} * 160, payload));
    clock_.Advance(20);
    Listen(2);
    tLastPacketInfo last;
    ASSERT_TRUE(decoder_.GetLastPacketInfo(kPeer, last));
    EXPECT_EQ(mixer_.RateCode(), ZEL_RATE_48000);
    EXPECT_NEAR(last.playedSamples, 160, 1);  // 10 ms
    // The codec is local and ends before the decoder, a member of the fixture, so it has to be
    // taken out first.
    decoder_.UnregisterCodec(CT_USER + 1);
}

TEST_F(DecoderTest, TellsWherePlayoutStands) {
    Start(10, 12);
    tLastPacketInfo last;
    ASSERT_TRUE(decoder_.GetLastPacketInfo(kPeer, last));
    EXPECT_EQ(last.rtpTimestamp, 1600u);
    // Start has played packet 10 in full, hence its timestamp of 10 * 160 and 20 ms.
    EXPECT_EQ(last.playedSamples, 320u);  // 20 ms, counted at 16 kHz

    tParticipantInfo info;
    ASSERT_TRUE(decoder_.GetParticipantInfo(kPeer, info));
    EXPECT_EQ(info.codecType, CT_USER);
    EXPECT_EQ(info.payloadType, 96u);

    const auto clockRef = decoder_.GetClockRef(kPeer);
    tClockInfo clock;
    EXPECT_TRUE(clockRef->Invoke(clock));
    EXPECT_EQ(clock.timestamp, 1600u);
    decoder_.DeleteParticipant(kPeer);
    // The reference may outlive the participant; it then fails instead of telling a time.
    EXPECT_FALSE(clockRef->Invoke(clock));
    EXPECT_FALSE(mixer_.HasOutput());
}

TEST_F(DecoderTest, ARunningCallAllocatesNothing) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    int16_t number = 0;
    const auto run = [&](int16_t packets) {
        for (const int16_t end = int16_t(number + packets); number < end;) {
            // Every twentieth packet is missing, so losses are part of what is measured.
            if (++number % 20) Push(number);
            Pull();
            Pull();
        }
    };
    // Lets buffers grow to their size before the counting starts.
    run(200);
    const AllocationCounter counter;
    run(500);
    EXPECT_EQ(counter.Count(), 0u);
}

TEST_F(DecoderTest, PushingPullingAndSettingMayMeet) {
    std::thread mixing([&] {
        // Asks the mixer directly, since the fixture's Pull would also move the clock.
        for (int i = 0; i < 400; ++i) mixer_.Pull();
    });
    std::thread setting([&] {
        for (int i = 0; i < 100; ++i) {
            decoder_.SetParams({.minimumDelay = uint32_t(i), .mute = (i & 1) != 0});
            decoder_.SetInBandDetectionEnabled(i & 1);
            decoder_.SetDTMFListener(i & 1 ? this : nullptr);
            decoder_.ResetAllJitterBuffers();
            tClockInfo clock;
            decoder_.GetClockRef(kPeer)->Invoke(clock);
            Counters();
        }
    });
    for (int16_t i = 1; i < 200; ++i) Push(i);
    mixing.join();
    setting.join();

    // With both threads joined, known settings and an empty buffer show whether the decoder still
    // works. Only the last two packets have to be heard, each once.
    decoder_.SetParams({.minimumDelay = 0, .mute = false});
    decoder_.ResetAllJitterBuffers();
    for (int16_t i = 1000; i < 1004; ++i) Push(i);
    clock_.Advance(20);
    const std::vector<int16_t> heard = Listen(6);
    for (const int16_t i : {1002, 1003}) EXPECT_EQ(std::ranges::count(heard, i), 1) << i;
}

// From packet 4 on it has twice the rate.
class tWideningDecoder final : public tNumberingDecoder {
public:
    uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override {
        const uint32_t bytes = tNumberingDecoder::Decode(out, in, lost);
        // Decoding comes first because it puts the packet's number into out. The rate thus changes
        // during the call, and GetRateCode answers differently afterwards.
        if (out[0] >= 4) rateCode_ = ZEL_RATE_16000;
        return bytes;
    }
    uint32_t GetRateCode() const override { return rateCode_; }

private:
    uint32_t rateCode_ = ZEL_RATE_8000;
};
const tNumberingDecoderClass<tWideningDecoder> kWideningDecoderClass;

class WideningDecoderTest : public DecoderTest {
protected:
    WideningDecoderTest() : DecoderTest(&kWideningDecoderClass) {}
};

TEST_F(WideningDecoderTest, ACodecMayChangeItsRateOnTheWay) {
    Begin(1);
    for (int16_t i = 2; i <= 8; ++i) Push(i);
    EXPECT_EQ(Listen(3), (std::vector<int16_t>{1, 2, 3}));
    // The mixer gets silence once while it learns the new rate, as at the start of playing.
    EXPECT_EQ(Pull(), std::nullopt);
    EXPECT_EQ(mixer_.RateCode(), ZEL_RATE_16000);
    // The same number of samples lasts half as long at twice the rate, so each pull now plays a
    // whole packet.
    EXPECT_EQ(Pull(), 4);
    EXPECT_EQ(Pull(), 5);
}

class RecoveringDecoderTest : public DecoderTest {
protected:
    RecoveringDecoderTest() : DecoderTest(&kRepeatingDecoderClass) {}
};

TEST_F(RecoveringDecoderTest, LostPacketsComeBackFromCopiesInLaterOnes) {
    Begin(1);
    for (const int16_t number : {2, 4, 5, 8, 9}) Push(number);
    // 3 comes back from a later packet, and so do 6 and 7, though they are missing one after the
    // other.
    EXPECT_EQ(Listen(9), (std::vector<int16_t>{1, 2, 3, 4, 5, 6, 7, 8, 9}));
    EXPECT_EQ(Counters().lost, 3u);
    EXPECT_EQ(Counters().rebuilt, 3u);
}

TEST_F(RecoveringDecoderTest, PacketsThatNobodyDecodesMayFollowCopies) {
    Begin(1);
    for (const int16_t number : {2, 4}) Push(number);
    // No decoder is registered for this type, so its place stays silent, while 3 still comes back
    // from its copy.
    decoder_.PushPacket(Voice(5, CT_G711_ALAW));
    EXPECT_EQ(Listen(6), (std::vector<int16_t>{1, 2, 3, 4, 0, 0}));
}

TEST_F(RecoveringDecoderTest, CopiesSoonComeInTimeForTwoLossesInARow) {
    std::vector<int16_t> heard;
    for (int16_t i = 1; i <= 100; ++i) {
        // Numbers such as 10 and 11 are missing together. Number 1 is missing too, so playing
        // starts with 2.
        if (i % 10 != 0 && i % 10 != 1) Push(i);
        for (const int16_t number : Listen(1)) heard.push_back(number);
    }
    // The first time nobody knows yet that copies come; the second time playing waits for them.
    EXPECT_EQ(std::ranges::count(heard, kConcealed), 2);
    // Sound has settled 2 packets behind the sender: 100 - 98.
    EXPECT_EQ(heard.back(), 98);
}

}  // namespace
