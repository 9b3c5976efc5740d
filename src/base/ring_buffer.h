#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

// A byte ring. One thread may write while another reads; more need their owner's lock.
class tRingBuffer {
public:
    tRingBuffer() = default;
    explicit tRingBuffer(uint32_t capacity) { Init(capacity); }

    // Forgets what it held. Not while others use it.
    void Init(uint32_t capacity);
    void Free() { Init(0); }

    // Copies what fits and returns how much that was.
    uint32_t Write(const void* data, uint32_t length);

    // A null destination drops the bytes; without `consume` they stay.
    uint32_t Read(void* out, uint32_t length, bool consume = true);

    uint32_t GetFill() const;
    uint32_t GetCapacity() const { return size_ ? size_ - 1 : 0; }
    uint32_t GetRoom() const { return GetCapacity() - GetFill(); }

    // For the reader.
    void Clear() { read_.store(write_.load(std::memory_order_acquire), std::memory_order_release); }

private:
    std::unique_ptr<uint8_t[]> data_;
    uint32_t size_ = 0;  // one byte stays free, to tell full from empty
    std::atomic<uint32_t> read_{0};
    std::atomic<uint32_t> write_{0};
};
