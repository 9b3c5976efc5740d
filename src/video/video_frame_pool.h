#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "image/image.h"
#include "platform/clock.h"
#include "platform/lock.h"

class tVideoFramePool;

// A picture from the pool, with what its users note on it.
struct tVideoFrame {
    tImage image;
    uint32_t timeMs = 0;
    uint32_t flags = 0;  // the users' own
    bool mirrored = false;

private:
    friend class tVideoFramePool;
    friend class tVideoFrameRef;

    std::atomic<uint32_t> references_{0};
    tVideoFramePool* pool_ = nullptr;
    std::unique_ptr<uint8_t[]> pixels_;
    uint32_t capacity_ = 0;
    uint32_t releasedMs_ = 0;
};

// A share in a frame. The last one to go gives the frame back to its pool, from any thread.
class tVideoFrameRef {
public:
    tVideoFrameRef() = default;
    tVideoFrameRef(const tVideoFrameRef& other) : tVideoFrameRef(other.frame_) {}
    tVideoFrameRef(tVideoFrameRef&& other) noexcept
        : frame_(std::exchange(other.frame_, nullptr)) {}
    tVideoFrameRef& operator=(tVideoFrameRef other) noexcept {
        std::swap(frame_, other.frame_);
        return *this;
    }
    ~tVideoFrameRef();

    tVideoFrame* operator->() const { return frame_; }
    tVideoFrame& operator*() const { return *frame_; }
    explicit operator bool() const { return frame_ != nullptr; }
    bool operator==(const tVideoFrameRef&) const = default;  // the same frame

private:
    friend class tVideoFramePool;
    explicit tVideoFrameRef(tVideoFrame* frame) : frame_(frame) {
        if (frame_) ++frame_->references_;
    }

    tVideoFrame* frame_ = nullptr;
};

// Memory for pictures that are shown, used again and given back little by little. It outlives its
// frames. Any thread may use it.
class tVideoFramePool {
public:
    explicit tVideoFramePool(const Clock& clock = Clock::System()) : clock_(clock) {}
    tVideoFramePool(const tVideoFramePool&) = delete;
    tVideoFramePool& operator=(const tVideoFramePool&) = delete;

    // The pixels have no value yet. Empty when the format can't be held or there is no memory.
    tVideoFrameRef Take(uint32_t format, uint32_t width, uint32_t height);

    // Frees what nobody uses.
    void Flush();

    // Fills the whole destination, which has the same format; the source's edges are cut off where
    // the shapes differ.
    static bool ScaleFrame(tVideoFrame& destination, const tVideoFrame& source, bool mirror);
    // A copy of that size, or null.
    tVideoFrameRef TakeScaled(const tVideoFrame& source, uint32_t width, uint32_t height);
    static void MirrorFrame(tVideoFrame& frame);  // swaps left and right

private:
    friend class tVideoFrameRef;
    using tFramePtr = std::unique_ptr<tVideoFrame>;

    tFramePtr TakeIdle(uint32_t size);
    tFramePtr NewFrame(uint32_t size);
    void Recycle(tVideoFrame* frame);

    const Clock& clock_;
    tLock lock_{LockRank::Pool, "video frames"};
    std::vector<tFramePtr> idle_;  // in the order of their release
    uint32_t frames_ = 0;          // idle and taken
};
