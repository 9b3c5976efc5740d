/*
 * Keeps the pixels of one window and sends them to the X server, through shared memory or copied
 * into requests. Fit lays out a canvas and reserves its memory, Show sends what was drawn, and
 * OnEvent notes that the server has finished reading a shared picture. A caller checks IsBusy
 * before Fit and Show, since both work on memory that the server may still read. Once sharing
 * fails, completionEvent_ is 0 and the image keeps to its own buffer.
 */
#include "platform/window/x11_image.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "platform/window/x11_reply.h"

namespace {

constexpr size_t kGrain = 1 << 20;  // so that a window that is dragged larger reserves seldom

// Descriptors travel through local sockets only.
bool IsLocal(xcb_connection_t* connection) {
    int domain = 0;
    socklen_t length = sizeof(domain);
    return getsockopt(xcb_get_file_descriptor(connection), SOL_SOCKET, SO_DOMAIN, &domain,
                      &length) == 0 &&
           domain == AF_UNIX;
}

// 0 when the server doesn't take shared memory by descriptor.
uint8_t FindCompletionEvent(xcb_connection_t* connection) {
    const xcb_query_extension_reply_t* const shm = xcb_get_extension_data(connection, &xcb_shm_id);
    if (!shm || !shm->present || !IsLocal(connection)) return 0;
    const tX11Reply<xcb_shm_query_version_reply_t> version(
        xcb_shm_query_version_reply(connection, xcb_shm_query_version(connection), nullptr));
    // Attaching a segment by descriptor came with version 1.2 of the extension.
    if (!version || version->major_version < 1 ||
        (version->major_version == 1 && version->minor_version < 2)) {
        return 0;
    }
    return static_cast<uint8_t>(shm->first_event + XCB_SHM_COMPLETION);
}

}  // namespace

tX11Image::tX11Image(xcb_connection_t* connection, xcb_window_t window, uint8_t depth)
    : connection_(connection),
      window_(window),
      depth_(depth),
      context_(xcb_generate_id(connection)),
      completionEvent_(FindCompletionEvent(connection)) {
    const uint32_t noExposures = 0;
    xcb_create_gc(connection_, context_, window_, XCB_GC_GRAPHICS_EXPOSURES, &noExposures);
}

tX11Image::~tX11Image() {
    FreeShared();
}

const tCanvas& tX11Image::Fit(tWindowSize size) {
    // The same size keeps its picture; a canvas without pixels is tried again on each call.
    if (canvas_.pixels && canvas_.width == size.width && canvas_.height == size.height)
        return canvas_;
    canvas_ = {nullptr, size.width, size.height, size.width * 4};
    const size_t bytes = size_t{canvas_.stride} * size.height;
    if (bytes > 0 && Reserve(bytes)) canvas_.pixels = shared_ ? shared_ : own_.data();
    return canvas_;
}

bool tX11Image::Reserve(size_t bytes) {
    if (completionEvent_ != 0) {
        // Rounded up to whole grains: 1000 x 700 pixels need 2,800,000 bytes and reserve 3 MiB,
        // which also serves a later 1000 x 780.
        if (bytes <= sharedBytes_ || ShareMemory((bytes + kGrain - 1) / kGrain * kGrain))
            return true;
        // ShareMemory has freed the old segment by now, so shared_ is null and Fit takes own_.
        completionEvent_ = 0;
    }
    try {
        own_.resize(std::max(own_.size(), bytes));
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

bool tX11Image::ShareMemory(size_t bytes) {
    FreeShared();
    const int descriptor = memfd_create("zel-window", MFD_CLOEXEC);
    if (descriptor < 0) return false;
    void* memory = MAP_FAILED;
    if (ftruncate(descriptor, static_cast<off_t>(bytes)) == 0) {
        memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    }
    if (memory == MAP_FAILED) {
        close(descriptor);
        return false;
    }
    const xcb_shm_seg_t segment = xcb_generate_id(connection_);
    // XCB closes the descriptor.
    const tX11Reply<xcb_generic_error_t> error(xcb_request_check(
        connection_, xcb_shm_attach_fd_checked(connection_, segment, descriptor, true)));
    // The check waited for the server's answer, so a refusal shows here, before Fit hands out the
    // memory. The descriptor is already XCB's, so only the mapping is undone.
    if (error) {
        munmap(memory, bytes);
        return false;
    }
    shared_ = static_cast<uint8_t*>(memory);
    sharedBytes_ = bytes;
    segment_ = segment;
    return true;
}

// The server keeps its own mapping until it has read what it was asked to show.
void tX11Image::FreeShared() {
    if (!shared_) return;
    xcb_shm_detach(connection_, segment_);
    munmap(shared_, sharedBytes_);
    shared_ = nullptr;
    sharedBytes_ = 0;
    busy_ = false;
}

void tX11Image::Show() {
    if (!canvas_.pixels) return;
    if (!shared_) return ShowSlices();
    const auto width = static_cast<uint16_t>(canvas_.width);
    const auto height = static_cast<uint16_t>(canvas_.height);
    // The `true` asks for a completion event, which is what ends busy_.
    xcb_shm_put_image(connection_, window_, context_, width, height, 0, 0, width, height, 0, 0,
                      depth_, XCB_IMAGE_FORMAT_Z_PIXMAP, true, segment_, 0);
    busy_ = true;
}

void tX11Image::ShowSlices() {
    // The limit counts units of four bytes. With 65,535 units and a stride of 4000, 262,116 bytes
    // are left after the header: 65 rows a slice, so 700 rows go in ten slices and a last one of
    // 50.
    const size_t longest =
        size_t{xcb_get_maximum_request_length(connection_)} * 4 - sizeof(xcb_put_image_request_t);
    // At least one row, or the loop would never advance.
    const auto rows = static_cast<uint32_t>(std::max<size_t>(longest / canvas_.stride, 1));
    for (uint32_t top = 0; top < canvas_.height; top += rows) {
        const uint32_t height = std::min(rows, canvas_.height - top);
        xcb_put_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window_, context_,
                      static_cast<uint16_t>(canvas_.width), static_cast<uint16_t>(height), 0,
                      static_cast<int16_t>(top), 0, depth_, height * canvas_.stride,
                      canvas_.pixels + size_t{top} * canvas_.stride);
    }
}

void tX11Image::OnEvent(const xcb_generic_event_t& event) {
    if (completionEvent_ == 0 || (event.response_type & 0x7F) != completionEvent_) return;
    const auto& completion = reinterpret_cast<const xcb_shm_completion_event_t&>(event);
    // A late event for a segment already given up must not release the new one.
    if (completion.shmseg == segment_) busy_ = false;
}
