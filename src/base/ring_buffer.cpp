/*
 * Moves bytes through a ring whose two positions are each advanced by one side alone, the writer's
 * by Write and the reader's by Read. Each side publishes its position after copying, so the other
 * never touches bytes still in use.
 */
#include "base/ring_buffer.h"

#include <algorithm>
#include <cstring>

void tRingBuffer::Init(uint32_t capacity) {
    data_ = capacity ? std::make_unique_for_overwrite<uint8_t[]>(size_t{capacity} + 1) : nullptr;
    size_ = capacity ? capacity + 1 : 0;
    read_ = 0;
    write_ = 0;
}

uint32_t tRingBuffer::GetFill() const {
    const uint32_t read = read_.load(std::memory_order_acquire);
    const uint32_t write = write_.load(std::memory_order_acquire);
    // With a capacity of 4, size_ is 5; read 3 and write 1 give 1 + 5 - 3 = 3 bytes.
    return write >= read ? write - read : write + size_ - read;
}

uint32_t tRingBuffer::Write(const void* data, uint32_t length) {
    if (size_ == 0) return 0;
    const uint32_t write = write_.load(std::memory_order_relaxed);
    const uint32_t taken = std::min(length, GetRoom());
    // Up to the end of the storage, the rest from its start: with size_ 5, 3 bytes at position 3
    // split into 2 and 1, and the position becomes 1.
    const uint32_t first = std::min(taken, size_ - write);
    std::memcpy(data_.get() + write, data, first);
    std::memcpy(data_.get(), static_cast<const uint8_t*>(data) + first, taken - first);
    const uint32_t end = write + taken;
    write_.store(end >= size_ ? end - size_ : end, std::memory_order_release);
    return taken;
}

uint32_t tRingBuffer::Read(void* out, uint32_t length, bool consume) {
    if (size_ == 0) return 0;
    const uint32_t read = read_.load(std::memory_order_relaxed);
    const uint32_t taken = std::min(length, GetFill());
    if (out) {
        const uint32_t first = std::min(taken, size_ - read);
        std::memcpy(out, data_.get() + read, first);
        std::memcpy(static_cast<uint8_t*>(out) + first, data_.get(), taken - first);
    }
    if (consume) {
        const uint32_t end = read + taken;
        read_.store(end >= size_ ? end - size_ : end, std::memory_order_release);
    }
    return taken;
}
