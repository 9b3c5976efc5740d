/*
 * Drives tVideoRxBuffer by hand: a test pushes packets with chosen numbers, media times and
 * arrival times, moves the clock, and compares what comes out and when. No time passes except
 * through the clock, so limits can be checked to the millisecond. In the helper, Push puts packets
 * in, Run moves the clock and takes what is due, and Requests collects the numbers to be sent
 * again.
 */
#include "video/receive/video_rx_buffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

using testing::ElementsAre;

namespace {

struct Buffer {
    Buffer() { buffer.SetRtxJBDelay(500); }

    ManualClock clock{0xFFFFFF00};  // close to the wrap on purpose
    tRawPool pool{8488};
    tVideoRxBuffer buffer{clock};
    std::vector<RTCP_Nack> requests;

    // Packets are 20 ms apart in media time.
    bool Push(uint16_t sequence) { return Push(sequence, sequence * 1800u); }
    // waitedMs is how long the packet has lain unread: its arrival is that far in the past, while
    // the push happens now.
    bool Push(uint16_t sequence, uint32_t timestamp, uint32_t waitedMs = 0) {
        RTP_Packet packet;
        packet.sequence = sequence;
        packet.mediaTimestamp = timestamp;
        packet.arrivalTime = clock.TickMs() - waitedMs;
        return buffer.PushMedia(CopyToPool(pool, packet));
    }
    bool PushParity(uint16_t sequence, uint16_t base, uint32_t size = 0) {
        std::vector<uint8_t> payload(size);
        RTP_Packet packet;
        packet.isFec = 1;
        packet.sequence = sequence;
        packet.fecSnBase = base;
        packet.payload = payload.data();
        packet.payloadSize = size;
        tFecScheme::Build({4, 1, 0}, packet.fecCode, 0);
        return buffer.PushParity(CopyToPool(pool, packet));
    }
    std::vector<int> Take() {
        std::vector<int> taken;
        uint32_t due = 0;
        while (const tPooledPacket packet = buffer.Take(due)) taken.push_back(packet->sequence);
        return taken;
    }
    // As the decode thread does.
    std::vector<int> Run(uint32_t ms) {
        // The clock moves before each Take, so a packet due in 100 ms comes with Run(100) and not
        // with Run(99).
        std::vector<int> all;
        for (; ms > 0; --ms) {
            clock.Advance(1);
            const std::vector<int> taken = Take();
            all.insert(all.end(), taken.begin(), taken.end());
        }
        return all;
    }
    std::vector<std::pair<int, int>> Requests() {
        buffer.CollectRequests(requests);
        std::vector<std::pair<int, int>> all;
        for (const RTCP_Nack& nack : requests) all.emplace_back(nack.pid, nack.blp);
        return all;
    }
};

}  // namespace

TEST(VideoRxBuffer, WaitsAtTheStartForPacketsThatWereOvertaken) {
    Buffer b;
    // One media time and numbers across the wrap: 65534 comes last and must go out first. Once it
    // has, 65533 is too late and refused.
    for (const uint16_t sequence : {0, 65535, 1, 65534}) EXPECT_TRUE(b.Push(sequence, 0));
    EXPECT_EQ(b.buffer.GetBufferedSpan(), 0u);
    EXPECT_FALSE(b.Push(0, 0));
    EXPECT_THAT(b.Run(99), ElementsAre());
    EXPECT_THAT(b.Run(1), ElementsAre(65534, 65535, 0, 1));
    EXPECT_FALSE(b.Push(65533, 0));
}

TEST(VideoRxBuffer, KnowsWhatIsMissingBeforeALowNumber) {
    Buffer b;
    for (const uint16_t sequence : {3, 4, 5}) b.Push(sequence, 0);
    // What lies below 3 counts as missing though nothing of it was seen: pid 1, and bit 0 for 2.
    EXPECT_THAT(b.Requests(), ElementsAre(std::pair(1, 1)));
    EXPECT_THAT(b.Run(150), ElementsAre());
    for (const uint16_t sequence : {1, 2}) b.Push(sequence, 0);
    EXPECT_THAT(b.Run(100), ElementsAre(1, 2, 3, 4, 5));
}

TEST(VideoRxBuffer, BeginsSoonAlsoWhereNothingIsSentAgain) {
    Buffer b;
    b.buffer.SetRtxJBDelay(1000);
    for (const uint16_t sequence : {3, 4, 5}) b.Push(sequence, 0);
    EXPECT_THAT(b.Run(390), ElementsAre()) << "the others may still come";
    EXPECT_THAT(b.Run(60), ElementsAre(3, 4, 5));
}

// As from a socket that was open before the call began.
TEST(VideoRxBuffer, CatchesUpWithWhatCameBeforeTheStart) {
    Buffer b;
    // These 97 packets hold 1940 ms of media but come at one moment, and all must be out 100 ms
    // later. The next ones come 60 ms apart, and each must be out before the one after it comes.
    uint16_t sequence = 3;
    while (sequence < 100) b.Push(sequence++);
    EXPECT_EQ(b.Run(100).size(), 97u) << "nobody has the first two any more";
    for (; sequence < 110; ++sequence) {
        b.Push(sequence);
        EXPECT_THAT(b.Run(60), ElementsAre(sequence));
    }
}

TEST(VideoRxBuffer, DoesntTakeItsOwnStandstillForASlowLine) {
    Buffer b;
    uint16_t sequence = 1;
    for (; sequence < 50; ++sequence) {
        b.Push(sequence);
        b.Run(20);
    }
    // Nobody takes anything for a second. Then 50 packets are read that had arrived on time, 20 ms
    // apart, and one that comes just now. Judged by the moment of the push, the first would be
    // 1000 ms late; judged by arrivalTime, none is, and the newest, 100, must be out within 41 ms.
    b.clock.Advance(1000);
    for (uint32_t waited = 1000; waited > 0; waited -= 20, ++sequence)
        b.Push(sequence, sequence * 1800u, waited);
    b.Push(sequence);
    EXPECT_EQ(b.Run(41).back(), sequence);
}

// Each third picture comes before two that are predicted from it and shown first.
TEST(VideoRxBuffer, PicturesInAnotherOrderAreThereInTime) {
    Buffer b;
    constexpr uint32_t kShown[] = {3, 1, 2};
    // Packets 30, 31 and 32 carry the times of pictures 33, 31 and 32. The first is three pictures
    // ahead of its time and the others are not, so a delay measured on the first alone would be
    // too short for them.
    for (uint32_t i = 0; i < 60; ++i) {
        b.Push(static_cast<uint16_t>(i), (i / 3 * 3 + kShown[i % 3]) * 3600);
        for (int ms = 0; ms < 40; ++ms) {
            b.clock.Advance(1);
            uint32_t due = 0;
            if (!b.buffer.Take(due) || i < 30) continue;
            EXPECT_GE(static_cast<int32_t>(due - b.clock.TickMs()), 0) << i;
        }
    }
}

TEST(VideoRxBuffer, AsksForLostPacketsUntilTheyCome) {
    Buffer b;
    for (const uint16_t sequence : {1, 2, 3, 5, 6}) b.Push(sequence, 0);
    EXPECT_THAT(b.Requests(), ElementsAre(std::pair(4, 0)));
    EXPECT_THAT(b.Run(39), ElementsAre());
    EXPECT_THAT(b.Requests(), ElementsAre());
    b.Run(1);
    EXPECT_THAT(b.Requests(), ElementsAre(std::pair(4, 0)));
    EXPECT_TRUE(b.Push(4, 0));
    EXPECT_THAT(b.Run(100), ElementsAre(1, 2, 3, 4, 5, 6));
    EXPECT_EQ(b.buffer.GetCounters().resent, 1u);
    EXPECT_EQ(b.buffer.GetCounters().lost, 0u);

    // One request covers 17 numbers: 7 to 23, then 24 to 40, then 41 with five bits for 42 to 46.
    b.Push(47, 0);  // 40 are missing
    EXPECT_THAT(b.Requests(),
                ElementsAre(std::pair(7, 0xFFFF), std::pair(24, 0xFFFF), std::pair(41, 0x1F)));
}

// On a busy machine an answer lies in the socket while the next request is made.
TEST(VideoRxBuffer, AsksAgainAsSoonAfterAnAnswerThatCrossedItsRequest) {
    Buffer b;
    for (const uint16_t sequence : {1, 2, 3, 5}) b.Push(sequence, 0);
    EXPECT_THAT(b.Run(100), ElementsAre(1, 2, 3));
    EXPECT_THAT(b.Requests(), ElementsAre(std::pair(4, 0)));
    // This arrived 10 ms before the request for it was made, so the time between them, minus 10
    // ms, is no measure of how long answers take. The request for 6 must still be repeated every
    // 40 ms.
    EXPECT_TRUE(b.Push(4, 0, 10));
    b.Push(7, 0);
    for (int request = 0; request < 3; ++request) {
        EXPECT_THAT(b.Requests(), ElementsAre(std::pair(6, 0)));
        b.Run(40);
    }
}

TEST(VideoRxBuffer, GivesUpWhatNeverComes) {
    for (const uint32_t limit : {0, 500}) {
        Buffer b;
        b.buffer.SetRtxJBDelay(limit);
        for (const uint16_t sequence : {1, 2, 3, 5, 6}) b.Push(sequence, 0);
        // With a limit of 0 only the 100 ms of the start count, and nothing is out by 99. With
        // 500, the packets before the hole go out first, and 5 and 6 follow between 490 and 510
        // ms.
        EXPECT_EQ(b.Run(limit ? 490 : 99), limit ? std::vector({1, 2, 3}) : std::vector<int>());
        EXPECT_FALSE(b.buffer.TakeGivenUp());
        EXPECT_EQ(b.Run(20).back(), 6);
        EXPECT_TRUE(b.buffer.TakeGivenUp());
        EXPECT_EQ(b.buffer.GetCounters().lost, 1u);
        EXPECT_FALSE(b.Push(4, 0));
    }
}

TEST(VideoRxBuffer, WantsAKeyPictureAtOnceWhenAnswersComeTooLate) {
    Buffer b;
    uint16_t sequence = 1;
    const auto play = [&](uint16_t count) {
        for (const int end = sequence + count; sequence < end; ++sequence) {
            b.Push(sequence);
            b.Requests();
            b.Run(20);
        }
    };
    play(10);
    // 11 is missed as soon as 12 is in, and comes some 600 ms later, beyond the limit of 500. The
    // next hole, 52, is then given up within a single step of 20 ms.
    const uint16_t lost = sequence++;
    play(30);  // 600 ms there and back
    EXPECT_TRUE(b.buffer.TakeGivenUp());
    EXPECT_FALSE(b.Push(lost));
    play(10);
    EXPECT_FALSE(b.buffer.TakeGivenUp());
    ++sequence;
    play(1);
    EXPECT_TRUE(b.buffer.TakeGivenUp());
}

TEST(VideoRxBuffer, WaitsInVainOnlyAFewTimes) {
    Buffer b;
    uint16_t sequence = 1;
    // The numbers 31, 62, 93, 124 and 155 are left out and never come. The first four holes get
    // 600 ms each. After the fifth, 157 must be out within 150 ms, although the limit is still
    // 500.
    for (int hole = 0; hole < 5; ++hole, ++sequence) {
        for (int i = 0; i < 30; ++i) {
            b.Push(sequence++);
            b.Requests();
            b.Run(20);
        }
    }
    b.Push(sequence++);
    b.Requests();
    EXPECT_TRUE(b.buffer.TakeGivenUp());
    b.Push(sequence);
    EXPECT_EQ(b.Run(150).back(), sequence) << "nobody sends it again";
}

TEST(VideoRxBuffer, BeginsAnewWhenTheStreamDoes) {
    const auto started = [](Buffer& b) {
        for (const uint16_t sequence : {1001, 1002, 1003, 1004}) b.Push(sequence);
        b.Run(200);
        return b.buffer.GetCounters().restarts;
    };
    {
        Buffer b;  // a hole that nobody can fill any more: what comes behind it plays
        EXPECT_EQ(started(b), 0u);
        b.Run(1800);
        // From 1004 to 1100 is 1920 ms of media, and 2000 ms have passed: the times fit, and only
        // the numbers between are gone.
        for (const uint16_t sequence : {1100, 1101, 1102}) EXPECT_TRUE(b.Push(sequence));
        EXPECT_THAT(b.Run(200), ElementsAre(1100, 1101, 1102));
        EXPECT_TRUE(b.buffer.TakeRestarted());
    }
    {
        Buffer b;  // other numbers: three in a row are a new stream, and nothing of it is lost
        started(b);
        // Two alone don't decide it, but they are kept: after the third they play as the beginning
        // of the new stream.
        for (const uint16_t sequence : {9000, 9001}) b.Push(sequence, 1004 * 1800);
        EXPECT_FALSE(b.buffer.TakeRestarted());
        b.Push(9002, 1004 * 1800);
        EXPECT_TRUE(b.buffer.TakeRestarted());
        EXPECT_FALSE(b.Push(1004)) << "of the old stream";
        EXPECT_TRUE(b.Push(9003, 1004 * 1800));
        EXPECT_THAT(b.Run(200), ElementsAre(9000, 9001, 9002, 9003));
    }
    {
        Buffer b;  // what is played back doesn't disturb the stream, however much
        started(b);
        for (uint16_t sequence = 1005; sequence < 1205; ++sequence) {
            // Three kinds of strays in each turn: packets 400 numbers back, numbers that fall by 7
            // and so never make a row, and numbers that do make a row but with times 10 s back.
            b.Push(sequence - 400);
            b.Push(9000 - 7 * sequence, 0);
            b.Push(sequence + 50, sequence * 1800 - 900'000);
            EXPECT_TRUE(b.Push(sequence));
            b.Run(20);
        }
        EXPECT_EQ(b.buffer.GetCounters().restarts, 0u);
        EXPECT_EQ(b.buffer.GetCounters().lost, 0u);
    }
    {
        Buffer b;  // other times
        started(b);
        for (const uint16_t sequence : {1005, 1006, 1007})
            EXPECT_TRUE(b.Push(sequence, 1004 * 1800 + 4000 * 90));
        EXPECT_TRUE(b.buffer.TakeRestarted());
        EXPECT_THAT(b.Run(200), ElementsAre(1005, 1006, 1007));
    }
    {
        Buffer b;  // a decoder that falls behind doesn't show what was true long ago
        started(b);
        uint16_t sequence = 1005;
        // 100 packets in 2000 ms without one Take. The whole backlog is dropped, and only the
        // three that come after it play.
        for (; sequence < 1105; ++sequence, b.clock.Advance(20)) b.Push(sequence);
        EXPECT_THAT(b.Take(), ElementsAre());
        for (int i = 0; i < 3; ++i) b.Push(sequence++);
        EXPECT_THAT(b.Run(200), ElementsAre(1105, 1106, 1107));
    }
}

TEST(VideoRxBuffer, FloodsAndLiesTakeNoMemory) {
    Buffer b;
    std::mt19937 random(1);
    for (const uint16_t sequence : {1, 2, 3}) b.Push(sequence);
    EXPECT_FALSE(b.PushParity(0, 1000));
    // All of these together would be 480 MB if they were kept.
    for (uint32_t i = 0; i < 60'000; ++i) b.PushParity(uint16_t(i), uint16_t(i % 250), 8000);
    EXPECT_LT(b.pool.BytesInUse(), 2'000'000u);
    for (uint32_t i = 0; i < 200'000; ++i) b.Push(uint16_t(i), 0);  // nobody takes any
    for (uint32_t i = 0; i < 200'000; ++i) {
        // Numbers climb by 4 every four turns, scattered over 600, and wrap several times. About a
        // third of the media times are random. However many holes this makes, a list of requests
        // has at most 300 entries.
        b.Push(uint16_t(i / 4 * 4 + random() % 600), random() % 3 ? 0 : random());
        if (i % 1000 == 0) {
            b.Run(1);
            b.Requests();
            EXPECT_LT(b.requests.size(), 301u);
        }
    }
    EXPECT_LT(b.pool.BytesInUse(), 8'000'000u);

    b.buffer.Restart();
    b.Run(10'000);
    for (const uint16_t sequence : {1, 2, 3}) b.Push(sequence);
    EXPECT_THAT(b.Run(200), ElementsAre(1, 2, 3));
}
