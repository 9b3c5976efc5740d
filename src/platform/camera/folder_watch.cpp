/*
 * Watches a folder through inotify and reports a burst of changes as one call. The thread waits
 * for the stop event or for file events; each event with the right prefix starts the calm period
 * anew, and the callback runs when it has passed.
 */
#include "platform/camera/folder_watch.h"

#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <utility>

#include "platform/clock.h"

namespace {

// A device that is plugged in appears first and gets its rights and links after that.
constexpr uint32_t kCalmMs = 100;

}  // namespace

FolderWatch::FolderWatch(const std::string& folder, std::string prefix,
                         std::function<void()> changed)
    : fd_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)),
      prefix_(std::move(prefix)),
      changed_(std::move(changed)),
      thread_("zel-cameras", LockRank::MessageSubscribers, [this](Event& stop) { Run(stop); }) {
    const uint32_t events = IN_CREATE | IN_DELETE | IN_MOVE | IN_CLOSE_WRITE | IN_ATTRIB;
    // Without inotify or the folder no thread starts, and the callback never comes.
    if (fd_ >= 0 && inotify_add_watch(fd_, folder.c_str(), events) >= 0) thread_.StartPolling();
}

FolderWatch::~FolderWatch() {
    // The thread polls the descriptor, so it has to end before the descriptor is closed.
    thread_.Stop();
    if (fd_ >= 0) close(fd_);
}

void FolderWatch::Run(Event& stop) {
    bool isPending = false;
    uint32_t changedAt = 0;
    for (;;) {
        const uint32_t calm = Clock::System().TickMs() - changedAt;
        if (isPending && calm >= kCalmMs) {
            changed_();
            isPending = false;
        }
        pollfd waited[] = {{stop.Descriptor(), POLLIN, 0}, {fd_, POLLIN, 0}};
        // Waits just for the rest of the calm: 30 ms after the last change, another 70. With
        // nothing pending it waits without limit.
        poll(waited, 2, isPending ? static_cast<int>(kCalmMs - calm) : -1);
        if (waited[0].revents) return;
        if (waited[1].revents && ReadEvents()) {
            isPending = true;
            changedAt = Clock::System().TickMs();
        }
    }
}

// Whether one of them was meant.
bool FolderWatch::ReadEvents() {
    alignas(inotify_event) char buffer[4096];
    bool found = false;
    for (ssize_t size; (size = read(fd_, buffer, sizeof buffer)) > 0;) {
        for (const char* at = buffer; at < buffer + size;) {
            const auto* event = reinterpret_cast<const inotify_event*>(at);
            found |= event->len > 0 && std::string(event->name).starts_with(prefix_);
            // Records vary in length: the name follows the fixed part, padded with zeros that are
            // counted in len.
            at += sizeof *event + event->len;
        }
    }
    return found;
}
