/*
 * Passes pictures between two threads through three slots that change roles by swapping indexes.
 * The copy in Put is made outside the lock, in a slot that only the writer uses, so the lock
 * covers no more than a swap and a flag.
 */
#include "video/send/picture_exchange.h"

#include <utility>

tPictureExchange::Placed tPictureExchange::Put(const tSourceFrame& frame, uint64_t wallClock) {
    const tPictureView& picture = frame.picture;
    Item& item = items_[written_];
    if (item.image.width != picture.width || item.image.height != picture.height ||
        item.image.format != picture.format) {
        item.image = AllocImage(picture.format, picture.width, picture.height);
    }
    // A refusal leaves the indexes alone: the picture that waits can still be taken.
    if (!item.image || !CopyImage(picture, item.image)) return Placed::Refused;
    item.timeMs = frame.timeMs;
    item.wallClock = wallClock;

    const tLockGuard guard(lock_);
    std::swap(written_, waiting_);
    return std::exchange(isWaiting_, true) ? Placed::Replaces : Placed::Waits;
}

const tPictureExchange::Item* tPictureExchange::Take() {
    const tLockGuard guard(lock_);
    if (!isWaiting_) return nullptr;
    isWaiting_ = false;
    std::swap(read_, waiting_);
    return &items_[read_];
}

void tPictureExchange::Drop() {
    const tLockGuard guard(lock_);
    isWaiting_ = false;
}
