/*
 * Streams pictures from a V4L2 device through buffers that the driver fills and this process maps.
 * Start sets the mode anew, maps and queues the buffers, switches the stream on and last starts
 * the thread. There Run waits for a filled buffer, TakePicture takes it from the driver,
 * DeliverPicture shows it to the sink, and the buffer is queued again. The thread uses format_,
 * repack_ and buffers_ without a lock, so they may change only while it doesn't run.
 */
#include "platform/camera/v4l2_camera.h"

#include <poll.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/clock.h"

namespace {

constexpr uint32_t kBuffers = 4;
constexpr uint32_t kPauseMs = 10;  // after a wait that ended without a picture
constexpr uint32_t kBrokenPauseMs = 200;

// When the picture was taken, if the driver counts by the same clock.
uint32_t TickOf(const v4l2_buffer& buffer) {
    // A stamp of 12 s and 345678 us gives 12345; at tick 12360 the difference is 15, so the stamp
    // is used. A stamp from another clock, or one ahead of now, mostly gives a huge unsigned
    // difference, and then the present tick stands in.
    const uint32_t now = Clock::System().TickMs();
    const auto taken = static_cast<uint32_t>(uint64_t(buffer.timestamp.tv_sec) * 1000 +
                                             uint64_t(buffer.timestamp.tv_usec) / 1000);
    return now - taken < 1000 ? taken : now;
}

// Reads errno, so it must follow the failed call directly, before another call can change it.
CameraError ErrorOfCall() {
    return errno == EBUSY ? CameraError::Busy : CameraError::Failed;
}

}  // namespace

V4l2Camera::V4l2Camera(const V4l2Calls& calls, int fd, uint32_t patienceMs)
    : calls_(calls), fd_(fd), patienceMs_(patienceMs), modes_(ReadV4l2Modes(calls, fd)) {
    // Both lists share their indexes. modes_ keeps what the driver listed, shownModes_ takes the
    // sizes that it really gives.
    for (const V4l2Mode& mode : modes_) shownModes_.push_back(mode.mode);
}

V4l2Camera::~V4l2Camera() {
    Stop();
    calls_.close(fd_);
}

// Not for a running stream: it unmaps the buffers that the thread reads.
CameraError V4l2Camera::SetMode(size_t index, uint32_t& interval) {
    const CameraError error = TakeMode(index, interval);
    // Some drivers keep a camera for whoever set a mode, until he asks for no buffers.
    UnmapBuffers();
    return error;
}

// The index isn't checked here. The interval goes in as the caller wants it and comes out as the
// driver runs it.
CameraError V4l2Camera::TakeMode(size_t index, uint32_t& interval) {
    const V4l2Mode& mode = modes_[index];
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = mode.mode.width;
    format.fmt.pix.height = mode.mode.height;
    format.fmt.pix.pixelformat = mode.pixelFormat;
    format.fmt.pix.field = V4L2_FIELD_ANY;
    if (!calls_.Ask(fd_, VIDIOC_S_FMT, &format)) return ErrorOfCall();
    // A driver may answer with something else that it likes better.
    const v4l2_pix_format& got = format.fmt.pix;
    // Another size is accepted and shown from then on, but another pixel format isn't, since the
    // format and the repacking were chosen for this one.
    if (got.width == 0 || got.height == 0 || got.pixelformat != mode.pixelFormat)
        return CameraError::Failed;
    shownModes_[index].width = got.width;
    shownModes_[index].height = got.height;

    mode_ = index;
    // Kept before SetInterval changes it. Start looks this value up in the list again, and the
    // driver's own answer might not be in it.
    interval_ = interval;
    repack_ = mode.repack;
    format_ = MakeImageFormat(mode.mode.format, got.width, got.height, 1);
    // Drivers may pad their rows. I420 of 640 pixels with 704 bytes per line gets the strides 704,
    // 352 and 352. A format whose first stride is 0 stays as it is.
    if (format_.stride[0] > 0 && got.bytesperline > format_.stride[0]) {
        const bool hasPlanes = format_.stride[1] > 0;
        format_.stride = {got.bytesperline, hasPlanes ? got.bytesperline / 2 : 0,
                          hasPlanes ? got.bytesperline / 2 : 0};
    }
    return SetInterval(mode, interval) ? CameraError::None : CameraError::Failed;
}

// Drivers without a choice of rates refuse the call: then the interval stands.
bool V4l2Camera::SetInterval(const V4l2Mode& mode, uint32_t& interval) {
    // The two lists of intervals run in parallel: the place of 333333 in one gives the fraction
    // 1/30 in the other, and the driver gets the exact fraction.
    const auto found = std::ranges::find(mode.mode.intervals, interval);
    if (found == mode.mode.intervals.end()) return false;
    v4l2_streamparm parameters{};
    parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    parameters.parm.capture.timeperframe =
        mode.intervals[static_cast<size_t>(found - mode.mode.intervals.begin())];
    if (!calls_.Ask(fd_, VIDIOC_S_PARM, &parameters)) return true;
    // The driver writes its choice into the same structure: 1/25 instead of 1/30 makes the
    // interval 400000. An answer that comes to 0 changes nothing.
    const uint32_t real = ToInterval(parameters.parm.capture.timeperframe);
    if (real > 0) interval = real;
    return true;
}

CameraError V4l2Camera::Start(Sink sink) {
    sink_ = std::move(sink);
    isSilent_ = false;
    // The driver keeps one mode for all programs: another one may have used the camera meanwhile.
    uint32_t interval = interval_;
    // Works on a copy, so that interval_ stays as it was asked for.
    CameraError error = TakeMode(mode_, interval);
    if (error == CameraError::None) error = MapBuffers();
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (error == CameraError::None && !calls_.Ask(fd_, VIDIOC_STREAMON, &type))
        error = ErrorOfCall();
    // The thread comes last, since Run expects mapped buffers and a running stream.
    if (error == CameraError::None && !thread_.StartPolling()) error = CameraError::Failed;
    // Stop also clears up a start that got only part of the way.
    if (error != CameraError::None) Stop();
    return error;
}

// The order matters: first nobody reads the buffers any more, then the driver stops filling them,
// and only then are they unmapped.
void V4l2Camera::Stop() {
    thread_.Stop();
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    calls_.Ask(fd_, VIDIOC_STREAMOFF, &type);
    UnmapBuffers();
}

// Asks, since it may have happened while no picture was waited for.
bool V4l2Camera::IsLost() const {
    v4l2_capability answer{};
    // Only ENODEV counts as lost; a call that fails for another reason doesn't.
    return isSilent_ || (!calls_.Ask(fd_, VIDIOC_QUERYCAP, &answer) && errno == ENODEV);
}

CameraError V4l2Camera::MapBuffers() {
    v4l2_requestbuffers request{};
    request.count = kBuffers;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    if (!calls_.Ask(fd_, VIDIOC_REQBUFS, &request)) return ErrorOfCall();
    // The driver may grant more or fewer buffers than were asked for, so its own count is used;
    // none at all is a failure.
    for (uint32_t i = 0; i < request.count; ++i) {
        v4l2_buffer buffer{};
        buffer.index = i;
        buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        buffer.memory = V4L2_MEMORY_MMAP;
        if (!calls_.Ask(fd_, VIDIOC_QUERYBUF, &buffer)) return ErrorOfCall();
        // Pictures whose length isn't told are read as a whole.
        if (buffer.length < CountPictureBytes()) return CameraError::Failed;
        void* const memory = calls_.mmap(buffer.length, fd_, buffer.m.offset);
        if (memory == MAP_FAILED) return CameraError::Failed;
        // Noted before anything else can fail, so that UnmapBuffers finds it. Its place in the
        // list is the driver's index, on which TakePicture relies.
        buffers_.emplace_back(static_cast<uint8_t*>(memory), buffer.length);
        if (!QueueBuffer(i)) return ErrorOfCall();
    }
    return buffers_.empty() ? CameraError::Failed : CameraError::None;
}

void V4l2Camera::UnmapBuffers() {
    // Unmapped first, since a driver may refuse to free buffers that are still mapped. Without
    // buffers only the request below is made.
    for (const Buffer& buffer : buffers_) munmap(buffer.data(), buffer.size());
    buffers_.clear();
    v4l2_requestbuffers none{};
    none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    none.memory = V4L2_MEMORY_MMAP;
    calls_.Ask(fd_, VIDIOC_REQBUFS, &none);
}

bool V4l2Camera::QueueBuffer(uint32_t index) {
    v4l2_buffer buffer{};
    buffer.index = index;
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    return calls_.Ask(fd_, VIDIOC_QBUF, &buffer);
}

// For I420 of 640 x 480 without padding this is 307200 + 76800 + 76800 = 460800. Formats without
// strides come to 0, so any buffer is long enough for them.
size_t V4l2Camera::CountPictureBytes() const {
    size_t bytes = 0;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        bytes +=
            size_t{format_.stride[plane]} * GetPlaneRows(format_.format, plane, format_.height);
    }
    return bytes;
}

tPictureView V4l2Camera::ViewBuffer(uint8_t* data) const {
    tPictureView picture{format_, {data, nullptr, nullptr}, 0};
    // The planes lie one behind the other: in I420 of 640 x 480 the second begins at 307200 and
    // the third at 384000. The first stride of 0 ends the loop and leaves the other pointers null.
    for (uint32_t plane = 1; plane < 3 && format_.stride[plane] > 0; ++plane) {
        data += size_t{format_.stride[plane - 1]} *
                GetPlaneRows(format_.format, plane - 1, format_.height);
        picture.plane[plane] = data;
    }
    return picture;
}

// With a patience of 3000 ms, the stream is restarted after 3 s without a picture, and after 3 s
// more the camera is given up. A picture in between sets both the time and the flag back.
void V4l2Camera::Run(Event& stop) {
    uint32_t waitsSince = Clock::System().TickMs();
    bool hasBegunAnew = false;
    for (;;) {
        // The unsigned difference stays right when the tick counter wraps around.
        const uint32_t silence = Clock::System().TickMs() - waitsSince;
        if (silence >= patienceMs_) {
            if (hasBegunAnew) {
                isSilent_ = true;
                return;
            }
            hasBegunAnew = true;
            RestartStream();
            waitsSince += silence;
            continue;
        }
        pollfd waited[] = {{stop.Descriptor(), POLLIN, 0}, {fd_, POLLIN, 0}};
        // Waits only for what is left of the patience. After a timeout or a signal both revents
        // are still 0, and the next round measures the silence again.
        poll(waited, 2, int(patienceMs_ - silence));
        if (waited[0].revents) return;
        if (!waited[1].revents) continue;
        // What the flags say of an unplugged camera differs from driver to driver.
        if (TakePicture()) {
            waitsSince = Clock::System().TickMs();
            hasBegunAnew = false;
            continue;
        }
        // Kept now, because IsLost makes a call of its own that may overwrite errno.
        const bool isBroken = errno != EAGAIN;
        // The pause keeps the loop from spinning when poll returns at once with an error.
        // waitsSince isn't touched, so a lasting error uses up the patience too.
        if (IsLost() || stop.Wait(isBroken ? kBrokenPauseMs : kPauseMs)) return;
        if (isBroken) RestartStream();
    }
}

// After an error in its hardware a driver refuses all buffers until the stream is switched off.
void V4l2Camera::RestartStream() {
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    calls_.Ask(fd_, VIDIOC_STREAMOFF, &type);
    // Switching off takes all buffers out of the driver's queue, but their mappings stay. Failures
    // are passed over here, since they show as further silence in Run.
    for (uint32_t i = 0; i < buffers_.size(); ++i) QueueBuffer(i);
    calls_.Ask(fd_, VIDIOC_STREAMON, &type);
}

bool V4l2Camera::TakePicture() {
    v4l2_buffer buffer{};
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    if (!calls_.Ask(fd_, VIDIOC_DQBUF, &buffer)) return false;
    if (buffer.index >= buffers_.size()) return false;
    // A damaged picture isn't delivered, yet it counts as a sign of life.
    if (!(buffer.flags & V4L2_BUF_FLAG_ERROR)) TryStep([&] { DeliverPicture(buffer); });
    // Only after the sink has returned, for from here on the driver may overwrite the picture.
    return QueueBuffer(buffer.index);
}

void V4l2Camera::DeliverPicture(const v4l2_buffer& buffer) {
    const Buffer memory = buffers_[buffer.index];
    // The driver's count is cut to the mapping, so that no reader is sent past its end.
    const size_t bytes = std::min<size_t>(buffer.bytesused, memory.size());
    uint8_t* const data =
        repack_ == V4l2Mode::Repack::None ? memory.data() : Repack(memory.data(), memory.size());
    tPictureView picture = ViewBuffer(data);
    picture.bytes = static_cast<uint32_t>(bytes);
    sink_(picture, TickOf(buffer));
}

// The result has the same strides and the same length.
uint8_t* V4l2Camera::Repack(const uint8_t* data, size_t bytes) {
    repacked_.resize(bytes);
    uint8_t* out = repacked_.data();
    if (repack_ == V4l2Mode::Repack::SwapBytes) {
        // U Y V Y becomes Y U Y V. An odd last byte is left out.
        for (size_t i = 0; i + 1 < bytes; i += 2) {
            out[i] = data[i + 1];
            out[i + 1] = data[i];
        }
        return repacked_.data();
    }
    // NV12 has U and V in turns after the luma. At 640 x 480 without padding, chroma is 76800:
    // byte 0 of the pairs goes to out[0], byte 1 to out[76800]. MapBuffers has made sure that the
    // buffer is long enough for all of it.
    const size_t luma = size_t{format_.stride[0]} * format_.height;
    const size_t chroma = size_t{format_.stride[1]} * GetPlaneRows(kI420, 1, format_.height);
    std::memcpy(out, data, luma);
    out += luma;
    data += luma;
    for (size_t i = 0; i < chroma; ++i) {
        out[i] = data[2 * i];
        out[i + chroma] = data[2 * i + 1];
    }
    return repacked_.data();
}
