/*
 * Lends out picture buffers and takes them back for reuse. Take prefers a fitting idle frame,
 * allocates one otherwise, and wraps it in a counted reference whose last holder sends it to
 * Recycle. Frames idle for too long are freed one per release, without a timer. frames_ counts
 * idle and taken frames together, and idle_ keeps room for them all.
 */
#include "video/video_frame_pool.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "image/scalers.h"

namespace {

constexpr uint32_t kIdleMs = 2000;
constexpr uint32_t kSmallestBlock = 4096;

// A power of two or three quarters of one, so that alternating sizes share blocks. 0 when there is
// none.
uint32_t BlockSize(uint32_t size) {
    if (size <= kSmallestBlock) return kSmallestBlock;
    // Beyond this, bit_ceil has no result that fits 32 bits.
    if (size > 1u << 31) return 0;
    const uint32_t power = std::bit_ceil(size);
    // 5000 bytes get 6144, three quarters of 8192, while 7000 bytes get the full 8192.
    return size <= power / 4 * 3 ? power / 4 * 3 : power;
}

}  // namespace

tVideoFrameRef::~tVideoFrameRef() {
    // The decrement is atomic, so just one thread sees zero and recycles.
    if (frame_ && --frame_->references_ == 0) frame_->pool_->Recycle(frame_);
}

tVideoFrameRef tVideoFramePool::Take(uint32_t format, uint32_t width, uint32_t height) {
    const uint32_t size = GetImageBufferSize(format, width, height);
    if (size == 0) return {};
    tFramePtr frame = TakeIdle(size);
    if (!frame) frame = NewFrame(size);
    if (!frame) return {};
    InitImage(frame->image, frame->pixels_.get(), format, width, height);
    // A reused frame still carries its last user's notes.
    frame->timeMs = frame->flags = 0;
    frame->mirrored = false;
    return tVideoFrameRef(frame.release());
}

void tVideoFramePool::Flush() {
    // Declared before the guard, so the memory is freed after the lock is released.
    std::vector<tFramePtr> unused;
    const tLockGuard guard(lock_);
    unused.swap(idle_);
    frames_ -= static_cast<uint32_t>(unused.size());
    // The swap left idle_ without capacity, but frames still in use will come back to it.
    idle_.reserve(frames_);
}

bool tVideoFramePool::ScaleFrame(tVideoFrame& destination, const tVideoFrame& source, bool mirror) {
    if (!ResizeRGBBilinear(source.image.View(), destination.image, mirror)) return false;
    // Mirroring a mirrored picture turns it the right way round again.
    destination.mirrored = source.mirrored != mirror;
    return true;
}

tVideoFrameRef tVideoFramePool::TakeScaled(const tVideoFrame& source, uint32_t width,
                                           uint32_t height) {
    tVideoFrameRef scaled = Take(source.image.format, width, height);
    return scaled && ScaleFrame(*scaled, source, false) ? std::move(scaled) : tVideoFrameRef{};
}

void tVideoFramePool::MirrorFrame(tVideoFrame& frame) {
    MirrorImageRows(frame.image);
    frame.mirrored = !frame.mirrored;
}

// The one released last, whose memory may still be in the cache; not one of more than twice the
// size.
tVideoFramePool::tFramePtr tVideoFramePool::TakeIdle(uint32_t size) {
    const tLockGuard guard(lock_);
    const auto found = std::find_if(idle_.rbegin(), idle_.rend(), [size](const tFramePtr& frame) {
        // For 10000 bytes, a block of 16384 will do, but one of 24576 is too large.
        return frame->capacity_ >= size && frame->capacity_ / 2 <= size;
    });
    if (found == idle_.rend()) return nullptr;
    tFramePtr frame = std::move(*found);
    // base() of a reverse iterator points one past its element, hence the step by next.
    idle_.erase(std::next(found).base());
    return frame;
}

tVideoFramePool::tFramePtr tVideoFramePool::NewFrame(uint32_t size) {
    const uint32_t capacity = BlockSize(size);
    if (capacity == 0) return nullptr;
    tFramePtr frame = std::make_unique<tVideoFrame>();
    frame->pixels_.reset(new (std::nothrow) uint8_t[capacity]);
    if (!frame->pixels_) return nullptr;
    frame->capacity_ = capacity;
    frame->pool_ = this;
    const tLockGuard guard(lock_);
    idle_.reserve(++frames_);  // so that Recycle needs no memory
    return frame;
}

void tVideoFramePool::Recycle(tVideoFrame* frame) {
    tFramePtr stale;
    const tLockGuard guard(lock_);
    // Read under the lock, so that idle_ stays sorted by release time.
    frame->releasedMs_ = clock_.TickMs();
    idle_.emplace_back(frame);
    // The front has been idle longest. The unsigned difference survives a wrap of the clock.
    if (frame->releasedMs_ - idle_.front()->releasedMs_ <= kIdleMs) return;
    stale = std::move(idle_.front());
    idle_.erase(idle_.begin());
    --frames_;
}
