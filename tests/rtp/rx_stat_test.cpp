/*
 * Checks the receive statistics of a source: byte rates, spread of the delay, loss, order and
 * timing. The fixture feeds packets to a single tRxStat under a clock that moves only when told,
 * so arrival times are exact and results can be computed by hand or by a slow second method. Media
 * time runs at 8 ticks a millisecond throughout, and so spreads are in eighths of a millisecond.
 * The last test covers the registry that passes packets to the statistics of their source.
 */
#include "rtp/rx_stat.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>

#include "base/codec_types.h"

namespace {

struct RxStat : testing::Test {
    ManualClock clock{0xFFFFF000};  // the ticks wrap early in each test
    tRxStat stat{7, clock};

    void Receive(uint16_t sequence, uint32_t mediaTime, bool fec = false) {
        RTP_Packet packet;
        packet.codecType = fec ? TAV_FEC : CT_ZANT_V2_5;
        packet.isFec = fec;
        packet.sequence = sequence;
        packet.mediaTimestamp = mediaTime;
        packet.payloadSize = 100;
        packet.arrivalTime = clock.TickMs();
        stat.Update(packet, 3);
    }
    // 20 ms of media each 20 ms; every other packet comes `late` ms behind its time.
    void ReceiveStream(uint32_t count, uint32_t late = 0) {
        for (uint32_t i = 0; i < count; ++i) {
            // The wait is taken off the pause after the packet, so the pace stays at 20 ms and
            // only the delay of the odd packets changes.
            const uint32_t wait = i % 2 ? late : 0;
            clock.Advance(wait);
            Receive(static_cast<uint16_t>(i), i * 160);
            clock.Advance(20 - wait);
        }
    }
};

}  // namespace

TEST_F(RxStat, KnowsNothingAtFirst) {
    // 20 packets cover 400 ms, too little to measure rates or spread, but the plain totals count
    // from the start: 20 * 100 bytes of payload, and 40 bytes more per packet in totalBytes.
    ReceiveStream(20);
    const tRxCounters counters = stat.GetCounters();
    EXPECT_EQ(counters.spread, tRxCounters::kUnknownSpread);
    EXPECT_EQ(counters.smoothedSpread, tRxCounters::kUnknownSpread);
    EXPECT_EQ(counters.mediaRate, tRxCounters::kUnknownRate);
    EXPECT_EQ(counters.timingA, 0xFFFFFFFFu);
    EXPECT_EQ(counters.mediaBytes, 2000u);
    EXPECT_EQ(counters.totalBytes, 2800u);
    EXPECT_EQ(counters.ageMs, 400u);
}

TEST_F(RxStat, MeasuresRatesAndTheSpreadOfTheDelay) {
    ReceiveStream(3000, 10);  // the history holds 2048
    const tRxCounters counters = stat.GetCounters();
    // 100 bytes each 20 ms are 5000 bytes a second. Only overheadRate includes the 40 extra bytes
    // per packet: 140 * 50 = 7000.
    EXPECT_NEAR(counters.mediaRate, 5000, 30);
    EXPECT_NEAR(counters.totalRate, 5000, 30);
    EXPECT_NEAR(counters.overheadRate, 7000, 40);
    EXPECT_NEAR(counters.spread, 40, 1);  // half of 10 ms, in 1/8 ms
    EXPECT_NEAR(counters.smoothedSpread, 40, 1);

    const tRxReport report = stat.GetReport();
    EXPECT_EQ(report.source, 7u);
    EXPECT_EQ(report.flags, 3);
    EXPECT_EQ(report.sequence, 2999);
    EXPECT_EQ(report.mediaTime, 2999u * 160 + 80);  // 10 ms after the last packet
    EXPECT_EQ(report.lossFraction, 0);
    EXPECT_NEAR(report.driftA, 0, 4096 / 10);
    EXPECT_NEAR(report.driftB, 0, 8192 / 100);
    EXPECT_EQ(report.argument, 3);
}

TEST_F(RxStat, TheSpreadIsThatOfTheLastThreeSeconds) {
    std::mt19937 random(1);
    std::deque<int64_t> delays;  // of the packets that count
    std::deque<uint32_t> arrivals;
    for (uint32_t i = 0; i < 20000; ++i) {
        // First slower, then faster than the history is long.
        clock.Advance(i < 5000 ? random() % 40 : random() % 2);
        const uint32_t now = clock.TickMs() * 8;
        const int32_t delay = static_cast<int32_t>(random() % 1000) - 500;
        Receive(static_cast<uint16_t>(i), now + static_cast<uint32_t>(delay));
        delays.push_back(delay);
        arrivals.push_back(now);
        // The unsigned difference stays right when the tick count wraps; 24000 ticks are 3 s.
        while (now - arrivals.front() > 24000 || arrivals.size() > 2048) {
            delays.pop_front();
            arrivals.pop_front();
        }
        if (i < 1000 || i % 97 != 0) continue;
        int64_t sum = 0;
        for (const int64_t one : delays) sum += delay - one;
        // The mean is taken relative to the newest packet and rounded towards zero, which must
        // match exactly. The cast keeps the division signed, as the sum can be negative. For
        // delays 0 and 80 with 80 the newest, sum is 80 and mean 40, and both sides of the maximum
        // give 40.
        const int64_t mean = sum / static_cast<int64_t>(delays.size());
        const auto [low, high] = std::minmax_element(delays.begin(), delays.end());
        ASSERT_EQ(stat.GetCounters().spread, std::max(delay - *low - mean, mean - delay + *high));
    }
}

TEST_F(RxStat, CountsLossAcrossTheWrapAndForEachKind) {
    // Packets older than a second first: without them nothing is known.
    Receive(65534, 0);
    clock.Advance(600);
    Receive(65535, 0);
    clock.Advance(600);
    Receive(1, 0);
    EXPECT_EQ(stat.GetReport().lossFraction, 64);  // one of four
    // The late packet 0 fills the gap, so the loss is taken back.
    Receive(0, 0);
    Receive(2, 0);
    EXPECT_EQ(stat.GetReport().lossFraction, 0);
    Receive(9, 0, true);
    Receive(12, 0, true);
    // Each kind has its own numbering: media expects 65534 to 2, which is 5 packets, and parity 9
    // to 12, which is 4. Only 10 and 11 are missing, 2 of 9.
    EXPECT_EQ(stat.GetReport().lossFraction, 2 * 256 / 9);
    EXPECT_EQ(stat.GetReport().flags & 4, 4);
}

TEST_F(RxStat, TellsNewPacketsFromLateOnes) {
    for (const uint16_t sequence : {0, 1, 3, 2, 3, 65535}) Receive(sequence, 0);
    const tRxOrder order = stat.GetOrder(false);
    // 65535 came last but lies before 0, so the base moves down to it. Late are 2, the second 3
    // and 65535; the duplicate is counted as seen as well.
    EXPECT_EQ(order.base, 65535);
    EXPECT_EQ(order.highest - order.base, 4u);
    EXPECT_EQ(order.seen, 6u);
    EXPECT_EQ(order.late, 3u);
    EXPECT_EQ(stat.GetOrder(true).seen, 0u);
}

TEST_F(RxStat, TimingApproachesItsReferences) {
    uint32_t a = 0, b = 0;
    for (int i = 0; i < 200; ++i) stat.UpdateTiming({1, 1000, 0}, 0, 1800, a, b);
    EXPECT_NEAR(a, 100, 1);
    EXPECT_EQ(b, 0xFFFFFFFFu);
    stat.Reset();
    EXPECT_EQ(stat.GetCounters().timingA, 0xFFFFFFFFu);
}

TEST(RxStatRegistry, RoutesPacketsToTheirSource) {
    tRxStatRegistry registry;
    RTP_Packet packet;
    packet.source = 5;
    packet.codecType = CT_G729;
    EXPECT_EQ(registry.Update(packet, 0), -21);
    registry.AddSource(5);
    const auto stat = registry.FindStat(5);
    // Adding a source again must keep its statistics, not start new ones.
    registry.AddSource(5);
    EXPECT_EQ(registry.FindStat(5), stat);
    EXPECT_EQ(registry.Update(packet, 0), 0);
    EXPECT_EQ(stat->GetOrder(false).seen, 1u);
    registry.RemoveSource(5);
    EXPECT_EQ(registry.FindStat(5), nullptr);
}
