#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/lock.h"

// What is drawn into: bytes B, G, R and a fourth that must be 255, rows from the top.
struct tCanvas {
    uint8_t* pixels = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t stride = 0;  // bytes from one row to the next
};

struct tWindowSize {
    uint32_t width = 0;
    uint32_t height = 0;

    bool operator==(const tWindowSize&) const = default;
};

// Whoever draws in a window. Called on the window's own thread, without locks.
class tiWindowEvents {
public:
    // The canvas is as large as the window and holds what was painted last.
    virtual void OnPaint(const tCanvas& canvas) = 0;
    // The window shows the canvas: after a paint, and when it had been covered.
    virtual void OnShown() {}
    virtual void OnTimer() {}

protected:
    ~tiWindowEvents() = default;
};

// A window of the client, with a thread of ours that draws in it. The client's own handling of the
// window goes on as before. When the window or its server goes, the thread ends and nothing is
// called any more.
class tWindowSurface {
public:
    enum class Result {
        Ok,
        NoWindow,  // there is none, or it is another process' own
        Failed,    // no connection, or pixels that we can't make
    };

    // From one thread at a time, like Detach.
    virtual Result Attach(uintptr_t window, tiWindowEvents& events, uint32_t timerMs = 0) = 0;
    // When it returns, no event comes any more. Harmless when not attached.
    virtual void Detach() = 0;
    virtual ~tWindowSurface() = default;

    // These may be called from any thread, also in an event.
    virtual tWindowSize GetSize() const = 0;
    virtual void Invalidate() = 0;  // paint soon; at once when the window is hidden and comes back
    virtual void Resize(tWindowSize size) = 0;

    // In OnShown only: sends the client a message through the window system.
    virtual void TellClient(const char* message, const std::array<int32_t, 4>& values) = 0;
};

// A window of the X server that DISPLAY names. `rank`: the first lock that the events take.
std::unique_ptr<tWindowSurface> CreateX11Window(LockRank rank);
