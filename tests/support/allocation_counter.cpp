/*
 * Replaces malloc, calloc and realloc with versions that add one to a shared total and pass the
 * call on to the C library. The header's counter compares two readings of Total(). Under the
 * address or thread sanitizer the replacements are left out.
 */
#include "support/allocation_counter.h"

#include <atomic>
#include <cstddef>

namespace {

// Constant initialised, so allocations made before any constructor has run are counted too.
// Relaxed order will do, as no other data depends on it.
std::atomic<uint64_t> total{0};

}  // namespace

uint64_t AllocationCounter::Total() {
    return total.load(std::memory_order_relaxed);
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

bool AllocationCounter::IsActive() {
    return false;
}

#else

bool AllocationCounter::IsActive() {
    return true;
}

// In front of the C library's own, which operator new calls too.
extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);

void* malloc(size_t size) {
    total.fetch_add(1, std::memory_order_relaxed);
    return __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
    total.fetch_add(1, std::memory_order_relaxed);
    return __libc_calloc(count, size);
}
void* realloc(void* block, size_t size) {
    total.fetch_add(1, std::memory_order_relaxed);
    return __libc_realloc(block, size);
}
}

#endif
