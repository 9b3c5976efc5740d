// Rate control of speech, from the packets to the encoder's mode.
#include <gtest/gtest.h>

#include "ars/arrival_analysis.h"
#include "ars/ars_audio_profile.h"
#include "ars/ars_link.h"
#include "ars/burst_loss_analysis.h"
#include "ars/loss_stat_collector.h"

namespace {

// The seconds until `done`, at most `limit`.
template <class Done>
uint32_t SecondsUntil(tArsLink& link, uint32_t limit, Done done) {
    // The condition is tested before each second, so 0 means that it held already. The limit comes
    // back also when it never held, so callers must expect less than the limit to notice a
    // failure.
    uint32_t seconds = 0;
    while (seconds < limit && !done()) {
        link.Run(1000);
        ++seconds;
    }
    return seconds;
}

TEST(Ars, FollowsALinkThatNarrowsForAWhile) {
    struct Case {
        const char* name;
        uint32_t queueMs;
        uint32_t fallSeconds;  // until the speech fits
        double fallLoss;       // on the way there
    };
    for (const Case& c :
         {Case{"drops at once", 200, 4, 0.45}, Case{"queues first", 3000, 7, 0.2}}) {
        SCOPED_TRACE(c.name);
        tArsLink link;
        link.forward = {64000, c.queueMs, 0};
        link.Adapt(tArsLink::kCaller, 60000, 2000, 34200);
        link.Adapt(tArsLink::kCalled, 60000, 2000, 34200);
        link.Run(40000);
        // Speech at 34200 takes 50,000 bit/s with its headers and fits into 64,000.
        EXPECT_EQ(link.Rate(), 34200u);
        EXPECT_EQ(link.TakeLoss(), 0);

        // Now a lower rate alone is not enough. With one frame in a packet even 7700 needs (19 +
        // 40) * 8 * 50 = 23,600 bit/s, so the small loss expected further down also calls for more
        // frames in a packet.
        link.forward.capacity = 20000;
        EXPECT_LE(SecondsUntil(link, 20, [&] { return link.Rate() < 10000; }), c.fallSeconds);
        // The last TakeLoss set the counters back, so this is the loss of the way down alone.
        EXPECT_LE(link.TakeLoss(), c.fallLoss);
        link.Run(30000);
        EXPECT_LE(link.TakeLoss(), 0.02);

        link.forward.capacity = 64000;
        // 4 s for each step; what looks like trouble on the way costs another 20 to 30.
        EXPECT_LT(SecondsUntil(link, 100, [&] { return link.Rate() == 34200; }), 100u);
        EXPECT_EQ(link.TakeLoss(), 0);
        EXPECT_EQ(link.Rate(tArsLink::kCalled), 34200u);  // nothing was wrong on the way back
    }
}

TEST(Ars, KeepsSpeechGoodThroughFewLossesAndGivesWayToMany) {
    struct Case {
        double loss, least, most;  // rates on average
    };
    for (const Case& c : {Case{0.01, 30000, 34200}, Case{0.1, 30000, 34200},
                          Case{0.2, 30000, 34200}, Case{0.45, 0, 15000}}) {
        constexpr uint32_t kLinks = 5, kSeconds = 60;
        double rates = 0;
        for (uint32_t seed = 1; seed <= kLinks; ++seed) {
            tArsLink link(seed);
            link.forward.loss = c.loss;
            link.Adapt(tArsLink::kCaller, 60000, 2000, 34200);
            // The rate is added after each second has run, so the sum has 5 * 60 samples and the
            // divisions below give their mean.
            for (uint32_t i = 0; i < kSeconds; ++i, rates += link.Rate()) link.Run(1000);
        }
        EXPECT_GE(rates / kLinks / kSeconds, c.least) << c.loss;
        EXPECT_LE(rates / kLinks / kSeconds, c.most) << c.loss;
    }
}

// Protection is tried before the next rate.
TEST(Ars, RisesInBothDirectionsAtOnceWithProtectionOfItsOwn) {
    tArsLink link;
    constexpr std::array kEnds{tArsLink::kCaller, tArsLink::kCalled};
    for (uint32_t end : kEnds) link.Adapt(end, 60000, 2000, 14300);
    for (uint32_t end : kEnds) {
        // Both ends share one clock, so the wait for the called end begins only where the caller's
        // ended. Parity packets are counted from the start, and an end that rose at the same time
        // is done at once.
        EXPECT_LE(SecondsUntil(link, 35, [&] { return link.ParityPackets(end) >= 5; }), 34u);
    }
    link.Run(60000);
    for (uint32_t end : kEnds) EXPECT_EQ(link.Rate(end), 34200u);
}

// A line that carries what is sent, but all of it late.
TEST(Ars, LeavesNoQueueStanding) {
    // Each of these lines is too narrow for the 50,000 bit/s of the start, and with room for a
    // second of waiting it shows that by delay before it loses anything.
    for (uint32_t capacity = 20'000; capacity <= 48'000; capacity += 1000) {
        tArsLink link;
        link.forward = {capacity, 1000, 0};
        link.Adapt(tArsLink::kCaller, 60000, 2000, 34200);
        link.Run(20000);
        uint32_t late = 0;
        // Looks at the queue ten times a second for a minute. At most 120 late samples of 600
        // means that the queue may be long for a fifth of the time, as when a higher rate is
        // tried.
        for (int i = 0; i < 600; ++i, late += link.QueueMs() > 300) link.Run(100);
        EXPECT_LE(late, 120u) << capacity;
    }
}

TEST(Ars, TellsAFullLineFromOneThatLosesAlsoWhileTheRateStays) {
    // Rate control stays off here, so 50,000 bit/s go out throughout. At 45,000 a packet takes
    // 22.2 ms where one comes each 20 ms, and the queue grows by about 1.1 s in ten seconds. At
    // 36,000 the short queue is soon full and about 28 % are lost.
    for (const auto& [line, isFull] : {std::pair{tArsLink::Way{45'000, 1000, 0}, true},
                                       {tArsLink::Way{36'000, 90, 0}, false},  // copies still help
                                       {tArsLink::Way{1'000'000, 200, 0.1}, false}}) {
        tArsLink link;
        // A while on the free link first, so that there is a normal delay to compare with.
        link.Run(5000);
        link.forward = line;
        link.Run(10'000);
        EXPECT_EQ(link.RateControl(tArsLink::kCaller).IsLineFull(), isFull);
    }
}

TEST(Ars, StaysWithinTheClientsRangeAndLeavesOthersAlone) {
    tArsLink link;
    link.Adapt(tArsLink::kCaller, 21000, 14000, 15000);
    // The highest rate that is not above the 15000 asked for.
    EXPECT_EQ(link.Rate(), 14300u);
    link.Run(100000);
    EXPECT_EQ(link.Rate(), 20800u);
    link.forward.capacity = 5000;
    link.Run(20000);
    // Speech at 14300 doesn't fit into 5000 bit/s, but the client's minimum of 14000 rules out the
    // next lower rate, 9800.
    EXPECT_EQ(link.Rate(), 14300u);

    EXPECT_EQ(link.Rate(tArsLink::kCalled), 34200u);  // never switched on
}

TEST(Ars, TellsTheClientOfTheWay) {
    tArsLink link;
    link.forward.loss = 0.05;
    link.Adapt(tArsLink::kCaller, 60000, 2000, 34200);
    link.Run(20000);
    tArsStatistics statistics;
    ASSERT_TRUE(
        link.RateControl(tArsLink::kCaller).GetStatistics(tArsLink::kCalled, 120, statistics));
    // Twice the delay of 30 ms, and the time to send: a voice packet of 125 bytes takes 1 ms at
    // 1,000,000 bit/s.
    EXPECT_NEAR(statistics.roundTrip, 62, 5);
    ASSERT_TRUE(
        link.RateControl(tArsLink::kCalled).GetStatistics(tArsLink::kCaller, 120, statistics));
    // Losses are known where the packets arrive, so the called end is asked about them.
    EXPECT_GT(statistics.losses.bursts, 0u);
    EXPECT_GT(statistics.losses.burstLoss, statistics.losses.gapLoss);
    EXPECT_FALSE(link.RateControl(tArsLink::kCalled).GetStatistics(99, 120, statistics));
}

TEST(ArsAudioProfile, TriesProtectionBeforeTheNextRate) {
    tArsAudioProfile profile(CT_ZANT_V2_5, {10000, 14000, 30000}, 3);
    tArsMode mode;
    profile.SetRate(10000, mode);
    EXPECT_EQ(mode.audio.grouping, 3u);
    std::vector<std::pair<uint32_t, uint32_t>> steps;  // rate, parity packets
    while (steps.size() < 10 && profile.RateUp(mode)) {
        steps.emplace_back(mode.audio.rateIndex, mode.audio.fec.parityCount);
    }
    // Seven steps and not ten, since RateUp returns false at the last rate, which gets no
    // protection to try. Index 1 goes on to five parity packets, before a step from 14000 to 30000
    // that more than doubles the rate.
    EXPECT_EQ(steps, (decltype(steps){{0, 1}, {0, 2}, {1, 0}, {1, 1}, {1, 2}, {1, 5}, {2, 0}}));

    tArsMode encrypted;
    profile.SetRate(10000, encrypted);
    encrypted.audio.takesParity = false;
    EXPECT_TRUE(profile.RateUp(encrypted));
    EXPECT_EQ(encrypted.audio.rateIndex, 1u);

    // A failed try loses its protection, a failed rate goes.
    tArsMode saved;
    profile.SetRate(10000, saved);
    mode.audio.fec = {4, 1, 0};
    // The loop above left the mode at index 2. The first call only takes the protection away; the
    // second goes down by one rate, to index 1, and not as far as the saved index 0.
    profile.BackTo(saved, mode);
    EXPECT_EQ(mode.audio.rateIndex, 2u);
    EXPECT_FALSE(mode.audio.fec.IsOn());
    profile.BackTo(saved, mode);
    EXPECT_EQ(mode.audio.rateIndex, 1u);
}

TEST(ArsSlots, RestTenMinutesBeforeANumberIsUsedAgain) {
    struct Thing {
        explicit Thing(uint32_t) {}
    };
    tArsSlots<Thing> slots;
    for (uint32_t i = 1; i <= 11; ++i) EXPECT_EQ(slots.Add(0), i);
    for (uint32_t i = 1; i <= 11; ++i) slots.Remove(i, i);
    // Number 1 was given back at 1 ms and has rested for 599,999 ms, one too few, so a new number
    // is made. At 700,000 it is free again.
    EXPECT_EQ(slots.Add(600000), 12u);
    EXPECT_EQ(slots.Add(700000), 1u);
    EXPECT_FALSE(slots.Find(0) || slots.Find(2) || slots.Find(13));
}

TEST(ArrivalAnalysis, CountsLossesRepetitionsAndLateComers) {
    tArrivalAnalysis analysis(8000);
    const auto push = [&](uint16_t sequence) {
        // Both times are the same multiple of the sequence number, so the packets differ in
        // nothing but their order.
        return analysis.OnPacket(sequence * 160u, sequence * 160u, sequence);
    };
    push(65534);
    EXPECT_FALSE(push(65535));
    EXPECT_TRUE(push(3));
    // Between 65535 and 3 the numbers 0, 1 and 2 are missing: the count goes on across the wrap.
    // When 1 comes after all it is taken off again.
    EXPECT_EQ(analysis.Lost(), 3u);
    push(1);
    EXPECT_EQ(analysis.Lost(), 2u);
    push(1);
    EXPECT_EQ(analysis.Duplicates(), 1u);
    // Strangers change nothing until they are many.
    for (uint16_t i = 0; i < 10; ++i) push(1000 + i);
    // The leap from 3 to 1000 is not counted as loss, neither now nor when the new numbers are
    // accepted. After that only 1011 is missing, which makes 2 + 1 = 3.
    EXPECT_EQ(analysis.Lost(), 2u);
    push(1010);
    push(1012);
    EXPECT_EQ(analysis.Lost(), 3u);
}

TEST(BurstLossAnalysis, AsksForProtectionThatFitsTheLosses) {
    tBurstLossAnalysis analysis(5, 0.45f);
    uint32_t now = 0;
    uint16_t sequence = 0;
    const auto run = [&](uint32_t packets, uint32_t loseEvery) {
        for (uint32_t i = 1; i <= packets; ++i, now += 10) {
            // A lost packet still uses up its sequence number and its 10 ms, so the analysis sees
            // a gap and no pause.
            if (++sequence, i % loseEvery != 0) analysis.OnPacket(now, sequence);
        }
    };
    run(1600, 100000);
    EXPECT_EQ(analysis.GetRequest().parity, 0);
    // Single losses of one in twenty over 16 s, for which one parity packet to five is enough.
    run(1600, 20);
    EXPECT_EQ(analysis.GetRequest().parity, 1);
    // Packets that change places are no loss.
    const uint16_t late = sequence - 1;
    analysis.OnPacket(now, late);
    EXPECT_EQ(analysis.GetRequest().parity, 1);
    // After 21 s without loss the parity is given up, while the group size from the constructor
    // stays.
    run(2100, 100000);
    EXPECT_EQ(analysis.GetRequest().parity, 0);
    EXPECT_EQ(analysis.GetRequest().data, 5);
}

TEST(ArsCollectors, MeasureNothingFromOnePacketAfterAPause) {
    tStreamStatCollector received(0);
    RTP_Packet packet;
    packet.payloadType = 120;
    packet.payloadSize = 80;
    const auto build = [&](uint32_t now) {
        std::array<tArsFeedbackRecord, 4> records;
        EXPECT_EQ(received.BuildRecords(now, records), 1u);
        return records[0];
    };
    uint32_t now = 0;
    for (; now < 1000; now += 20, ++packet.sequence, packet.mediaTimestamp += 160) {
        received.PushPacket(now, 8000, packet);
    }
    const tArsFeedbackRecord steady = build(now);
    // 80 bytes each 20 ms are 4000 bytes or 32,000 bit/s.
    EXPECT_NEAR(steady.receiveRate, 32000, 700);
    EXPECT_EQ(steady.jitter, 0);

    now += 1300;
    // The timestamp moves on by the pause, 8 for each millisecond, so the packet is on time and
    // next in order. What is missing is only a second packet since the last record to measure a
    // rate between.
    packet.mediaTimestamp += 1300 * 8;
    received.PushPacket(now, 8000, packet);
    const tArsFeedbackRecord record = build(now);
    EXPECT_EQ(record.receiveRate, tArsFeedbackRecord::kNone32);
    EXPECT_EQ(record.flags & tArsFeedbackRecord::kReceiveRate, 0);
}

}  // namespace
