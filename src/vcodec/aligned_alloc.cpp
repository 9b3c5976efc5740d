/*
 * Hands out blocks aligned to 64 bytes, each with its size in a header before it, which tells
 * vc_realloc how much to copy. They must be freed by vc_freep, as the allocation starts at the
 * header.
 */
#include "vcodec/aligned_alloc.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

// Before each block, so that the block itself stays aligned.
struct alignas(64) tHeader {
    size_t size;
};

tHeader* Header(void* block) {
    return static_cast<tHeader*>(block) - 1;
}

}  // namespace

void* vc_malloc(size_t size) {
    if (size == 0 || size > SIZE_MAX - 2 * sizeof(tHeader)) return nullptr;
    // Rounded up to a multiple of the alignment: 100 bytes take (64 + 100 + 63) & ~63 = 192.
    const size_t whole = (sizeof(tHeader) + size + 63) & ~size_t(63);
    auto* header = static_cast<tHeader*>(std::aligned_alloc(alignof(tHeader), whole));
    if (!header) return nullptr;
    header->size = size;
    return header + 1;
}

void* vc_mallocz(size_t size) {
    void* block = vc_malloc(size);
    if (block) std::memset(block, 0, size);
    return block;
}

void* vc_realloc(void** block, size_t size) {
    if (!block) return nullptr;
    if (size == 0) {
        vc_freep(block);
        return nullptr;
    }
    void* larger = vc_malloc(size);
    // The old block stays valid and `*block` unchanged.
    if (!larger) return nullptr;
    if (*block) std::memcpy(larger, *block, std::min(size, Header(*block)->size));
    vc_freep(block);
    return *block = larger;
}

void vc_freep(void** block) {
    if (!block || !*block) return;
    std::free(Header(*block));
    *block = nullptr;
}
