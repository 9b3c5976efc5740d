/*
 * Plays packet scripts through a decoder on a clock moved by hand, and measures what a listener
 * would hear. Play puts a number into each packet, which the numbering codec brings back as sample
 * values, so a pulled block tells which packet it came from and how long ago that was sent. In
 * each millisecond the packets that are due go in first, then the mixer may pull, then the clock
 * moves on. The tests set limits for the delay, the concealed and silent time and the packet
 * counts.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "base/codec_types.h"
#include "media/decoder.h"
#include "media/fake_mixer.h"
#include "media/numbering_codec.h"
#include "media/packet_script.h"
#include "media/test_packet.h"
#include "rtp/rx_stat.h"

namespace {

constexpr uint32_t kPeer = 7;
constexpr uint32_t kPullMs = 10;

struct tHeard {
    std::map<uint32_t, uint32_t> delayMs;  // by the time at which it was measured
    uint32_t concealedMs = 0;
    uint32_t silentMs = 0;  // after the first sound
    tParticipantStatistics statistics;

    // The range includes fromMs but not toMs. The result is 0 if no packet was heard in it.
    uint32_t LongestDelay(uint32_t fromMs, uint32_t toMs = 0xFFFFFFFF) const {
        uint32_t longest = 0;
        for (auto it = delayMs.lower_bound(fromMs); it != delayMs.end() && it->first < toMs; ++it)
            longest = std::max(longest, it->second);
        return longest;
    }
};

// Plays a script to its end through a decoder and a mixer that pulls 10 ms at a time.
tHeard Play(const std::string& name) {
    const auto script = tPacketScript::Load(ZEL_TEST_DATA "/packets/" + name + ".txt");
    ManualClock clock{0xFFFFFFFF - 5000};  // wraps on the way
    tFakeMixer mixer;
    tRxStatRegistry statistics(clock);
    // Declared after the clock, the mixer and the statistics, so that it is destroyed before them.
    Quelta::tDecoder decoder(1, &mixer, nullptr, clock);
    decoder.RegisterCodec(&kNumberingDecoderClass, CT_USER);
    // The source must be added first, because FindStat looks it up for the participant.
    statistics.AddSource(kPeer);
    decoder.CreateParticipant(kPeer, statistics.FindStat(kPeer));

    tHeard heard;
    // Indexed by packet number, 1 to 30000; entry 0 stays unused.
    std::vector<uint32_t> sentMs(30001);
    auto next = script.Packets().begin();
    bool started = false;
    for (uint32_t ms = 0; ms < script.LengthMs(); ++ms, clock.Advance(1)) {
        // Stops at the first packet that is not yet due, so the script must be in order of
        // arrival. A packet that arrives at 20400 us goes in at 21 ms.
        for (; next != script.Packets().end() && next->arrivalUs <= ms * 1000; ++next) {
            // Numbers start at 1 because 0 means silence. After 30000 they begin again at 1, and
            // sentMs then holds the newer time.
            const int16_t number = int16_t((next - script.Packets().begin()) % 30000 + 1);
            sentMs[number] = next->sentUs / 1000;
            std::array<uint8_t, 20> payload{};
            std::memcpy(payload.data(), &number, sizeof(number));
            tTestPacket packet(kPeer, CT_USER, next->sequence, next->timestamp, payload);
            packet.marker = next->marker;
            packet.arrivalTime = clock.TickMs();
            statistics.Update(packet, 1);
            decoder.PushPacket(packet);
        }
        // Pulls at 3, 13, 23 ms and so on, after the packets of that millisecond went in.
        if (ms % kPullMs != 3) continue;
        const auto samples = mixer.Pull();
        const int16_t first = samples[0];
        // Only a packet's number counts as a first sound, so the silence before it is not held
        // against the decoder.
        started |= first > 0;
        if (first > 0) heard.delayMs[ms] = ms - sentMs[first];
        if (first == tNumberingDecoder::kConcealed) heard.concealedMs += kPullMs;
        if (first == 0 && started) heard.silentMs += kPullMs;
    }
    decoder.GetStatistics(kPeer, heard.statistics);
    return heard;
}

}  // namespace

TEST(PlayoutScript, SteadyPacketsAreNeitherConcealedNorHeldBack) {
    const tHeard heard = Play("steady");
    EXPECT_EQ(heard.concealedMs, 0u);
    EXPECT_EQ(heard.silentMs, 0u);
    EXPECT_LE(heard.LongestDelay(0), 60u);
    EXPECT_EQ(heard.statistics.packets.received, 1500u);
}

TEST(PlayoutScript, JitterCostsNoMoreThanItsOwnDelay) {
    const tHeard heard = Play("jitter");
    EXPECT_LE(heard.concealedMs, 40u);
    EXPECT_EQ(heard.silentMs, 0u);
    EXPECT_LE(heard.LongestDelay(0), 100u);
    EXPECT_EQ(heard.statistics.packets.lost, 0u);
}

TEST(PlayoutScript, TheDelayOfAStallIsGoneTenSecondsLater) {
    const tHeard heard = Play("stall");
    const uint32_t released = 10600;
    EXPECT_NEAR(heard.concealedMs, 600, 20);
    // Shows that the stall did cause a long delay; without this, the limit for the time from 20600
    // ms on would prove little.
    EXPECT_GT(heard.LongestDelay(released, released + 1000), 500u);
    EXPECT_LE(heard.LongestDelay(released + 10000), 60u);
    EXPECT_EQ(heard.silentMs, 0u);
    EXPECT_EQ(heard.statistics.packets.lost, 0u);
}

TEST(PlayoutScript, EachLossIsConcealedForItsOwnLength) {
    for (const char* script : {"single_losses", "bursts"}) {
        SCOPED_TRACE(script);
        const tHeard heard = Play(script);
        EXPECT_EQ(heard.statistics.packets.lost, 100u);
        // Each lost packet stands for 20 ms, so 100 of them make 2000 ms, with nothing concealed
        // too long or too short.
        EXPECT_EQ(heard.concealedMs, 100u * 20);
        EXPECT_EQ(heard.silentMs, 0u);
        EXPECT_LE(heard.LongestDelay(0), 60u);
    }
}

TEST(PlayoutScript, AFastSenderIsCaughtUpWith) {
    const tHeard heard = Play("fast_clock");  // 240 ms ahead in the end
    EXPECT_EQ(heard.concealedMs, 0u);
    EXPECT_EQ(heard.silentMs, 0u);
    EXPECT_LE(heard.LongestDelay(0), 70u);
}

TEST(PlayoutScript, ASenderThatBeginsAnewIsHeardAgainAtOnce) {
    const tHeard heard = Play("restart");
    // The gap may be filled by concealment or by silence, so the sum is limited.
    EXPECT_LE(heard.concealedMs + heard.silentMs, 100u);
    EXPECT_LE(heard.LongestDelay(0), 60u);
    EXPECT_EQ(heard.statistics.packets.received, 998u);
    EXPECT_EQ(heard.statistics.packets.rejected, 2u);
}

TEST(PlayoutScript, PausesAreKeptAndCostNothing) {
    const tHeard heard = Play("pauses");
    // Pauses are meant to be heard as such, so silent time has no limit here.
    EXPECT_LE(heard.LongestDelay(0), 60u);
    EXPECT_EQ(heard.statistics.packets.received, 600u);
    EXPECT_EQ(heard.statistics.packets.lost, 0u);
}
