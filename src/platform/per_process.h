#pragma once

#include <atomic>
#include <cstdint>

// How often this process's forefathers have forked since the library was loaded.
uint32_t CountForks();

// The object that `make` creates with new, one for the process and for the place of the call. It is
// never destroyed: a program may end while threads still run. A forked child gets another one, as
// in its parent's nobody would ever open the locks that other threads held.
template <class Make>
auto& PerProcess(Make make) {
    struct Entry {
        uint32_t forks;
        decltype(make()) object;
    };
    static std::atomic<Entry*> current{nullptr};
    const uint32_t forks = CountForks();
    Entry* entry = current.load(std::memory_order_acquire);
    while (!entry || entry->forks != forks) {
        Entry* const fresh = new Entry{forks, make()};
        if (current.compare_exchange_strong(entry, fresh, std::memory_order_acq_rel)) {
            entry = fresh;
        } else {
            delete fresh->object;
            delete fresh;
        }
    }
    return *entry->object;
}
