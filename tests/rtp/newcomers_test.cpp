/*
 * Checks how tNewcomers judges packets of unknown sources: the first packet of a source waits, a
 * second that fits it makes the source welcome, and later ones find it known. The fixture feeds in
 * bare headers with made-up arrival times and notes which sources are set aside. The last two
 * tests check the bounds on sources and memory.
 */
#include "rtp/newcomers.h"

#include <gmock/gmock.h>

#include "base/pool.h"

using testing::Contains;
using testing::Not;

namespace {

using Answer = tNewcomers::Answer;

struct Newcomers : testing::Test {
    tRawPool pool{9000};
    std::vector<uint32_t> setAside;
    tNewcomers newcomers{pool, [this](uint32_t source) { setAside.push_back(source); }};
    tPooledPacket first;

    Answer Judge(uint32_t source, uint16_t sequence, uint32_t arrival, bool parity = false) {
        RTP_Packet packet;
        packet.source = source;
        packet.sequence = sequence;
        packet.arrivalTime = arrival;
        packet.isFec = parity;
        // Cleared before the call, so a packet found in first afterwards was handed over by this
        // Judge.
        first.reset();
        return newcomers.Judge(packet, first);
    }
};

TEST_F(Newcomers, AreWelcomeWithTheirSecondPacket) {
    const struct {
        const char* what;
        uint16_t first, second;
        uint32_t pause;
        Answer answer;
        bool keepsFirst;
    } cases[] = {
        {"in order", 65535, 0, 20, Answer::Welcome, true},
        {"the other way round", 8, 7, 1, Answer::Welcome, true},
        {"with a time that was rounded", 7, 8, uint32_t(-1), Answer::Welcome, true},
        {"after losses", 7, 20, 260, Answer::Welcome, true},
        {"after a silence", 7, 8, 4000, Answer::Welcome, false},
        {"the same again", 7, 7, 20, Answer::Waits, false},
        {"at random", 7, 20000, 20, Answer::Waits, false},
    };
    uint32_t source = 0;
    for (const auto& c : cases) {
        ++source;
        // This is 16 ms before the 32-bit clock wraps: after a pause of 20 the second packet
        // arrives at 4. A pause of uint32_t(-1) puts it 1 ms before the first.
        EXPECT_EQ(Judge(source, c.first, 0xFFFFFFF0), Answer::Waits) << c.what;
        EXPECT_EQ(Judge(source, c.second, 0xFFFFFFF0 + c.pause), c.answer) << c.what;
        ASSERT_EQ(first != nullptr, c.keepsFirst) << c.what;
        if (first) {
            EXPECT_EQ(first->sequence, c.first);
        }
        if (c.answer == Answer::Welcome) {
            EXPECT_EQ(Judge(source, 9, 0), Answer::Known);
        }
        newcomers.Forget(source);
        EXPECT_EQ(Judge(source, 9, 0), Answer::Waits) << c.what;
    }
}

TEST_F(Newcomers, TakeThePlaceOfTheSilentWhenThereAreTooMany) {
    // Sends two consecutive packets 20 ms apart; true when the source is welcome or already known.
    const auto speaks = [&](uint32_t source, uint32_t ms) {
        const auto sequence = uint16_t(ms / 20);
        Judge(source, sequence, ms);
        return Judge(source, sequence + 1, ms + 20) != Answer::Waits;
    };
    EXPECT_TRUE(speaks(1, 0));
    EXPECT_TRUE(speaks(2, 0));
    uint32_t welcome = 2, stranger = 100;
    for (uint32_t ms = 100; ms < 5000; ++ms) {
        if (ms % 20 == 0) {
            EXPECT_TRUE(speaks(1, ms));
        }
        welcome += speaks(stranger++, ms);
    }
    // welcome includes sources 1 and 2. Once kMostKnown are in, letting in another costs one its
    // place.
    EXPECT_EQ(setAside.size(), welcome - tNewcomers::kMostKnown);
    EXPECT_LE(welcome, 6 * tNewcomers::kMostKnown);
    EXPECT_THAT(setAside, Contains(2));
    EXPECT_THAT(setAside, Not(Contains(1)));
}

TEST_F(Newcomers, GetThroughAFloodThatTakesNoMoreMemory) {
    EXPECT_EQ(Judge(1, 1, 0, true), Answer::Waits);
    size_t used = 0;
    for (uint32_t stranger = 100; stranger < 100'000; ++stranger) {
        Judge(stranger, uint16_t(stranger), stranger);
        if (stranger % 500 == 0) {
            // Source 1 has its turn at 500, 1500 and so on, source 2 at the full thousands, amid
            // strangers that send one packet each.
            Judge(stranger % 1000 ? 1 : 2, 1, stranger);
            Judge(stranger % 1000 ? 1 : 2, 2, stranger + 20);
        }
        // Taken with the flood well under way, as the limit for the 89999 strangers still to come.
        if (stranger == 10'000) used = pool.BytesInUse();
    }
    EXPECT_EQ(Judge(1, 3, 0), Answer::Known);
    EXPECT_EQ(Judge(2, 3, 0), Answer::Known);
    EXPECT_LE(pool.BytesInUse(), used);
}

}  // namespace
