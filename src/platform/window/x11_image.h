#pragma once

#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <vector>

#include "platform/window/window_surface.h"

// The pixels of a window on our side, and their way to the server: shared memory where it offers
// that, else requests in slices.
class tX11Image {
public:
    tX11Image(xcb_connection_t* connection, xcb_window_t window, uint8_t depth);
    ~tX11Image();
    tX11Image(const tX11Image&) = delete;
    tX11Image& operator=(const tX11Image&) = delete;

    // Null pixels for a window without a size, or without memory. A new size has no content yet.
    const tCanvas& Fit(tWindowSize size);

    void Show();
    // The server still reads the pixels: neither change nor show them.
    bool IsBusy() const { return busy_; }
    void OnEvent(const xcb_generic_event_t& event);

private:
    bool Reserve(size_t bytes);
    bool ShareMemory(size_t bytes);
    void FreeShared();
    void ShowSlices();

    xcb_connection_t* const connection_;
    const xcb_window_t window_;
    const uint8_t depth_;
    const xcb_gcontext_t context_;
    uint8_t completionEvent_ = 0;  // 0: no shared memory

    tCanvas canvas_;
    uint8_t* shared_ = nullptr;
    size_t sharedBytes_ = 0;
    xcb_shm_seg_t segment_ = 0;
    std::vector<uint8_t> own_;
    bool busy_ = false;
};
