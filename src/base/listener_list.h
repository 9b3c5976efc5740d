#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "base/owed_calls.h"
#include "platform/lock.h"

// The client's functions that watch sound or pictures go by at one place. Any thread may call.
// They are called as data callbacks, under the list's lock, in the order of adding, and can't add
// or remove others. `Record` is what they are given; the list fills its `hook` and `context`.
template <class Record>
class tListenerList {
public:
    using Callback = void (*)(const Record*);

    explicit tListenerList(uint32_t hook) : hook_(hook) {}
    tListenerList(const tListenerList&) = delete;
    tListenerList& operator=(const tListenerList&) = delete;

    // False for a null function. The same pair may be there several times.
    bool Add(Callback function, void* context, uint32_t flags = 0) {
        if (!function) return false;
        const tLockGuard guard(lock_);
        entries_.push_back({function, context, flags});
        any_ = true;
        return true;
    }

    // Removes one pair; false when there is none. When it returns, that one is no longer called.
    bool Remove(Callback function, void* context) {
        const tLockGuard guard(lock_);
        const auto entry = std::ranges::find_if(entries_, [&](const Entry& candidate) {
            return candidate.function == function && candidate.context == context;
        });
        if (entry == entries_.end()) return false;
        entries_.erase(entry);
        any_ = !entries_.empty();
        return true;
    }

    // Costs one load: ask before you build a record.
    bool HasAny() const { return any_.load(std::memory_order_relaxed); }

    void Notify(Record& record) {
        const tLockGuard guard(lock_);
        const tClientCallScope scope(ClientCall::Data);
        for (const Entry& entry : entries_) {
            record.hook = hook_;
            record.context = entry.context;
            entry.function(&record);
        }
    }

    // For an owner whose records depend on who listens: it holds the lock from asking for the flags
    // of all until they are notified.
    tLock& GetLock() { return lock_; }
    uint32_t GetFlags() const {
        uint32_t flags = 0;
        for (const Entry& entry : entries_) flags |= entry.flags;
        return flags;
    }

    uint32_t GetHook() const { return hook_; }

private:
    struct Entry {
        Callback function;
        void* context;
        uint32_t flags;
    };

    const uint32_t hook_;
    tLock lock_{LockRank::HookList, "data hook"};
    std::vector<Entry> entries_;
    std::atomic<bool> any_{false};
};
