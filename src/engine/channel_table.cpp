/*
 * Keeps the channels in a map ordered by handle and gives out shared pointers, so a channel that
 * was found lives on for its user even after its removal.
 */
#include "engine/channel_table.h"

#include <utility>

bool tChannelTable::Insert(uint32_t handle, ChannelPtr channel) {
    const tLockGuard guard(lock_);
    return channels_.try_emplace(handle, std::move(channel)).second;
}

tChannelTable::ChannelPtr tChannelTable::Find(uint32_t handle) const {
    const tLockGuard guard(lock_);
    const auto found = channels_.find(handle);
    return found == channels_.end() ? nullptr : found->second;
}

tChannelTable::ChannelPtr tChannelTable::Remove(uint32_t handle) {
    const tLockGuard guard(lock_);
    const auto node = channels_.extract(handle);
    return node ? std::move(node.mapped()) : nullptr;
}

tChannelTable::ChannelPtr tChannelTable::Next(uint32_t handle) const {
    const tLockGuard guard(lock_);
    // The handle itself needn't be there: with 3 and 7 left, 5 gives 7.
    const auto next = channels_.upper_bound(handle);
    return next == channels_.end() ? nullptr : next->second;
}
