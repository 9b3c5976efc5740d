/*
 * Ends the program at a lock taken out of order, even when no deadlock comes of it. Each thread
 * keeps its own list of held locks, which lock and CheckMayWaitFor compare with the new rank.
 */
#include "platform/lock.h"

#if ZEL_CHECK_LOCK_RANKS

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace {

thread_local std::vector<const tLock*> held;

bool IsLeaf(LockRank rank) {
    return rank >= LockRank::FirstLeaf && rank <= LockRank::LastLeaf;
}

bool MayFollow(LockRank before, LockRank next) {
    if (before == LockRank::None || next == LockRank::None) return true;
    // With Transport held, Timers is refused though it ranks higher, while LogFile, beyond the
    // leaves, is allowed.
    if (IsLeaf(before) && IsLeaf(next)) return false;
    return before < next;
}

[[noreturn]] void Fail(const char* what, const char* name, const tLock& holder) {
    std::fprintf(stderr, "lock order broken: %s \"%s\" while holding \"%s\"\n", what, name,
                 holder.Name());
    std::abort();
}

}  // namespace

void tLock::lock() {
    // A lock already held can't block its own thread, so it is exempt from the order.
    if (std::find(held.begin(), held.end(), this) == held.end()) {
        for (const tLock* lock : held) {
            if (!MayFollow(lock->rank_, rank_)) Fail("taking", name_, *lock);
        }
    }
    mutex_.lock();
    held.push_back(this);
}

bool tLock::try_lock() {
    if (!mutex_.try_lock()) return false;
    held.push_back(this);
    return true;
}

void tLock::unlock() {
    // Erases the latest entry, as a lock taken twice is listed twice.
    held.erase(std::next(std::find(held.rbegin(), held.rend(), this)).base());
    mutex_.unlock();
}

void CheckMayWaitFor(LockRank rank, const char* name) {
    for (const tLock* lock : held) {
        if (!MayFollow(lock->Rank(), rank)) Fail("waiting for thread", name, *lock);
    }
}

#endif
