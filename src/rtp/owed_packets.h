#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/event.h"
#include "platform/lock.h"

// Packets on their way to a client's send callback, in memory that is taken once. Any thread may
// put; takers have a lock of their own.
class tOwedPackets {
public:
    struct Item {
        uint32_t kind;
        std::span<const uint8_t> data;
    };

    void Init(size_t capacity);                              // forgets what it held
    bool Put(uint32_t kind, std::span<const uint8_t> data);  // false when full

    uint64_t End() const;  // of what was put until now, for Peek

    // The oldest, when it was put before `end`. It stays in place until Drop.
    bool Peek(uint64_t end, Item& item);
    void Drop();

    Event& GetEvent() { return ready_; }  // signalled while it holds packets

private:
    struct Header {
        uint32_t kind;
        uint32_t length;
    };
    static constexpr uint32_t kSkip = 0xFFFFFFFF;  // a kind: the next packet stands at the start

    static size_t SizeOf(size_t length) { return (sizeof(Header) + length + 7) & ~size_t{7}; }
    Header& HeaderAt(uint64_t position) const {
        return *reinterpret_cast<Header*>(ring_.get() + position % capacity_);
    }

    mutable tLock lock_{LockRank::OwedCallQueue, "owed packets"};
    std::unique_ptr<std::byte[]> ring_;
    size_t capacity_ = 0;  // a multiple of 8, as all sizes in it are
    uint64_t put_ = 0;     // in bytes, ever
    uint64_t taken_ = 0;
    Event ready_{Event::Reset::Manual};
};
