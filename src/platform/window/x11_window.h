#pragma once

#include <xcb/xcb.h>

#include <atomic>

#include "platform/event.h"
#include "platform/thread.h"
#include "platform/window/window_surface.h"

class tX11Image;

// A foreign window seen through a connection of our own. Only the window's thread speaks to the
// server: whoever writes to a server that has gone gets a signal, which that thread blocks.
class tX11Window final : public tWindowSurface {
public:
    explicit tX11Window(LockRank rank)
        : thread_("window", rank, [this](Event& stop) { Run(stop); }) {}
    ~tX11Window() override { tX11Window::Detach(); }

    Result Attach(uintptr_t window, tiWindowEvents& events, uint32_t timerMs) override;
    void Detach() override { thread_.Stop(); }

    tWindowSize GetSize() const override { return size_; }
    void Invalidate() override;
    void Resize(tWindowSize size) override;
    void TellClient(const char* message, const std::array<int32_t, 4>& values) override;

private:
    void Run(Event& stop);
    Result Connect();
    void GiveBack();
    bool IsOfThisProcess() const;
    uint8_t FindDepth(xcb_visualid_t visual) const;
    void ServeUntil(Event& stop);
    bool TakeEvents();
    void Handle(const xcb_generic_event_t& event);
    void RunTimer();
    void Draw();
    void Wait(Event& stop);

    xcb_window_t window_ = 0;
    tiWindowEvents* events_ = nullptr;
    uint32_t timerMs_ = 0;
    Event connected_{Event::Reset::Automatic};
    Result result_ = Result::Failed;

    // Of the window's thread.
    xcb_connection_t* connection_ = nullptr;
    std::unique_ptr<tX11Image> image_;
    bool mapped_ = false;
    bool exposed_ = false;
    bool destroyed_ = false;
    bool painted_ = false;  // the canvas holds what was last asked for, unless memory is lacking
    uint32_t nextTimer_ = 0;
    const char* message_ = nullptr;
    xcb_atom_t messageAtom_ = XCB_ATOM_NONE;

    std::atomic<tWindowSize> size_;
    std::atomic<tWindowSize> wantedSize_;  // 0 x 0: none
    std::atomic<bool> invalid_{false};
    Event wake_{Event::Reset::Automatic};

    tFunctionThread thread_;
};
