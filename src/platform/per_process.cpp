/*
 * Counts forks with a handler that runs only in the child, so the parent's number stays.
 */
#include "platform/per_process.h"

#include <pthread.h>

uint32_t CountForks() {
    static std::atomic<uint32_t> forks{0};
    static const int watched = pthread_atfork(nullptr, nullptr, [] { ++forks; });
    static_cast<void>(watched);
    return forks.load(std::memory_order_relaxed);
}
