#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// Knows the enciphered packets of the last seconds again, so that one that is played back costs no
// deciphering. Only for packets that the cipher accepted: others could push them out. Its owner's
// lock guards it.
class tSeenPackets {
public:
    using Mark = uint64_t;
    static Mark MarkOf(std::span<const uint8_t> packet);

    void Add(Mark mark, uint32_t source);
    uint32_t Find(Mark mark) const;  // its source; 0: not seen

private:
    static constexpr size_t kBuckets = 2048;  // some seconds of video in a conference
    struct Entry {
        Mark mark;
        uint32_t source;
    };
    using Bucket = std::array<Entry, 4>;  // the newest first

    std::vector<Bucket> buckets_ = std::vector<Bucket>(kBuckets);
};
