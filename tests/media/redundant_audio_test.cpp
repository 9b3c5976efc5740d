/*
 * Checks how a redundant audio payload is taken apart: headers for the older blocks come first,
 * then a one-byte header for the primary block, then the data in the same order. Header and Join
 * build payloads by hand, and tBlocks records what UnpackRed hands over.
 */
#include "media/redundant_audio.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct tBlocks final : tiRedSink {
    struct tBlock {
        int payloadType;
        uint32_t timestamp;
        size_t length;
        bool operator==(const tBlock&) const = default;
    };
    void OnRedBlock(uint8_t payloadType, std::span<const uint8_t> data, uint32_t timestamp,
                    uint32_t) override {
        list.push_back({payloadType, timestamp, data.size()});
    }
    std::vector<tBlock> list;
};

// Packs the top bit for "more follows", 7 bits of type, 14 of offset and 10 of length. Header(19,
// 160, 300) gives 0x93, 2, 129, 44.
std::vector<uint8_t> Header(uint8_t type, uint32_t offset, uint32_t length) {
    return {uint8_t(0x80 | type), uint8_t(offset >> 6), uint8_t((offset & 63) << 2 | length >> 8),
            uint8_t(length)};
}

std::vector<uint8_t> Join(std::initializer_list<std::vector<uint8_t>> parts) {
    std::vector<uint8_t> all;
    for (const auto& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

}  // namespace

TEST(RedundantAudio, BlocksComeNewestFirst) {
    // The 315 bytes are 10 + 300 for the older blocks and 5 left for the primary one, whose length
    // is not written anywhere.
    const auto payload =
        Join({Header(18, 320, 10), Header(19, 160, 300), {20}, std::vector<uint8_t>(315)});
    tBlocks blocks;
    EXPECT_TRUE(UnpackRed(blocks, payload, 1000, 0));
    EXPECT_EQ(blocks.list,
              (std::vector<tBlocks::tBlock>{{20, 1000, 5}, {19, 840, 300}, {18, 680, 10}}));
}

TEST(RedundantAudio, MalformedPayloadsAreRefused) {
    const std::vector<uint8_t> cases[] = {
        {},
        {0x80, 1, 2},
        Header(18, 160, 0),                                             // no primary header
        Join({Header(18, 160, 200), {20}, std::vector<uint8_t>(150)}),  // too short
    };
    for (const auto& payload : cases) {
        tBlocks blocks;
        EXPECT_FALSE(UnpackRed(blocks, payload, 0, 0)) << payload.size();
        // A refused payload must not deliver even its first blocks.
        EXPECT_TRUE(blocks.list.empty());
    }
}

TEST(RedundantAudio, MoreBlocksThanThereIsRoomForAreLeftOut) {
    std::vector<uint8_t> payload;
    for (int i = 0; i < 40; ++i) payload = Join({payload, Header(18, 160, 1)});
    payload = Join({payload, {20}, std::vector<uint8_t>(50)});
    // With no room for results, all 41 headers are still counted: 40 older ones and the primary.
    EXPECT_EQ(ParseRed({}, payload), 41u);
    tBlocks blocks;
    EXPECT_TRUE(UnpackRed(blocks, payload, 0, 0));
    EXPECT_EQ(blocks.list.size(), 32u);
}
