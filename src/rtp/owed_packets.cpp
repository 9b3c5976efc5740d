/*
 * A ring of records, each a header and its data in one piece, rounded up to 8 bytes. put_ and
 * taken_ count bytes ever written and released: their difference is what is in use, and the
 * remainder by capacity_ is the place in the ring. Takers call Peek, use the data where it stands,
 * then Drop.
 */
#include "rtp/owed_packets.h"

#include <cstring>

void tOwedPackets::Init(size_t capacity) {
    const tLockGuard guard(lock_);
    capacity_ = capacity & ~size_t{7};
    ring_ = std::make_unique_for_overwrite<std::byte[]>(capacity_);
    put_ = taken_ = 0;
    ready_.Clear();
}

bool tOwedPackets::Put(uint32_t kind, std::span<const uint8_t> data) {
    const tLockGuard guard(lock_);
    if (capacity_ == 0) return false;
    const size_t size = SizeOf(data.size());
    const size_t toEnd = capacity_ - put_ % capacity_;
    // With 8 bytes left to the end and 5 of data, size is 16: the 8 are skipped, and 24 must be
    // free.
    const size_t skipped = size > toEnd ? toEnd : 0;
    if (put_ + skipped + size > taken_ + capacity_) return false;

    if (skipped) HeaderAt(put_).kind = kSkip;
    put_ += skipped;
    Header& header = HeaderAt(put_);
    header = {kind, static_cast<uint32_t>(data.size())};
    if (!data.empty()) std::memcpy(&header + 1, data.data(), data.size());
    put_ += size;
    ready_.Set();
    return true;
}

uint64_t tOwedPackets::End() const {
    const tLockGuard guard(lock_);
    return put_;
}

bool tOwedPackets::Peek(uint64_t end, Item& item) {
    const tLockGuard guard(lock_);
    if (taken_ >= end) return false;
    if (HeaderAt(taken_).kind == kSkip) taken_ += capacity_ - taken_ % capacity_;
    const Header& header = HeaderAt(taken_);
    item = {header.kind, {reinterpret_cast<const uint8_t*>(&header + 1), header.length}};
    return true;
}

void tOwedPackets::Drop() {
    const tLockGuard guard(lock_);
    // Needs a Peek first, which moves taken_ past a skipped end.
    taken_ += SizeOf(HeaderAt(taken_).length);
    if (taken_ == put_) ready_.Clear();
}
