/*
 * Fills, empties and overfills two kinds of block pool and a ring buffer, and checks the sizes and
 * counts they report. Blocks go back through FreeBlock, which is given no pool, so the tests then
 * ask the pool's own counters whether they arrived.
 */
#include "base/pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "base/ring_buffer.h"

TEST(BlockPool, ServesItsSizesAndReusesChunks) {
    EXPECT_EQ(tBlockPool(0).GetBlockSize(), 1020u);
    EXPECT_EQ(tBlockPool(5).GetBlockSize(), 12u);

    tBlockPool pool(100, 0, 1);
    std::vector<void*> blocks;
    while (void* block = pool.Alloc(100)) {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
        // Filling the full 100 bytes would spoil a neighbour if blocks overlapped, and the checks
        // after the frees below could then fail.
        std::memset(block, 0xFF, 100);
        blocks.push_back(block);
    }
    EXPECT_EQ(blocks.size(), 15u) << "one chunk, and no second is allowed";
    EXPECT_EQ(pool.Purge(), 0u);
    for (void* block : blocks) FreeBlock(block);
    EXPECT_EQ(pool.ChunksInUse(), 0u);
    FreeBlock(pool.Alloc(1));
    EXPECT_GT(pool.Purge(), 1500u);
    EXPECT_EQ(pool.Alloc(200), nullptr);
}

TEST(RawPool, KeepsEveryBlockIntactWithinItsLimits) {
    std::vector<size_t> peaks;
    tRawPool pool(16000, 0, [&](size_t, size_t peak) { peaks.push_back(peak); });
    EXPECT_EQ(pool.Alloc(16001), nullptr);
    FreeBlock(pool.Alloc(16000));
    // One report only: the refused request for 16001 bytes leaves no peak behind.
    EXPECT_EQ(peaks, (std::vector<size_t>{131072}));

    std::mt19937 random(1);
    std::vector<std::pair<uint8_t*, size_t>> blocks;
    for (int i = 0; i < 5000; ++i) {
        if (blocks.size() > 200) {
            std::swap(blocks[random() % blocks.size()], blocks.back());
            const auto [block, size] = blocks.back();
            blocks.pop_back();
            // The fill is the low byte of the size, so a block of 300 bytes holds 44 throughout.
            for (size_t at = 0; at < size; ++at) ASSERT_EQ(block[at], uint8_t(size));
            FreeBlock(block);
        }
        const size_t size = random() % 16001;
        auto* const block = static_cast<uint8_t*>(pool.Alloc(size));
        ASSERT_NE(block, nullptr);
        std::memset(block, uint8_t(size), size);
        blocks.push_back({block, size});
    }
    for (const auto& [block, size] : blocks) FreeBlock(block);
    EXPECT_TRUE(std::is_sorted(peaks.begin(), peaks.end()));
    pool.Purge();
    EXPECT_EQ(pool.BytesInUse(), 0u);

    tRawPool limited(1000, 65536);
    void* const block = limited.Alloc(10);
    EXPECT_NE(block, nullptr);
    // The 10 bytes already took up the whole limit of 65536, so 1000 is refused although that size
    // is allowed.
    EXPECT_EQ(limited.Alloc(1000), nullptr);
    EXPECT_EQ(limited.BytesInUse(), 65536u);
    FreeBlock(block);
}

TEST(RingBuffer, HoldsItsCapacityAcrossTheEnd) {
    tRingBuffer ring(4);
    char out[8] = {};
    EXPECT_EQ(ring.Write("abcdef", 6), 4u);
    EXPECT_EQ(ring.Write("x", 1), 0u);
    EXPECT_EQ(ring.Read(out, 3), 3u);
    // The d is still inside, so only efg fits, and it wraps round the end.
    EXPECT_EQ(ring.Write("efgh", 4), 3u);
    EXPECT_EQ(ring.Read(out, 8, false), 4u);
    // A null target drops the d without copying it.
    EXPECT_EQ(ring.Read(nullptr, 1), 1u);
    EXPECT_EQ(ring.Read(out, 8), 3u);
    EXPECT_STREQ(std::string(out, 3).c_str(), "efg");
    EXPECT_EQ(tRingBuffer().Write("a", 1), 0u);
}
