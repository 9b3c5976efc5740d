#pragma once

#include <algorithm>

#include "codecs/g729/frame.h"

// Builds a packet that holds speech frames, and at most one SID frame, which ends it. A frame that
// isn't speech, but has speech behind it, is replaced by the next one: the packet keeps its length
// in time.
class tG729PacketWriter {
public:
    // `out` has room for a speech frame for each frame that is added.
    explicit tG729PacketWriter(std::span<uint8_t> out) : out_(out) {}

    // 10, 2 or no octets.
    void Add(std::span<const uint8_t> frame) {
        if (frame.empty()) {
            ++gaps_;
            return;
        }
        if (sidPending_) {
            size_ -= g729::kSidBytes;
            ++gaps_;
        }
        sidPending_ = frame.size() == g729::kSidBytes;
        for (; gaps_ && !sidPending_; --gaps_) Append(frame);
        Append(frame);
    }

    uint32_t Size() const { return size_; }

private:
    void Append(std::span<const uint8_t> frame) {
        std::copy(frame.begin(), frame.end(), out_.begin() + size_);
        size_ += static_cast<uint32_t>(frame.size());
    }

    std::span<uint8_t> out_;
    uint32_t size_ = 0;
    uint32_t gaps_ = 0;
    bool sidPending_ = false;
};
