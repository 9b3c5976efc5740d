#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "platform/lock.h"

// Memory for the real-time paths. Every block remembers who takes it back, so FreeBlock needs
// nothing but the address. Data is aligned to 16 bytes. Any thread may use any allocator.
class tiAllocator {
public:
    virtual ~tiAllocator() = default;

    virtual size_t GetBlockSize() const = 0;  // the largest request served
    virtual void* Alloc(size_t size) = 0;     // null when it can't be served
    virtual void Free(void* block) = 0;       // of its own blocks; callers use FreeBlock

protected:
    static constexpr size_t kHeader = 16;
    static tiAllocator*& OwnerOf(void* block) {
        return *reinterpret_cast<tiAllocator**>(static_cast<std::byte*>(block) - kHeader);
    }
    friend void FreeBlock(void* block);
};

void FreeBlock(void* block);  // null is fine

struct BlockDeleter {
    void operator()(void* block) const { FreeBlock(block); }
};
template <typename T>
using tBlockPtr = std::unique_ptr<T, BlockDeleter>;  // for trivially destructible T

// Blocks of one size, cut from larger chunks.
class tBlockPool : public tiAllocator {
public:
    // 0 blocks per chunk means 16, 0 chunks means without limit.
    explicit tBlockPool(size_t blockSize, uint32_t blocksPerChunk = 0, uint32_t maxChunks = 0);
    ~tBlockPool() override;

    size_t GetBlockSize() const override { return usable_; }
    void* Alloc(size_t size) override;
    void Free(void* block) override;

    // Gives the memory of chunks without a used block back; the bytes released.
    size_t Purge();

    uint32_t ChunksInUse() const;

protected:
    virtual void* RawAlloc(size_t size, size_t& actual);
    virtual void RawFree(void* memory, size_t size);
    void ReleaseAll();  // for destructors of derived classes

private:
    struct Chunk;
    struct FreeBlockLink;
    Chunk* NewChunk(std::unique_lock<tLock>& guard);

    const size_t usable_;
    const size_t stride_;
    const size_t chunkBytes_;
    const uint32_t maxChunks_;
    mutable tLock lock_{LockRank::Pool, "block pool"};
    std::vector<Chunk*> inUse_;
    std::vector<Chunk*> empty_;
};

// Blocks of any size up to a limit, from pools of graded sizes.
class tRawPool final : public tiAllocator {
public:
    using GrowthListener = std::function<void(size_t oldPeak, size_t newPeak)>;

    explicit tRawPool(size_t largestPooled, size_t usageLimit = 0, GrowthListener listener = {});
    ~tRawPool() override;

    size_t GetBlockSize() const override { return largest_; }
    void* Alloc(size_t size) override;
    void Free(void* block) override;
    size_t Purge();

    size_t BytesInUse() const { return used_.load(std::memory_order_relaxed); }

private:
    class Bucket;
    void* TakeMemory(size_t size);
    void GiveMemory(void* memory, size_t size);

    const size_t largest_;
    const size_t usageLimit_;
    const GrowthListener listener_;
    std::atomic<size_t> used_{0};
    std::atomic<size_t> peak_{0};
    std::vector<std::unique_ptr<Bucket>> buckets_;
};
