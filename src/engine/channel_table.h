#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "platform/lock.h"

class tMediaChannel;

// The channels by their handles. Any thread, under any lock but leaves. The lock guards the table
// alone: channels are called, and freed, outside it.
class tChannelTable {
public:
    using ChannelPtr = std::shared_ptr<tMediaChannel>;

    bool Insert(uint32_t handle, ChannelPtr channel);  // false when the handle is taken
    ChannelPtr Find(uint32_t handle) const;
    ChannelPtr Remove(uint32_t handle);

    // The channel after this handle; 0 for the first. A walk may go on after any change.
    ChannelPtr Next(uint32_t handle) const;

private:
    mutable tLock lock_{LockRank::ChannelTable, "channel table"};
    std::map<uint32_t, ChannelPtr> channels_;
};
