/*
 * Splits one payload into its audio blocks and hands them to a sink. ParseRed walks all headers
 * first, since the data of the blocks follows only after the last of them, and UnpackRed then
 * sorts the blocks by age before the first sink call. Block data are views into the payload, which
 * must stay alive while they are used.
 */
#include "media/redundant_audio.h"

#include <algorithm>
#include <array>

namespace {

constexpr uint8_t kMoreHeaders = 0x80;
constexpr size_t kHeaderSize = 4;
constexpr uint32_t kMaxBlocks = 32;

}  // namespace

uint32_t ParseRed(std::span<tRedBlock> blocks, std::span<const uint8_t> payload) {
    std::array<uint32_t, kMaxBlocks> lengths;
    blocks = blocks.first(std::min<size_t>(blocks.size(), kMaxBlocks));

    uint32_t headers = 0;
    while (!payload.empty() && (payload[0] & kMoreHeaders)) {
        if (payload.size() < kHeaderSize) return 0;
        if (headers < blocks.size()) {
            // The offset has 14 bits and the length 10, sharing the third byte: 0x05 0x01 0x14
            // after the type byte gives offset 320 and length 276.
            blocks[headers] = {
                uint8_t(payload[0] & 0x7F), uint32_t(payload[1] << 6 | payload[2] >> 2), {}};
            lengths[headers] = (payload[2] & 3u) << 8 | payload[3];
        }
        ++headers;
        payload = payload.subspan(kHeaderSize);
    }
    if (payload.empty()) return 0;
    if (blocks.empty()) return headers + 1;

    const uint8_t primaryType = payload[0];
    payload = payload.subspan(1);
    const uint32_t stored = std::min<uint32_t>(headers, uint32_t(blocks.size()));
    for (uint32_t i = 0; i < stored; ++i) {
        if (lengths[i] > payload.size()) return 0;
        blocks[i].data = payload.first(lengths[i]);
        payload = payload.subspan(lengths[i]);
    }
    if (stored == blocks.size()) return stored;
    // The primary has no length of its own: it takes whatever is left, which may be nothing.
    blocks[stored] = {primaryType, 0, payload};
    return headers + 1;
}

bool UnpackRed(tiRedSink& sink, std::span<const uint8_t> payload, uint32_t timestamp,
               uint32_t arrivalMs) {
    std::array<tRedBlock, kMaxBlocks> blocks;
    const uint32_t count = ParseRed(blocks, payload);
    if (count == 0) return false;

    // The primary stays in front also of redundant blocks without an offset. Insertion keeps the
    // order of equals, and needs no memory.
    std::reverse(blocks.begin(), blocks.begin() + count);
    for (uint32_t i = 2; i < count; ++i)
        for (uint32_t k = i; k > 1 && blocks[k].timestampOffset < blocks[k - 1].timestampOffset;
             --k)
            std::swap(blocks[k], blocks[k - 1]);

    // The unsigned subtraction wraps as RTP time does: timestamp 100 with offset 160 gives
    // 4294967236.
    for (const tRedBlock& block : std::span(blocks).first(count))
        sink.OnRedBlock(block.payloadType, block.data, timestamp - block.timestampOffset,
                        arrivalMs);
    return true;
}
