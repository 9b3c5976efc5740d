/*
 * Opens windows on an X server and reads back what they show. Requests that change something are
 * followed by a round trip, so that the server has carried them out when the method returns.
 * Drawing by others is waited for by asking again and again.
 */
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>
#include <xcb/xcb.h>

#include <array>
#include <chrono>
#include <functional>
#include <thread>

// A client of the X server with its own connection, as a program that uses the library has one.
// Only where DISPLAY names a server: if (!X11Client::IsWanted()) GTEST_SKIP();
class X11Client {
public:
    static bool IsWanted() { return getenv("DISPLAY") != nullptr; }

    // xcb_connect returns an object even on failure, so the error has to be asked for, and the
    // destructor may disconnect in either case.
    X11Client() : connection_(xcb_connect(nullptr, nullptr)) {
        if (xcb_connection_has_error(connection_)) ADD_FAILURE() << "no X server";
    }
    ~X11Client() { xcb_disconnect(connection_); }
    X11Client(const X11Client&) = delete;
    X11Client& operator=(const X11Client&) = delete;

    xcb_connection_t* Connection() { return connection_; }

    // Shown in the screen's corner, without a background.
    xcb_window_t Open(uint16_t width, uint16_t height) {
        const xcb_screen_t* const screen =
            xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
        const xcb_window_t window = xcb_generate_id(connection_);
        // Values stand in the order of the mask's bits: the background pixmap before
        // override-redirect, which keeps a window manager from placing or framing the window.
        const uint32_t values[] = {XCB_BACK_PIXMAP_NONE, 1};
        xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, width,
                          height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                          XCB_CW_BACK_PIXMAP | XCB_CW_OVERRIDE_REDIRECT, values);
        xcb_map_window(connection_, window);
        Sync();
        return window;
    }
    void Resize(xcb_window_t window, uint32_t width, uint32_t height) {
        const uint32_t values[] = {width, height};
        xcb_configure_window(connection_, window,
                             XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
        Sync();
    }
    void Destroy(xcb_window_t window) {
        xcb_destroy_window(connection_, window);
        Sync();
    }
    std::array<uint32_t, 2> GetSize(xcb_window_t window) {
        auto* const reply =
            xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr);
        // Without a reply, as for a window that is gone, the size is 0 x 0.
        const std::array<uint32_t, 2> size{reply ? reply->width : 0u, reply ? reply->height : 0u};
        free(reply);
        return size;
    }

    // 0xRRGGBB of what is on the screen.
    uint32_t GetPixel(xcb_window_t window, int x, int y) {
        auto* const reply = xcb_get_image_reply(
            connection_,
            xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window, static_cast<int16_t>(x),
                          static_cast<int16_t>(y), 1, 1, ~0u),
            nullptr);
        // No pixel has this value, since the top byte is masked off below.
        if (!reply) return ~0u;
        const uint32_t pixel = *reinterpret_cast<uint32_t*>(xcb_get_image_data(reply)) & 0xFFFFFF;
        free(reply);
        return pixel;
    }

    // Other threads draw: waits until it is as said, at most 5 s.
    static bool Await(const std::function<bool()>& condition) {
        // 1000 waits of 5 ms; the time that the condition takes comes on top.
        for (int i = 0; i < 1000; ++i) {
            if (condition()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return false;
    }
    bool AwaitPixel(xcb_window_t window, int x, int y, uint32_t colour) {
        return Await([&] { return GetPixel(window, x, y) == colour; });
    }

private:
    // The server handles one connection's requests in order, so an answer to this one means that
    // those before it are done.
    void Sync() { GetSize(xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root); }

    xcb_connection_t* const connection_;
};
