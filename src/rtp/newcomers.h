#pragma once

#include <cstdint>
#include <functional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "rtp/pooled_packet.h"

// Tells the sources that go on speaking from those that send a packet or two: a stranger can do
// that under a thousand names a second, and nobody is to get a decoder for it. Its owner's lock
// guards it.
class tNewcomers {
public:
    // Only so many are known at a time. Who has to go for another one was silent for a second:
    // `forget` hears of it, and he comes back as a newcomer.
    static constexpr size_t kMostKnown = 128;

    tNewcomers(tiAllocator& pool, std::function<void(uint32_t source)> forget)
        : pool_(pool), forget_(std::move(forget)) {}

    enum class Answer {
        Waits,    // for a second packet in sequence; this one is kept
        Welcome,  // that was the second
        Known,
    };
    // With Welcome, `first` is the packet that was kept, if it is still of use.
    Answer Judge(const RTP_Packet& packet, tPooledPacket& first);

    void Forget(uint32_t source);

private:
    // Enough for the packets of a second. In a larger flood who speaks still gets through, if
    // his packets follow each other closely enough.
    static constexpr size_t kPlaces = 1024;

    struct Place {
        uint32_t source;
        uint32_t arrival;
        uint16_t sequence;
        tPooledPacket packet;
    };
    void Keep(const RTP_Packet& packet, Place& place);
    bool MakeRoom(uint32_t now);  // for one more

    tiAllocator& pool_;
    const std::function<void(uint32_t)> forget_;
    std::vector<Place> places_;  // written in turn
    size_t next_ = 0;
    std::unordered_map<uint32_t, uint32_t> known_;  // when they were last heard
};
