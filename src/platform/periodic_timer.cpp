#include "platform/periodic_timer.h"

#include <poll.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

PeriodicTimer::PeriodicTimer(uint32_t periodMs)
    : periodMs_(periodMs ? periodMs : 1),
      fd_(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)) {
    if (fd_ < 0) throw std::system_error(errno, std::generic_category(), "timerfd_create");
    Restart();
}

PeriodicTimer::~PeriodicTimer() { close(fd_); }

void PeriodicTimer::Restart() {
    const timespec period{periodMs_ / 1000, long(periodMs_ % 1000) * 1'000'000};
    const itimerspec setting{period, period};
    timerfd_settime(fd_, 0, &setting, nullptr);
}

bool PeriodicTimer::Wait(Event& stop) {
    pollfd fds[] = {{stop.Descriptor(), POLLIN, 0}, {fd_, POLLIN, 0}};
    for (;;) {
        poll(fds, 2, -1);
        if (stop.IsSet()) return false;
        uint64_t ticks;
        if (read(fd_, &ticks, sizeof ticks) == sizeof ticks) return true;
    }
}
