/*
 * Draws in a window of the client from a thread with its own X connection. Attach starts the
 * thread and waits until Connect has checked the window. ServeUntil then takes events, runs the
 * timer, draws and sleeps, until the stop event is set or the window or connection has gone.
 * Handle only records what changed, and Draw acts on it. Other threads reach the loop through
 * invalid_ and wantedSize_, which they change before they set wake_.
 */
#include "platform/window/x11_window.h"

#include <poll.h>
#include <signal.h>
#include <xcb/res.h>

#include <algorithm>
#include <cstring>

#include "platform/clock.h"
#include "platform/per_process.h"
#include "platform/window/x11_image.h"
#include "platform/window/x11_reply.h"

namespace {

constexpr int kPaintAgainMs = 100;  // where memory was lacking

// Of the client that made a resource, as the server numbers processes; 0 when it can't tell.
uint32_t FindProcess(xcb_connection_t* connection, uint32_t resource) {
    const xcb_res_client_id_spec_t asked{resource, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const tX11Reply<xcb_res_query_client_ids_reply_t> reply(xcb_res_query_client_ids_reply(
        connection, xcb_res_query_client_ids(connection, 1, &asked), nullptr));
    if (!reply) return 0;
    const auto id = xcb_res_query_client_ids_ids_iterator(reply.get());
    if (id.rem == 0 || xcb_res_client_id_value_value_length(id.data) == 0) return 0;
    return *xcb_res_client_id_value_value(id.data);
}

// The search for the server's cookie uses one buffer for all threads.
xcb_connection_t* ConnectToServer() {
    tLock& lock = PerProcess([] { return new tLock(LockRank::WindowSystem, "window system"); });
    const tLockGuard guard(lock);
    return xcb_connect(nullptr, nullptr);  // never null
}

// A write to a server that has gone raises SIGPIPE, which by default ends the process. Blocked on
// this thread, it leaves a failed write for XCB to report.
void BlockBrokenPipes() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

std::unique_ptr<tWindowSurface> CreateX11Window(LockRank rank) {
    return std::make_unique<tX11Window>(rank);
}

tWindowSurface::Result tX11Window::Attach(uintptr_t window, tiWindowEvents& events,
                                          uint32_t timerMs) {
    Detach();
    window_ = static_cast<xcb_window_t>(window);
    events_ = &events;
    timerMs_ = timerMs;
    // X numbers have 32 bits: 0x100000001 would be cut to 1 and name a different window.
    if (window_ == 0 || window_ != window) return Result::NoWindow;
    if (!wake_.OpenDescriptor() || !thread_.StartPolling()) return Result::Failed;
    connected_.Wait();
    return result_;
}

void tX11Window::Run(Event& stop) {
    BlockBrokenPipes();
    connection_ = nullptr;
    result_ = Result::Failed;
    // When memory runs out in here, result_ stays Failed, since its assignment is not reached.
    TryStep([this] {
        connection_ = ConnectToServer();
        result_ = Connect();
    });
    const bool serve = result_ == Result::Ok;
    connected_.Set();
    if (serve) ServeUntil(stop);
    // The image detaches its segment through the connection, so it goes before xcb_disconnect.
    image_ = nullptr;
    if (serve) GiveBack();
    xcb_disconnect(connection_);
}

tWindowSurface::Result tX11Window::Connect() {
    if (xcb_connection_has_error(connection_)) return Result::Failed;
    const tX11Reply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
        connection_, xcb_get_window_attributes(connection_, window_), nullptr));
    if (!attributes || attributes->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT) return Result::NoWindow;
    if (!IsOfThisProcess()) return Result::NoWindow;
    const uint8_t depth = FindDepth(attributes->visual);
    if (depth == 0) return Result::Failed;

    // Ask before the size is read, so that no change is missed.
    const uint32_t mask = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_EXPOSURE;
    xcb_change_window_attributes(connection_, window_, XCB_CW_EVENT_MASK, &mask);
    const tX11Reply<xcb_get_geometry_reply_t> geometry(
        xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window_), nullptr));
    if (!geometry) return Result::NoWindow;

    size_ = tWindowSize{geometry->width, geometry->height};
    mapped_ = attributes->map_state != XCB_MAP_STATE_UNMAPPED;
    exposed_ = destroyed_ = painted_ = false;
    invalid_ = true;
    wantedSize_ = tWindowSize{};
    // Forgets the cached atom, which counts only for the server that gave it.
    message_ = nullptr;
    image_ = std::make_unique<tX11Image>(connection_, window_, depth);
    return Result::Ok;
}

// The last picture goes, and the client paints its own. The server forgets what it hasn't yet read
// when we leave: its answer is waited for.
void tX11Window::GiveBack() {
    const tX11Reply<xcb_generic_error_t> error(xcb_request_check(
        connection_, xcb_clear_area_checked(connection_, true, window_, 0, 0, 0, 0)));
}

// Both numbers come from the server, which may see other ones than we do. Where it tells none, any
// window will do.
bool tX11Window::IsOfThisProcess() const {
    const xcb_query_extension_reply_t* const res = xcb_get_extension_data(connection_, &xcb_res_id);
    if (!res || !res->present) return true;
    const uint32_t own = FindProcess(connection_, xcb_get_setup(connection_)->resource_id_base);
    return own == 0 || FindProcess(connection_, window_) == own;
}

// 0 when the window's pixels aren't words of blue, green and red from the lowest byte up.
uint8_t tX11Window::FindDepth(xcb_visualid_t visual) const {
    const xcb_setup_t* const setup = xcb_get_setup(connection_);
    if (setup->image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST) return 0;
    // The canvas has four bytes a pixel; a format that packs depth 24 into three is refused.
    const auto takesWords = [setup](uint8_t depth) {
        const xcb_format_t* const formats = xcb_setup_pixmap_formats(setup);
        return std::any_of(formats, formats + xcb_setup_pixmap_formats_length(setup),
                           [depth](const xcb_format_t& format) {
                               return format.depth == depth && format.bits_per_pixel == 32;
                           });
    };
    for (auto screen = xcb_setup_roots_iterator(setup); screen.rem; xcb_screen_next(&screen)) {
        auto depth = xcb_screen_allowed_depths_iterator(screen.data);
        for (; depth.rem; xcb_depth_next(&depth)) {
            const xcb_visualtype_t* const visuals = xcb_depth_visuals(depth.data);
            const auto* const end = visuals + xcb_depth_visuals_length(depth.data);
            const auto* const found = std::find_if(
                visuals, end, [visual](const auto& type) { return type.visual_id == visual; });
            if (found == end) continue;
            // With the low byte first, a red mask of 0xFF0000 puts red in the third byte, as
            // tCanvas has it.
            const bool isBgr = found->red_mask == 0xFF0000 && found->green_mask == 0xFF00 &&
                               found->blue_mask == 0xFF;
            return isBgr && takesWords(depth.data->depth) ? depth.data->depth : 0;
        }
    }
    return 0;
}

void tX11Window::ServeUntil(Event& stop) {
    nextTimer_ = Clock::System().TickMs() + timerMs_;
    while (!stop.IsSet() && TakeEvents()) {
        RunTimer();
        TryStep([this] { Draw(); });
        // XCB buffers requests; unsent, they could lie there while Wait sleeps.
        xcb_flush(connection_);
        Wait(stop);
    }
}

// False when the window or the server has gone.
bool tX11Window::TakeEvents() {
    while (const tX11Reply<xcb_generic_event_t> event{xcb_poll_for_event(connection_)}) {
        Handle(*event);
    }
    return !destroyed_ && !xcb_connection_has_error(connection_);
}

void tX11Window::Handle(const xcb_generic_event_t& event) {
    image_->OnEvent(event);
    switch (event.response_type & 0x7F) {
        case XCB_EXPOSE:
            exposed_ = true;
            break;
        case XCB_MAP_NOTIFY:
            mapped_ = true;
            break;
        case XCB_UNMAP_NOTIFY:
            mapped_ = false;
            break;
        case XCB_DESTROY_NOTIFY:
            destroyed_ = true;
            break;
        case XCB_CONFIGURE_NOTIFY: {
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
            const tWindowSize size{change.width, change.height};
            // The event also comes for a mere move, which needs no new painting.
            if (size_.exchange(size) != size) invalid_ = true;
            break;
        }
    }
}

void tX11Window::RunTimer() {
    if (timerMs_ == 0) return;
    const uint32_t now = Clock::System().TickMs();
    // The signed difference holds across the wrap of the clock: with nextTimer_ at 0xFFFFFFF0 and
    // now at 5 it is 21, so the timer is due.
    if (static_cast<int32_t>(now - nextTimer_) < 0) return;
    nextTimer_ += timerMs_;
    // Ticks that were missed aren't made up for.
    if (static_cast<int32_t>(now - nextTimer_) >= 0) nextTimer_ = now + timerMs_;
    TryStep([this] { events_->OnTimer(); });
}

void tX11Window::Draw() {
    // Taking the wish clears it, so of several Resize calls before this the last one counts. The
    // new size comes back as a configure event, which updates size_.
    if (const tWindowSize wanted = wantedSize_.exchange({}); wanted != tWindowSize{}) {
        const uint32_t values[] = {wanted.width, wanted.height};
        xcb_configure_window(connection_, window_,
                             XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
    }
    // What can't be drawn now stays marked. The map event or the completion event wakes the loop,
    // and it is drawn then.
    if (!mapped_ || image_->IsBusy() || !(invalid_ || exposed_ || !painted_)) return;
    const tCanvas& canvas = image_->Fit(size_);
    // Cleared before OnPaint, so that an Invalidate during the painting asks for another one.
    // painted_ keeps the need when there are no pixels or OnPaint runs out of memory.
    if (invalid_.exchange(false)) painted_ = false;
    if (!canvas.pixels) return;
    if (!painted_) events_->OnPaint(canvas);
    painted_ = true;
    exposed_ = false;
    image_->Show();
    events_->OnShown();
}

void tX11Window::Wait(Event& stop) {
    // While it wrote, XCB may have read events, of which the socket no longer tells.
    if (const tX11Reply<xcb_generic_event_t> event{xcb_poll_for_queued_event(connection_)}) {
        return Handle(*event);
    }
    // Without a timer it sleeps until something happens, unless a mapped window still lacks its
    // picture. An overdue timer gives 0, as a negative timeout would wait without limit.
    const int timeout =
        timerMs_ == 0
            ? (painted_ || !mapped_ ? -1 : kPaintAgainMs)
            : std::max(static_cast<int32_t>(nextTimer_ - Clock::System().TickMs()), int32_t{0});
    pollfd waits[] = {{xcb_get_file_descriptor(connection_), POLLIN, 0},
                      {stop.Descriptor(), POLLIN, 0},
                      {wake_.Descriptor(), POLLIN, 0}};
    poll(waits, std::size(waits), timeout);
    // A wish that came before this is not lost: the loop looks at invalid_ and wantedSize_ again
    // before it next sleeps.
    wake_.Clear();
}

void tX11Window::Invalidate() {
    // When invalid_ was already set, the thread has yet to take it and needs no second wake.
    if (!invalid_.exchange(true)) wake_.Set();
}

void tX11Window::Resize(tWindowSize size) {
    wantedSize_ = size;
    wake_.Set();
}

// It follows the picture on the same way, so the client may draw over it.
void tX11Window::TellClient(const char* message, const std::array<int32_t, 4>& values) {
    // Compares the pointers, not the text, so a message sent again from the same address costs no
    // round trip.
    if (message_ != message) {
        const auto length = static_cast<uint16_t>(std::strlen(message));
        const tX11Reply<xcb_intern_atom_reply_t> atom(xcb_intern_atom_reply(
            connection_, xcb_intern_atom(connection_, false, length, message), nullptr));
        if (!atom) return;
        message_ = message;
        messageAtom_ = atom->atom;
    }
    xcb_client_message_event_t event{};
    event.response_type = XCB_CLIENT_MESSAGE;
    event.format = 32;
    event.window = window_;
    event.type = messageAtom_;
    std::memcpy(event.data.data32, values.data(), sizeof(values));
    // With an empty event mask the server hands the event to the client that created the window.
    xcb_send_event(connection_, false, window_, XCB_EVENT_MASK_NO_EVENT,
                   reinterpret_cast<const char*>(&event));
}
