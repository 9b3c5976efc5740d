/*
 * Lets a thread sleep on several events at once with a single futex word. WaitAnyUntil enters a
 * Link from its own stack into the list of each event, all pointing at one word. Set walks that
 * list and wakes every sleeper, and each of them then tries Take, so that an automatic signal goes
 * to just one. The event's mutex guards the list.
 */
#include "platform/event.h"

#include <linux/futex.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <utility>

namespace {

constexpr size_t kMaxEvents = 16;
constexpr int64_t kNever = INT64_MAX;
constexpr int64_t kSecond = 1'000'000'000;

// Threads sleep in real time, whatever clock the program shows them.
int64_t RealNanos() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// While `word` is 0. False when the time ran out.
bool Sleep(std::atomic<uint32_t>& word, int64_t end) {
    // The bitset form of the wait takes a moment of CLOCK_MONOTONIC instead of a duration, so
    // going back to sleep after an early wake-up needs no new sum.
    const timespec until{end / kSecond, end % kSecond};
    return syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, 0, end == kNever ? nullptr : &until,
                   nullptr, FUTEX_BITSET_MATCH_ANY) == 0 ||
           errno != ETIMEDOUT;
}

void Wake(std::atomic<uint32_t>& word) {
    // Stored before the call: a thread that is only just going to sleep finds 1 instead of 0 and
    // returns at once.
    word.store(1, std::memory_order_release);
    syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, 1);
}

}  // namespace

// On the sleeper's stack, as is the word that it sleeps on.
struct Event::Link {
    std::atomic<uint32_t>* woken = nullptr;
    Link* next = nullptr;
};

Event::~Event() {
    if (fd_ >= 0) close(fd_);
}

bool Event::OpenDescriptor() {
    const std::lock_guard guard(mutex_);
    // Starts with a count of 1 if the signal already stands, so that the descriptor is readable
    // from the start.
    if (fd_ < 0) fd_ = eventfd(signalled_, EFD_CLOEXEC | EFD_NONBLOCK);
    return fd_ >= 0;
}

// The flag and the descriptor change together, under the mutex. The descriptor is readable exactly
// while the flag is set, so a signal that stands already needs no system call.

void Event::Set() {
    const std::lock_guard guard(mutex_);
    if (signalled_.exchange(true, std::memory_order_acq_rel)) return;
    // Leave needs the same mutex, so no Link or word can vanish from its thread's stack during
    // this walk.
    for (Link* link = links_; link; link = link->next) Wake(*link->woken);
    const uint64_t one = 1;
    while (fd_ >= 0 && write(fd_, &one, sizeof one) < 0 && errno == EINTR) {
    }
}

void Event::Clear() {
    const std::lock_guard guard(mutex_);
    if (!signalled_.exchange(false, std::memory_order_acq_rel)) return;
    uint64_t count;
    while (fd_ >= 0 && read(fd_, &count, sizeof count) < 0 && errno == EINTR) {
    }
}

bool Event::Take() {
    if (!IsSet()) return false;
    const std::lock_guard guard(mutex_);
    if (reset_ == Reset::Manual) return IsSet();
    // Two waiters may both have seen the flag; the exchange under the mutex lets one of them win.
    if (!signalled_.exchange(false, std::memory_order_acq_rel)) return false;
    uint64_t count;
    while (fd_ >= 0 && read(fd_, &count, sizeof count) < 0 && errno == EINTR) {
    }
    return true;
}

void Event::Enter(Link& link) {
    const std::lock_guard guard(mutex_);
    link.next = std::exchange(links_, &link);
}

void Event::Leave(Link& link) {
    const std::lock_guard guard(mutex_);
    Link** place = &links_;
    while (*place != &link) place = &(*place)->next;
    *place = link.next;
}

bool Event::Wait(uint32_t ms) {
    Event* const self = this;
    return WaitAny({&self, 1}, ms) != 0;
}

int WaitAny(std::span<Event* const> events, uint32_t ms) {
    const int64_t end = ms == 0                 ? 0
                        : ms == Event::kForever ? kNever
                                                : RealNanos() + int64_t{ms} * 1'000'000;
    return WaitAnyUntil(events, end);
}

int WaitAnyUntil(std::span<Event* const> events, int64_t end) {
    events = events.first(std::min(events.size(), kMaxEvents));
    const auto take = [&] {
        for (size_t i = 0; i < events.size(); ++i) {
            if (events[i] && events[i]->Take()) return static_cast<int>(i) + 1;
        }
        return 0;
    };
    int taken = take();
    if (taken != 0 || end == 0) return taken;

    std::atomic<uint32_t> woken{0};
    std::array<Event::Link, kMaxEvents> links;
    for (size_t i = 0; i < events.size(); ++i) {
        links[i].woken = &woken;
        if (events[i]) events[i]->Enter(links[i]);
    }
    for (bool inTime = true;; inTime = Sleep(woken, end)) {
        // Emptied before the events are tried: a Set that comes after the try leaves 1 here and
        // cuts the next Sleep short. The first round also catches a signal given before Enter.
        woken.exchange(0, std::memory_order_acq_rel);
        taken = take();  // another waiter may have been faster
        if (taken != 0 || !inTime) break;
    }
    for (size_t i = 0; i < events.size(); ++i) {
        if (events[i]) events[i]->Leave(links[i]);
    }
    return taken;
}
