/*
 * Drives tOutgoingQueue with a hand-turned clock and checks in which order packets leave and how
 * far apart. Push fills the queue, Pop takes out one packet if the pacing lets it go, and Drain
 * steps the clock until nothing is left. Pacing depends on what was sent before, so the steps
 * within a test build on each other.
 */
#include "rtp/outgoing_queue.h"

#include <gmock/gmock.h>

#include <vector>

#include "base/codec_types.h"
#include "support/allocation_counter.h"

namespace {

using testing::ElementsAre;

struct OutgoingQueue : testing::Test {
    tRawPool pool{8192};
    ManualClock clock;
    tOutgoingQueue queue{pool, 0, clock};
    // The sums below count a packet as 1000 bytes, 64 more than this payload, so another size
    // shifts the expected times.
    std::vector<uint8_t> payload = std::vector<uint8_t>(936, 5);
    std::vector<uint16_t> sent;

    void Push(uint16_t sequence, uint32_t codecType = CT_ZANT_V2_5) {
        RTP_Packet packet;
        packet.codecType = codecType;
        packet.sequence = sequence;
        packet.payload = payload.data();
        packet.payloadSize = static_cast<uint32_t>(payload.size());
        ASSERT_TRUE(queue.PushMediaPacket(packet));
    }
    int32_t Pop() {
        tPacketSinkFor sink([this](RTP_Packet& packet) {
            EXPECT_EQ(packet.payload[packet.payloadSize - 1], 5);
            sent.push_back(packet.sequence);
            return true;
        });
        return queue.PopMediaPacket(sink);
    }
    // Turns the clock until the queue is empty; the ms after the start at which packets left.
    std::vector<uint32_t> Drain() {
        std::vector<uint32_t> times;
        for (uint32_t ms = 0; ms < 5000; ++ms, clock.Advance(1)) {
            // Several packets may leave in the same ms. kHeldBack ends the inner loop and lets the
            // clock go on.
            int32_t result;
            while ((result = Pop()) == tOutgoingQueue::kSent) times.push_back(ms);
            if (result == tOutgoingQueue::kEmpty) break;
        }
        return times;
    }
};

}  // namespace

TEST_F(OutgoingQueue, FeedbackOvertakesMediaAndBothKeepTheirOrder) {
    for (uint16_t i = 0; i < 3; ++i) Push(i);
    Push(10, TAV_STAT);
    Push(11, TAV_STAT);
    EXPECT_TRUE(queue.GetEvent().IsSet());
    while (Pop() == tOutgoingQueue::kSent) {
    }
    EXPECT_THAT(sent, ElementsAre(10, 11, 0, 1, 2));
    EXPECT_FALSE(queue.GetEvent().IsSet());
    EXPECT_EQ(Pop(), tOutgoingQueue::kEmpty);

    Push(3);
    queue.Flush();
    EXPECT_EQ(Pop(), tOutgoingQueue::kEmpty);
    EXPECT_FALSE(queue.GetEvent().IsSet());
}

TEST_F(OutgoingQueue, TheFirstPicturesLeaveAtOnce) {
    queue.SetDelayedSending(true);
    for (uint16_t i = 0; i < 3; ++i) Push(i);
    EXPECT_THAT(Drain(), ElementsAre(0, 0, 0));
}

TEST_F(OutgoingQueue, SwitchingDelayOnPacesWhatIsQueuedAndOffLetsItGo) {
    Push(0);
    clock.Advance(600);
    for (uint16_t i = 1; i < 5; ++i) Push(i);
    EXPECT_EQ(Pop(), tOutgoingQueue::kSent);
    queue.SetDelayedSending(true);
    EXPECT_EQ(Pop(), tOutgoingQueue::kSent);
    // Packets 2, 3 and 4 remain. The event stays set, since it tells that something is queued, not
    // that it may leave.
    EXPECT_EQ(Pop(), tOutgoingQueue::kHeldBack);
    EXPECT_TRUE(queue.GetEvent().IsSet());
    queue.SetDelayedSending(false);
    EXPECT_THAT(Drain(), ElementsAre(0, 0, 0));
}

TEST_F(OutgoingQueue, ABurstLeavesAtTheRateOfTheLastSecond) {
    queue.SetDelayedSending(true);
    // 1000 bytes each 10 ms, in pairs: 115 % of that rate is a packet every 8.7 ms.
    uint16_t sequence = 0;
    for (int i = 0; i < 100; ++i) {
        Push(sequence++);
        Push(sequence++);
        for (int ms = 0; ms < 20; ++ms, clock.Advance(1)) Pop();
    }
    while (Pop() != tOutgoingQueue::kEmpty) clock.Advance(1);
    for (int i = 0; i < 20; ++i) Push(sequence++);
    const std::vector<uint32_t> times = Drain();
    ASSERT_EQ(times.size(), 20u);
    // The 20 packets raise the last second from 100 to 120, so a gap is 8.7 / 1.2 = 7.25 ms and 19
    // gaps make about 138 ms.
    EXPECT_NEAR(times.back(), 19 * 8.7 / 1.2, 15);  // the burst itself counts as made

    // It was meant to be less: it waits longer, but not for ever.
    queue.SetMeantRate(400'000);
    for (int i = 0; i < 20; ++i) Push(sequence++);
    // 140 % of 400 kbit/s is 560 bits per ms: 8000 / 560 = 14.3 ms a packet, 271 ms for 19 gaps.
    EXPECT_NEAR(Drain().back(), 19 * 1000 * 8 / (400 * 1.4), 15);
    // At 1.4 kbit/s a packet would wait 5.7 s, but the wait has to end after about one second.
    queue.SetMeantRate(1000);
    Push(0);
    Push(1);
    EXPECT_LT(Drain().back(), 1050u);
    queue.SetMeantRate(0);

    // Retransmissions take their share.
    Push(0);
    Push(1);
    EXPECT_EQ(Pop(), tOutgoingQueue::kSent);
    queue.AddSentBytes(50000);
    EXPECT_GT(Drain().back(), 100u);
}

TEST_F(OutgoingQueue, AtAFixedRateLargePicturesAreSpreadOutWhereTheyGetLost) {
    queue.SetFixedRate(800'000);
    // How long the last packet of a picture waits.
    const auto send = [&](uint16_t packets) {
        clock.Advance(1000);
        for (uint16_t i = 0; i < packets; ++i) Push(i);
        return Drain().back();
    };
    // 30 packets of 8000 bits take 250 ms at 120 % of 800 kbit/s; less the 60 ms that may go at
    // once, 190 are left. Four packets take 33 ms and are not delayed.
    constexpr double kSpread = 30 * 1000 * 8 / (800 * 1.2) - 60;
    for (int picture = 0; picture < 3; ++picture) EXPECT_EQ(send(30), 0u);

    queue.OnKeyRequest();
    EXPECT_NEAR(send(30), kSpread, 12);
    EXPECT_EQ(send(4), 0u);
    clock.Advance(30'000);
    EXPECT_EQ(send(30), 0u) << "somebody had only just come";

    for (int losses = 0; losses < 20; ++losses) queue.AddSentBytes(1000);
    EXPECT_NEAR(send(30), kSpread, 12);
    // The losses still count some 52 s after they were reported and no longer after some 63 s.
    clock.Advance(50'000);
    EXPECT_NEAR(send(30), kSpread, 12) << "it lost much";
    clock.Advance(10'000);
    EXPECT_EQ(send(30), 0u);

    queue.OnKeyRequest();
    queue.Flush();
    EXPECT_EQ(send(30), 0u) << "another call";

    // What is sent again holds up nothing.
    clock.Advance(1000);
    // New packets make 800 kbit/s and repeats another 400, together above the pace of 960, yet the
    // new ones must leave at once.
    for (int ms = 0; ms < 5000; ++ms, clock.Advance(1)) {
        if (ms % 10 == 0) {
            Push(0);
            EXPECT_EQ(Pop(), tOutgoingQueue::kSent) << ms;
        }
        if (ms % 20 == 0) queue.AddSentBytes(1000);
    }
    // However much is made.
    for (int ms = 0; ms < 5000; ++ms, clock.Advance(1)) {
        // This makes 1600 kbit/s. At a strict 960, 600 of the 1000 packets would be gone after 5 s
        // and 400 left, so the queue has to send faster than that.
        if (ms % 5 == 0) Push(0);
        Pop();
    }
    EXPECT_LT(Drain().size(), 120u);
}

TEST_F(OutgoingQueue, APauseBetweenPicturesSavesUpNothingForABurst) {
    queue.SetDelayedSending(true);
    queue.SetMeantRate(400'000);
    std::vector<uint32_t> times;
    for (int picture = 0; picture < 10; ++picture, clock.Advance(100)) {
        for (uint16_t i = 0; i < 4; ++i) Push(i);
        // Overwritten for each picture, so the times of the last one are checked.
        times = Drain();
    }
    // 1000 bytes at 140 % of what is meant take 14.3 ms, however little was made.
    EXPECT_THAT(times, ElementsAre(0, 15, 29, 43));
}

TEST_F(OutgoingQueue, TakesNothingFromTheHeapWhenWarm) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    queue.SetDelayedSending(true);
    const auto second = [&] {
        for (uint16_t i = 0; i < 50; ++i) {
            Push(i);
            for (int ms = 0; ms < 20; ++ms, clock.Advance(1)) Pop();
            // clear keeps the capacity, so sent itself allocates nothing in the counted round.
            sent.clear();
        }
    };
    second();
    const AllocationCounter counter;
    second();
    EXPECT_EQ(counter.Count(), 0u);
}

TEST(OutgoingQueueMemory, APushWithoutMemoryFails) {
    // 64 bytes do not hold a packet. The event must stay unset, or a thread waiting on it would
    // wake for nothing.
    tBlockPool pool(64);
    tOutgoingQueue queue(pool);
    RTP_Packet packet;
    EXPECT_FALSE(queue.PushMediaPacket(packet));
    EXPECT_FALSE(queue.GetEvent().IsSet());
}
