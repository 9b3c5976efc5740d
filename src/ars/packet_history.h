/*
 * Keeps entries in a ring of fixed size: Push steps forward and, once the ring is full, overwrites
 * the oldest.
 */
#pragma once

#include <array>
#include <cstddef>

// The last `Capacity` entries, counted back from the newest, which is number 0.
template <class Entry, size_t Capacity>
class tPacketHistory {
public:
    void Push(const Entry& entry) {
        next_ = (next_ + 1) % Capacity;
        entries_[next_] = entry;
        if (size_ < Capacity) ++size_;
    }

    void Clear() { size_ = 0; }

    size_t Size() const { return size_; }
    bool IsEmpty() const { return size_ == 0; }
    const Entry& operator[](size_t age) const {
        // Adding Capacity first keeps the difference from going below zero.
        return entries_[(next_ + Capacity - age) % Capacity];
    }
    // Check IsEmpty before: after Clear this would still return an old entry.
    const Entry& Newest() const { return (*this)[0]; }
    const Entry& Oldest() const { return (*this)[size_ - 1]; }

private:
    std::array<Entry, Capacity> entries_{};
    size_t next_ = 0;
    size_t size_ = 0;
};
