#include "platform/event.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <system_error>

namespace {

constexpr size_t kMaxEvents = 16;

// Threads sleep in real time, whatever clock the program shows them.
int64_t RealMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

Event::Event(Reset reset, bool signalled)
    : reset_(reset), signalled_(signalled), fd_(eventfd(signalled, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (fd_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

Event::~Event() { close(fd_); }

// The flag and the descriptor change together, under the mutex. The descriptor is readable exactly
// while the flag is set, so a signal that stands already needs no system call.

void Event::Set() {
    const std::lock_guard guard(mutex_);
    if (signalled_.exchange(true, std::memory_order_acq_rel)) return;
    const uint64_t one = 1;
    while (write(fd_, &one, sizeof one) < 0 && errno == EINTR) {
    }
}

void Event::Clear() {
    const std::lock_guard guard(mutex_);
    if (!signalled_.exchange(false, std::memory_order_acq_rel)) return;
    uint64_t count;
    while (read(fd_, &count, sizeof count) < 0 && errno == EINTR) {
    }
}

bool Event::Take() {
    const std::lock_guard guard(mutex_);
    if (!signalled_.load(std::memory_order_acquire)) return false;
    if (reset_ == Reset::Automatic) {
        signalled_.store(false, std::memory_order_release);
        uint64_t count;
        while (read(fd_, &count, sizeof count) < 0 && errno == EINTR) {
        }
    }
    return true;
}

bool Event::Wait(uint32_t ms) {
    Event* const self = this;
    return WaitAny({&self, 1}, ms) != 0;
}

int WaitAny(std::span<Event* const> events, uint32_t ms) {
    std::array<pollfd, kMaxEvents> fds;
    const size_t count = std::min(events.size(), fds.size());
    for (size_t i = 0; i < count; ++i) fds[i] = {events[i] ? events[i]->fd_ : -1, POLLIN, 0};

    const int64_t end = RealMs() + ms;
    for (;;) {
        const int64_t left = std::clamp<int64_t>(end - RealMs(), 0, 0x7FFFFFFF);
        const int ready =
            poll(fds.data(), count, ms == Event::kForever ? -1 : static_cast<int>(left));
        for (size_t i = 0; ready > 0 && i < count; ++i) {
            // Another waiter may have taken an automatic signal meanwhile.
            if ((fds[i].revents & POLLIN) && events[i]->Take()) return static_cast<int>(i) + 1;
        }
        if (left == 0 && ms != Event::kForever) return 0;
    }
}
