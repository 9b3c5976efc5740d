#include "platform/event.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>

#include "platform/clock.h"

namespace {

constexpr size_t kMaxEvents = 16;

int PollTimeout(uint32_t ms, uint32_t start) {
    if (ms == Event::kForever) return -1;
    const uint32_t gone = Clock::System().TickMs() - start;
    return gone >= ms ? 0 : static_cast<int>(std::min<uint32_t>(ms - gone, 0x7FFFFFFF));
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

    const uint32_t start = Clock::System().TickMs();
    for (;;) {
        const int timeout = PollTimeout(ms, start);
        const int ready = poll(fds.data(), count, timeout);
        for (size_t i = 0; ready > 0 && i < count; ++i) {
            // Another waiter may have taken an automatic signal meanwhile.
            if ((fds[i].revents & POLLIN) && events[i]->Take()) return static_cast<int>(i) + 1;
        }
        if (timeout == 0) return 0;
    }
}
