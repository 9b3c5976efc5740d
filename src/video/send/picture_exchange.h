#pragma once

#include <array>
#include <cstdint>

#include "image/image.h"
#include "platform/lock.h"
#include "video/frame_source.h"

// Hands pictures from the source's thread to the encode thread. One waits at most, the newest:
// a slow encoder codes fewer pictures, not older ones. Neither side ever waits for the other's
// picture, and nothing is allocated while the format stays.
class tPictureExchange {
public:
    struct Item {
        tOwnedImage image;  // its planes stand back to back
        uint32_t timeMs = 0;
        uint64_t wallClock = 0;  // NTP time of its arrival
    };

    enum class Placed { Refused, Waits, Replaces };
    // One thread at a time. Refuses a format that can't be held, and all without memory.
    Placed Put(const tSourceFrame& frame, uint64_t wallClock);

    // The other thread. Null when nothing is new; valid until the next call.
    const Item* Take();

    void Drop();  // what waits

private:
    tLock lock_{LockRank::VideoBuffers, "waiting picture"};
    std::array<Item, 3> items_;
    // Places in items_. Only the middle one changes hands, under the lock.
    size_t written_ = 0;
    size_t waiting_ = 1;
    size_t read_ = 2;
    bool isWaiting_ = false;
};
