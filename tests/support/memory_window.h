/*
 * Keeps a window's picture in a vector and lets the test play the window's thread. Attach() stores
 * the receiver of events, Invalidate() and Resize() only mark the picture as out of date, and
 * Turn() then calls the timer and paints if the mark is set. At() reads what the last paint left.
 */
#pragma once

#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "platform/window/window_surface.h"

// A window in memory. What its thread would do happens in the calls of the test.
class MemoryWindow final : public tWindowSurface {
public:
    explicit MemoryWindow(tWindowSize size) : size_(size) {}

    Result Attach(uintptr_t window, tiWindowEvents& events, uint32_t timerMs) override {
        if (window == 0) return Result::NoWindow;
        events_ = &events;
        timer = timerMs;
        // So the first turn after attaching paints.
        invalid_ = true;
        return Result::Ok;
    }
    void Detach() override { events_ = nullptr; }

    tWindowSize GetSize() const override { return size_; }
    void Invalidate() override { invalid_ = true; }
    void Resize(tWindowSize size) override {
        size_ = size;
        invalid_ = true;
    }
    void TellClient(const char* message, const std::array<int32_t, 4>& values) override {
        told = {message, values};
    }

    bool IsAttached() const { return events_ != nullptr; }

    // One turn of the window's thread: true when it painted.
    bool Turn() {
        if (!events_) return false;
        // Fires once a turn, whatever the interval is.
        if (timer != 0) events_->OnTimer();
        // OnTimer may have detached the window, so events_ is checked again. The mark is cleared
        // before painting: an Invalidate() from within OnPaint leads to another paint on the next
        // turn.
        if (!events_ || !invalid_.exchange(false)) return false;
        const tWindowSize size = size_;
        // At() needs the width that was painted, which after a Resize() differs from size_ until
        // the next paint.
        width_ = size.width;
        pixels_.resize(size_t{size.width} * size.height);
        if (pixels_.empty()) return false;
        auto* const pixels = reinterpret_cast<uint8_t*>(pixels_.data());
        // The last value is the bytes in a row, four to a pixel: 2560 for a width of 640.
        events_->OnPaint({pixels, size.width, size.height, size.width * 4});
        events_->OnShown();
        return true;
    }

    // 0xRRGGBB.
    uint32_t At(uint32_t x, uint32_t y) const { return pixels_[size_t{y} * width_ + x] & 0xFFFFFF; }

    uint32_t timer = 0;
    std::pair<std::string, std::array<int32_t, 4>> told;

private:
    tiWindowEvents* events_ = nullptr;
    std::atomic<tWindowSize> size_;
    std::atomic<bool> invalid_{false};
    std::vector<uint32_t> pixels_;
    uint32_t width_ = 0;
};
