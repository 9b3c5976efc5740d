#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// Blocks at addresses that are multiples of 64, for samples that vector code reads. Each knows its
// size. The functions accept null.

void* vc_malloc(size_t size);  // null for size 0
void* vc_mallocz(size_t size);
// For blocks that grow, as none of today's does. Keeps the contents. On failure the block stays as
// it was; size 0 frees it.
void* vc_realloc(void** block, size_t size);
// Frees the block and clears the pointer.
void vc_freep(void** block);

struct tVcFree {
    void operator()(void* block) const { vc_freep(&block); }
};
using tVcBuffer = std::unique_ptr<uint8_t[], tVcFree>;

inline tVcBuffer vc_make_buffer(size_t size) {
    return tVcBuffer(static_cast<uint8_t*>(vc_mallocz(size)));
}
