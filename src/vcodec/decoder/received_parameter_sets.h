#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "vcodec/decoder/bit_reader.h"

// What the slices of a received stream refer to. Sets are also rewritten for FFmpeg, which
// - refuses several slice groups, though groups that are runs of macroblocks are plain slices;
// - holds every picture back once one was lost, unless the set says that none are reordered.
class tReceivedParameterSets {
public:
    struct tSequence {
        bool is_known = false;
        bool has_colour_planes = false;
        bool has_fields = false;  // it may be interlaced
        uint32_t frame_num_bits = 0;
        uint32_t pic_order_cnt_lsb_bits = 0;  // 0 when the order isn't in the slices
        uint64_t macroblocks = 0;
        std::vector<uint8_t> unit;  // as FFmpeg got it
    };
    struct tPicture {
        bool is_known = false;
        uint8_t sequence = 0;
        std::vector<uint8_t> unit;  // as FFmpeg got it; empty when it can't follow the slice groups
    };

    // A whole unit of type 7 or 8 with its header byte. Returns what FFmpeg shall get, with a start
    // code; empty when that can't use it.
    std::span<const uint8_t> Take(std::span<const uint8_t> unit);

    // All that FFmpeg got so far, for one that starts anew.
    std::vector<uint8_t> All() const;

    // Null when there is none of that number whose sequence is known too.
    const tPicture* Picture(uint32_t id) const;
    const tSequence& SequenceOf(const tPicture& picture) const {
        return sequences_[picture.sequence];
    }

private:
    std::span<const uint8_t> TakeSequence(std::span<const uint8_t> unit);
    std::span<const uint8_t> TakePicture(std::span<const uint8_t> unit);

    std::array<tSequence, 32> sequences_;
    std::array<tPicture, 256> pictures_;
};
