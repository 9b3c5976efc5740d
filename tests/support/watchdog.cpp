/*
 * A thread looks at the watched records again and again and, once one has been busy for the whole
 * patience, prints the stacks and aborts. The stacks come from a signal sent to one thread after
 * another, whose handler prints the stack it interrupted.
 */
#include "support/watchdog.h"

#include <execinfo.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

Watchdog::Watchdog(std::chrono::seconds patience)
    : patience_(patience),
      thread_("watchdog", LockRank::None, [this](Event& stop) { Look(stop); }) {
    thread_.Start();
}

Watchdog::Watched& Watchdog::Watch() {
    const std::lock_guard guard(mutex_);
    // A deque doesn't move its elements when it grows at the end, so references given out earlier
    // stay valid.
    return watched_.emplace_back();
}

void Watchdog::Look(Event& stop) {
    while (!stop.Wait(500)) {
        const std::lock_guard guard(mutex_);
        const auto now = std::chrono::steady_clock::now().time_since_epoch().count();
        for (const Watched& watched : watched_) {
            const auto since = watched.since_.load();
            if (since == 0 || now - since < patience_.count()) continue;
            std::fprintf(stderr, "%s doesn't return\n", watched.name_.load());
            PrintAllStacks();
            std::abort();
        }
    }
}

namespace {

std::atomic<bool> printed;

// Runs on the thread that got the signal, so backtrace sees that thread's stack.
void PrintStack(int) {
    void* frames[64];
    backtrace_symbols_fd(frames, backtrace(frames, 64), STDERR_FILENO);
    printed = true;
}

}  // namespace

void PrintAllStacks() {
    struct sigaction action{};
    action.sa_handler = PrintStack;
    action.sa_flags = SA_RESTART;
    sigaction(SIGUSR2, &action, nullptr);
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        const std::string id = task.path().filename();
        char name[32] = "";
        if (FILE* const file = std::fopen((task.path() / "comm").c_str(), "r")) {
            if (!std::fgets(name, sizeof name, file)) name[0] = 0;
            std::fclose(file);
        }
        std::fprintf(stderr, "\nthread %s %s", id.c_str(), name);
        printed = false;
        // tgkill reaches this one thread, where kill would let the system choose.
        syscall(SYS_tgkill, getpid(), std::stoi(id), SIGUSR2);
        // Waiting keeps the stacks apart. A thread that doesn't answer is given up after 100 x 10
        // ms, 1 s.
        for (int i = 0; i < 100 && !printed; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
}
