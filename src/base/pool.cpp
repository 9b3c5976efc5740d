/*
 * Serves memory from chunks cut into equal blocks, each behind a header that leads from the bare
 * address back to its pool. tBlockPool lists its chunks by whether a block is in use, and each
 * chunk links its free blocks through their own memory. tRawPool picks a bucket by size and
 * supplies the buckets' chunks itself, so that it can count the bytes and hold a limit. A pool
 * must outlive its blocks, because FreeBlock calls through the header.
 */
#include "base/pool.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr size_t kAlign = 16;
constexpr size_t kRawUnit = 65536;
constexpr size_t kClasses[] = {64,   96,   128,  192,  256,  384,   512,   768,   1024, 1536,
                               2048, 3072, 4096, 6144, 8192, 12288, 16384, 24576, 32768};
constexpr uint32_t kClassBlocks = 4;
constexpr size_t kChunkExtra = 36;  // a chunk's own bookkeeping

constexpr size_t RoundUp(size_t value, size_t unit) {
    return (value + unit - 1) / unit * unit;
}

// What a caller may ask of a block of the given size.
constexpr size_t ServedSize(size_t blockSize) {
    if (blockSize == 0) return 1020;
    // A multiple of 16, less 4: a request for 100 gives 119 / 16 * 16 - 4 = 108.
    return (std::max<size_t>(blockSize, 8) + 4 + 15) / 16 * 16 - 4;
}

// In either list for all that are in both and one more, so that Free never allocates.
template <class List>
bool MakeRoomForOne(List& first, List& second) {
    const size_t all = first.size() + second.size() + 1;
    try {
        for (List* const list : {&first, &second}) {
            if (list->capacity() < all) list->reserve(2 * all);
        }
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

}  // namespace

void FreeBlock(void* block) {
    if (block) tiAllocator::OwnerOf(block)->Free(block);
}

struct tBlockPool::FreeBlockLink {
    FreeBlockLink* next;
};

// Stands at the start of its memory; the blocks follow, each behind a header that names the pool
// and the chunk.
struct alignas(kAlign) tBlockPool::Chunk {
    size_t bytes;
    uint32_t blocks;
    uint32_t unused;
    FreeBlockLink* free;
};

// The owner must come first, as a tiAllocator pointer: OwnerOf reads exactly that, kHeader bytes
// before the block.
struct BlockHeader {
    tiAllocator* owner;
    void* chunk;
};

tBlockPool::tBlockPool(size_t blockSize, uint32_t blocksPerChunk, uint32_t maxChunks)
    : usable_(ServedSize(blockSize)),
      stride_(RoundUp(usable_, kAlign) + kHeader),
      // One block fewer than asked for: the chunk's own header takes its place.
      chunkBytes_(sizeof(Chunk) +
                  std::max<size_t>(blocksPerChunk ? blocksPerChunk - 1 : 15, 1) * stride_),
      maxChunks_(maxChunks) {
    static_assert(sizeof(BlockHeader) == kHeader && sizeof(Chunk) % kAlign == 0);
}

tBlockPool::~tBlockPool() {
    ReleaseAll();
}

void* tBlockPool::RawAlloc(size_t size, size_t& actual) {
    actual = size;
    return std::malloc(size);
}

void tBlockPool::RawFree(void* memory, size_t) {
    std::free(memory);
}

// Takes no lock and frees chunks with used blocks too, so nobody may use the pool any more. A
// class with its own RawFree must call this in its destructor: in ~tBlockPool the virtual call
// reaches only the base version.
void tBlockPool::ReleaseAll() {
    for (auto* list : {&inUse_, &empty_}) {
        for (Chunk* chunk : *list) RawFree(chunk, chunk->bytes);
        list->clear();
    }
}

tBlockPool::Chunk* tBlockPool::NewChunk(std::unique_lock<tLock>& guard) {
    if (!empty_.empty()) {
        Chunk* const chunk = empty_.back();
        empty_.pop_back();
        return chunk;
    }
    if (maxChunks_ && inUse_.size() >= maxChunks_) return nullptr;

    // RawAlloc may be slow and, in a bucket, may call the growth listener, so it runs without the
    // lock. The lists may have changed afterwards.
    guard.unlock();
    size_t bytes = 0;
    auto* const memory = static_cast<std::byte*>(RawAlloc(chunkBytes_, bytes));
    guard.lock();
    if (!memory) return nullptr;

    auto* const chunk = new (memory) Chunk{bytes, 0, 0, nullptr};
    // The size obtained decides the count: in the bucket of class 64, 65536 bytes give (65536 -
    // 32) / 80 = 818 blocks.
    for (size_t at = sizeof(Chunk); at + stride_ <= bytes; at += stride_) {
        new (memory + at) BlockHeader{this, chunk};
        chunk->free = new (memory + at + kHeader) FreeBlockLink{chunk->free};
        ++chunk->blocks;
    }
    chunk->unused = chunk->blocks;
    return chunk;
}

void* tBlockPool::Alloc(size_t size) {
    if (size > usable_) return nullptr;
    std::unique_lock guard(lock_);
    // The chunk used last stands at the end and usually has room.
    auto place =
        std::find_if(inUse_.rbegin(), inUse_.rend(), [](Chunk* c) { return c->unused != 0; });
    if (place != inUse_.rend()) {
        // The order of the list is free, so the chunk with room moves to where the next call looks
        // first.
        std::swap(*place, inUse_.back());
    } else {
        Chunk* const added = NewChunk(guard);
        if (!added) return nullptr;
        // Checked under the retaken lock, against the lists as they are now. A chunk that can't be
        // listed goes back.
        if (!MakeRoomForOne(inUse_, empty_)) {
            guard.unlock();
            RawFree(added, added->bytes);
            return nullptr;
        }
        inUse_.push_back(added);
    }
    Chunk& chunk = *inUse_.back();
    FreeBlockLink* const block = chunk.free;
    chunk.free = block->next;
    --chunk.unused;
    return block;
}

void tBlockPool::Free(void* block) {
    auto* const header = reinterpret_cast<BlockHeader*>(static_cast<std::byte*>(block) - kHeader);
    Chunk& chunk = *static_cast<Chunk*>(header->chunk);
    const tLockGuard guard(lock_);
    chunk.free = new (block) FreeBlockLink{chunk.free};
    // A chunk whose last used block returns stays in memory, for NewChunk to reuse or Purge to
    // release.
    if (++chunk.unused < chunk.blocks) return;
    std::erase(inUse_, &chunk);
    empty_.push_back(&chunk);
}

size_t tBlockPool::Purge() {
    size_t released = 0;
    std::unique_lock guard(lock_);
    while (!empty_.empty()) {
        Chunk* const chunk = empty_.back();
        // Off the list before the lock opens, so that no other thread can take the chunk while it
        // is released.
        empty_.pop_back();
        guard.unlock();
        released += chunk->bytes;
        RawFree(chunk, chunk->bytes);
        guard.lock();
    }
    return released;
}

uint32_t tBlockPool::ChunksInUse() const {
    const tLockGuard guard(lock_);
    return static_cast<uint32_t>(inUse_.size());
}

// One size class; its chunks come from the raw pool, in large units.
class tRawPool::Bucket final : public tBlockPool {
public:
    // Class 32768 needs 131108 bytes for its chunk and so takes three units, 196608.
    Bucket(tRawPool& pool, size_t classSize)
        : tBlockPool(classSize - 4, kClassBlocks),
          pool_(pool),
          chunk_(RoundUp(kClassBlocks * classSize + kChunkExtra, kRawUnit)) {}
    ~Bucket() override { ReleaseAll(); }

private:
    void* RawAlloc(size_t, size_t& actual) override {
        actual = chunk_;
        return pool_.TakeMemory(chunk_);
    }
    void RawFree(void* memory, size_t size) override { pool_.GiveMemory(memory, size); }

    tRawPool& pool_;
    const size_t chunk_;
};

tRawPool::tRawPool(size_t largestPooled, size_t usageLimit, GrowthListener listener)
    : largest_(largestPooled ? std::clamp<size_t>(largestPooled, 60, 32764) : 1020),
      usageLimit_(usageLimit),
      listener_(std::move(listener)) {
    for (const size_t size : kClasses) {
        buckets_.push_back(std::make_unique<Bucket>(*this, size));
        // The last bucket must serve the largest request, or the search in Alloc could run off the
        // end: a limit of 1000 stops at class 1024, which serves 1020.
        if (size - 4 >= largest_) break;
    }
}

// The buckets are declared last and so die first, while the counter they give their bytes back to
// still exists.
tRawPool::~tRawPool() = default;

void* tRawPool::Alloc(size_t size) {
    if (size > largest_) return nullptr;
    const auto bucket =
        std::lower_bound(buckets_.begin(), buckets_.end(), size,
                         [](const auto& b, size_t wanted) { return b->GetBlockSize() < wanted; });
    return (*bucket)->Alloc(size);
}

// Every block comes from a bucket and goes back there.
void tRawPool::Free(void* block) {
    FreeBlock(block);
}

size_t tRawPool::Purge() {
    size_t released = 0;
    for (const auto& bucket : buckets_) released += bucket->Purge();
    return released;
}

void* tRawPool::TakeMemory(size_t size) {
    // Counted before the check, so that threads asking at once can't pass the limit together; a
    // failure takes it back.
    const size_t total = used_.fetch_add(size) + size;
    void* const memory = usageLimit_ && total > usageLimit_ ? nullptr : std::malloc(size);
    if (!memory) {
        used_.fetch_sub(size);
        return nullptr;
    }
    size_t peak = peak_.load();
    while (total > peak) {
        // A failed exchange reloads the peak, and the loop ends if another thread went higher.
        // After success it holds the old peak: two takes of 65536 report 0 to 65536, then 65536 to
        // 131072.
        if (!peak_.compare_exchange_weak(peak, total)) continue;
        if (listener_) listener_(peak, total);
        break;
    }
    return memory;
}

void tRawPool::GiveMemory(void* memory, size_t size) {
    std::free(memory);
    used_.fetch_sub(size);
}
