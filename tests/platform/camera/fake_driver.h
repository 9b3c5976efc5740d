/*
 * Plays the kernel's part for a camera, so that the engine's capture code runs without a device.
 * The engine's requests arrive in Answer(), while the test makes pictures, breakdowns and the
 * unplugging; lock_ keeps the two threads apart. A buffer goes from queued_ to done_ when the test
 * finishes a picture, and leaves done_ when the engine dequeues it. The pixels lie in a memory
 * file that the engine maps. Pictures need a format, requested buffers, queued buffers and a
 * running stream, in that order.
 */
#pragma once

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <numeric>
#include <optional>
#include <vector>

#include "platform/camera/v4l2_calls.h"

// A camera driver behind the table of system calls, which answers as the kernel's documentation
// says. The descriptor is one end of a socket pair, so that poll() works on it.
class FakeDriver {
public:
    struct Format {
        uint32_t pixelFormat;
        uint32_t width;  // 0: any within a range
        uint32_t height;
        uint32_t rate;
        uint32_t bytesPerLine;
        uint32_t size;
    };

    explicit FakeDriver(std::vector<Format> offered) : formats(std::move(offered)) {}
    ~FakeDriver() {
        if (memory_ >= 0) ::close(memory_);
    }

    // The functions hold a pointer to this driver, so it must stay in its place and outlive
    // everyone who calls through the table.
    V4l2Calls Calls() {
        return {
            .open = [this](const char* path, int flags) { return Open(path, flags); },
            .ioctl =
                [this](int fd, unsigned long request, void* argument) {
                    // Answer() returns an errno value, which becomes the -1 and errno of a real
                    // ioctl().
                    const int error = Answer(fd, request, argument);
                    errno = error;
                    return error ? -1 : 0;
                },
            .mmap =
                [this](size_t length, int, size_t offset) {
                    // The engine's descriptor is a socket and can't be mapped, so the memory file
                    // takes its place. The mapping must be shared, or the engine wouldn't see what
                    // Finish() writes. VIDIOC_REQBUFS has to come first, since it creates the
                    // file.
                    return ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, memory_,
                                  static_cast<off_t>(offset));
                },
            .close =
                [this](int fd) {
                    ::close(camera_);
                    return ::close(fd);
                },
        };
    }

    // A picture whose bytes all have one value. False when the engine has given no buffer back.
    bool TakePicture(uint8_t value, uint32_t bytes, uint32_t flags = 0) {
        return Finish(std::vector<uint8_t>(format_.size, value), bytes, flags);
    }
    // One whose bytes count from 0.
    bool TakeCountingPicture() {
        std::vector<uint8_t> pixels(format_.size);
        std::iota(pixels.begin(), pixels.end(), uint8_t{0});
        return Finish(pixels, format_.size, 0);
    }

    void Unplug() {
        const std::lock_guard guard(lock_);
        gone_ = true;
        // Wakes an engine that waits in poll(); its next request then meets ENODEV.
        shutdown(camera_, SHUT_RDWR);
    }

    // The stream breaks down: there are no more pictures until it begins anew.
    void Break() {
        const std::lock_guard guard(lock_);
        broken_ = true;
        // No picture goes with this byte. It wakes the engine, which then meets EIO when it
        // dequeues.
        send(camera_, "e", 1, 0);
    }

    const Format& Present() const { return format_; }
    bool IsFree() const { return isFree_; }  // for other programs

    const std::vector<Format> formats;
    uint32_t abilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    unsigned long busyCall = 0;  // answers EBUSY
    uint32_t opened = 0;
    int openFlags = 0;  // the last ones
    bool listsSizes = true;
    std::optional<Format> answer{};  // whatever is asked for
    std::atomic<uint32_t> streamsBegun{0};
    v4l2_fract interval{};
    std::map<uint32_t, int32_t> controls{};  // each from 0 to 10

private:
    // Fills the buffer that has been queued longest, at the offset where the engine has it mapped,
    // and moves it to done_. The byte sent makes poll() report the picture, and Dequeue() reads it
    // back. bytes is only what the driver announces: it may be less than what was written.
    bool Finish(const std::vector<uint8_t>& pixels, uint32_t bytes, uint32_t flags) {
        const std::lock_guard guard(lock_);
        if (!streaming_ || broken_ || queued_.empty()) return false;
        v4l2_buffer buffer = queued_.front();
        queued_.pop_front();
        if (pwrite(memory_, pixels.data(), pixels.size(), buffer.m.offset) < 0) return false;
        buffer.bytesused = bytes;
        buffer.flags = flags;
        done_.push_back(buffer);
        return send(camera_, "p", 1, 0) == 1;
    }

    int Open(const char*, int flags) {
        int ends[2];
        // Nonblocking, because Dequeue() reads while it holds lock_: a read that waited would keep
        // Finish() from sending the byte it waits for.
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) != 0) return -1;
        ++opened;
        openFlags = flags;
        camera_ = ends[1];
        return ends[0];
    }

    int Answer(int fd, unsigned long request, void* argument) {
        const std::lock_guard guard(lock_);
        if (gone_) return ENODEV;
        if (request == busyCall) return EBUSY;
        // The other requests still work on a broken stream, so that VIDIOC_STREAMOFF can mend it
        // and VIDIOC_STREAMON start it again.
        if (broken_ && (request == VIDIOC_QBUF || request == VIDIOC_DQBUF)) return EIO;
        switch (request) {
            case VIDIOC_QUERYCAP:
                return Describe(*static_cast<v4l2_capability*>(argument));
            case VIDIOC_ENUM_FMT:
                return List(*static_cast<v4l2_fmtdesc*>(argument));
            case VIDIOC_ENUM_FRAMESIZES:
                return List(*static_cast<v4l2_frmsizeenum*>(argument));
            case VIDIOC_ENUM_FRAMEINTERVALS:
                return List(*static_cast<v4l2_frmivalenum*>(argument));
            case VIDIOC_S_FMT:
                return Set(*static_cast<v4l2_format*>(argument));
            case VIDIOC_G_FMT: {
                auto& pix = static_cast<v4l2_format*>(argument)->fmt.pix;
                pix.width = formats.front().width;
                pix.height = formats.front().height;
                return 0;
            }
            case VIDIOC_S_PARM:
                interval = static_cast<v4l2_streamparm*>(argument)->parm.capture.timeperframe;
                return 0;
            case VIDIOC_REQBUFS:
                return Request(*static_cast<v4l2_requestbuffers*>(argument));
            case VIDIOC_QUERYBUF:
                return Describe(*static_cast<v4l2_buffer*>(argument));
            case VIDIOC_QBUF:
                // Fills in the offset before the buffer is copied into the queue, since Finish()
                // writes the picture to the offset in that copy.
                Describe(*static_cast<v4l2_buffer*>(argument));
                queued_.push_back(*static_cast<v4l2_buffer*>(argument));
                return 0;
            case VIDIOC_DQBUF:
                return Dequeue(fd, *static_cast<v4l2_buffer*>(argument));
            case VIDIOC_STREAMON:
                streaming_ = true;
                ++streamsBegun;
                return 0;
            case VIDIOC_STREAMOFF:
                // Ends a breakdown too. The engine loses its queued and finished buffers and has
                // to queue them again before the next picture.
                streaming_ = broken_ = false;
                queued_.clear();
                done_.clear();
                return 0;
            case VIDIOC_QUERYCTRL: {
                auto& range = *static_cast<v4l2_queryctrl*>(argument);
                range.maximum = 10;
                return controls.contains(range.id) ? 0 : EINVAL;
            }
            case VIDIOC_G_CTRL:
            case VIDIOC_S_CTRL: {
                auto& control = *static_cast<v4l2_control*>(argument);
                if (!controls.contains(control.id)) return EINVAL;
                if (request == VIDIOC_S_CTRL) controls[control.id] = control.value;
                control.value = controls[control.id];
                return 0;
            }
            default:
                return ENOTTY;
        }
    }

    int Describe(v4l2_capability& answer) const {
        std::memcpy(answer.card, "Cam", 4);
        answer.capabilities = abilities | V4L2_CAP_DEVICE_CAPS;
        answer.device_caps = abilities;
        return 0;
    }

    int List(v4l2_fmtdesc& answer) const {
        std::vector<uint32_t> known;
        for (const Format& format : formats) {
            if (std::ranges::find(known, format.pixelFormat) == known.end())
                known.push_back(format.pixelFormat);
        }
        if (answer.index >= known.size()) return EINVAL;
        answer.pixelformat = known[answer.index];
        return 0;
    }

    int List(v4l2_frmsizeenum& answer) const {
        if (!listsSizes) return ENOTTY;
        uint32_t index = 0;
        for (const Format& format : formats) {
            // The index counts only sizes of the wanted pixel format, because index++ isn't
            // reached for others. With GREY, YUYV and YUYV on offer, YUYV's index 1 is the third
            // entry.
            if (format.pixelFormat != answer.pixel_format || index++ != answer.index) continue;
            if (format.width == 0) {
                answer.type = V4L2_FRMSIZE_TYPE_STEPWISE;
                answer.stepwise = {32, 640, 32, 24, 480, 8};
                return 0;
            }
            answer.type = V4L2_FRMSIZE_TYPE_DISCRETE;
            answer.discrete = {format.width, format.height};
            return 0;
        }
        return EINVAL;
    }

    int List(v4l2_frmivalenum& answer) const {
        // Looks at the first format alone, so one with a range has to come first. The intervals go
        // from 1/30 to 1/12 of a second.
        if (formats[0].width == 0) {
            answer.type = V4L2_FRMIVAL_TYPE_CONTINUOUS;
            answer.stepwise = {{1, 30}, {1, 12}, {1, 1}};
            return 0;
        }
        const Format* format = Find(answer.pixel_format, answer.width, answer.height);
        if (!format || answer.index > 0) return EINVAL;
        answer.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        answer.discrete = {1, format->rate};
        return 0;
    }

    const Format* Find(uint32_t pixelFormat, uint32_t width, uint32_t height) const {
        for (const Format& format : formats) {
            if (format.pixelFormat == pixelFormat && format.width == width &&
                format.height == height)
                return &format;
        }
        return nullptr;
    }

    int Set(v4l2_format& wanted) {
        v4l2_pix_format& pix = wanted.fmt.pix;
        // As in the kernel, the format can't change while buffers exist; the engine has to request
        // 0 buffers first.
        if (buffers_ > 0) return EBUSY;
        isFree_ = false;
        const Format* format = Find(pix.pixelformat, pix.width, pix.height);
        // A driver corrects a wish instead of refusing it: a set answer comes first, then an exact
        // match, then the first format. Asked for 352x288 when it offers just 64x48, it gives
        // 64x48 and reports that back.
        format_ = answer ? *answer : format ? *format : formats.front();
        pix.pixelformat = format_.pixelFormat;
        pix.width = format_.width;
        pix.height = format_.height;
        pix.bytesperline = format_.bytesPerLine;
        pix.sizeimage = format_.size;
        return 0;
    }

    int Request(v4l2_requestbuffers& request) {
        buffers_ = request.count;
        isFree_ = buffers_ == 0;
        queued_.clear();
        if (memory_ < 0) memory_ = memfd_create("camera", MFD_CLOEXEC);
        return ftruncate(memory_, static_cast<off_t>(buffers_) * BufferSize()) ? ENOMEM : 0;
    }

    // Rounds up to whole pages of 4096 bytes, since mmap() takes only page-aligned offsets. A
    // picture of 6144 bytes takes 8192, so buffer 1 begins at 8192.
    uint32_t BufferSize() const { return (format_.size + 4095) / 4096 * 4096; }

    int Describe(v4l2_buffer& buffer) const {
        if (buffer.index >= buffers_) return EINVAL;
        buffer.length = format_.size;
        buffer.m.offset = buffer.index * BufferSize();
        return 0;
    }

    int Dequeue(int fd, v4l2_buffer& buffer) {
        char byte;
        // A byte can be left over from Break() or from a picture that VIDIOC_STREAMOFF dropped.
        // Then done_ is empty, and the engine is told to try again.
        if (read(fd, &byte, 1) < 1 || done_.empty()) return EAGAIN;
        buffer = done_.front();
        done_.pop_front();
        return 0;
    }

    std::mutex lock_;
    int camera_ = -1;  // our end
    int memory_ = -1;
    Format format_{};
    uint32_t buffers_ = 0;
    bool streaming_ = false;
    bool gone_ = false;
    bool isFree_ = true;
    bool broken_ = false;
    std::deque<v4l2_buffer> queued_, done_;
};
