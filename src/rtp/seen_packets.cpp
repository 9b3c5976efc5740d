/*
 * Remembers packets by a hash, in buckets of four where a fifth entry pushes out the oldest.
 */
#include "rtp/seen_packets.h"

#include <algorithm>
#include <functional>
#include <string_view>

tSeenPackets::Mark tSeenPackets::MarkOf(std::span<const uint8_t> packet) {
    return std::hash<std::string_view>{}(
        {reinterpret_cast<const char*>(packet.data()), packet.size()});
}

void tSeenPackets::Add(Mark mark, uint32_t source) {
    Bucket& bucket = buckets_[mark % kBuckets];
    std::ranges::move_backward(std::span(bucket).first(bucket.size() - 1), bucket.end());
    bucket[0] = {mark, source};
}

// Empty entries have source 0, so a mark of 0 that meets one still counts as not seen.
uint32_t tSeenPackets::Find(Mark mark) const {
    const Bucket& bucket = buckets_[mark % kBuckets];
    const auto found = std::ranges::find(bucket, mark, &Entry::mark);
    return found == bucket.end() ? 0 : found->source;
}
