#include "video/capture/capture_device_input_callback.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "video/client_video.h"

namespace {

constexpr uint64_t kMostAtOnce = 10;  // pictures, after the thread was held up

// Black, so that planes which the client leaves out have a value.
tOwnedImage AllocBlackImage(uint32_t format, uint32_t width, uint32_t height) {
    tOwnedImage image = AllocImage(format, width, height);
    for (uint32_t plane = 0; image && plane < image.plane.size(); ++plane) {
        if (!image.plane[plane]) continue;
        const int black = format != kI420 ? 0 : plane == 0 ? 16 : 128;
        std::memset(image.plane[plane], black,
                    size_t{image.stride[plane]} * GetPlaneRows(format, plane, height));
    }
    return image;
}

bool IsSameKind(const tImageFormat& a, const tImageFormat& b) {
    return a.width == b.width && a.height == b.height && a.format == b.format;
}

}  // namespace

tCaptureDeviceInputCallback::tCaptureDeviceInputCallback(tLog& log, tFrameSink sink,
                                                         const Clock& clock)
    : tThread("zel-capture", LockRank::CaptureFormat),
      log_(log),
      sink_(std::move(sink)),
      clock_(clock) {}

uint32_t tCaptureDeviceInputCallback::SetInputCallback(const std::string& name,
                                                       tCaptureInputCallback callback) {
    log_.Print(kLogFull, "tCaptureDeviceInputCallback::SetInputCallback(\"%s\")", name.c_str());
    const bool wasStarted = started_;
    Stop();
    name_ = name;
    callback_ = name.empty() ? nullptr : std::move(callback);
    if (!wasStarted || !HasCallback()) return ZEL_OK;
    return Start();
}

uint32_t tCaptureDeviceInputCallback::SetSettings(const tCaptureSettings& settings) {
    const tImageFormat& format = settings.format;
    if (GetImageBufferSize(format.format, format.width, format.height) == 0) {
        log_.Print(kLogErrors, "Buffer size is 0: fmt=%u size=(%u,%u)", format.format, format.width,
                   format.height);
        return ZEL_INVALID;
    }
    settings_ = settings;
    return ZEL_OK;
}

uint32_t tCaptureDeviceInputCallback::Start() {
    log_.Print(kLogFull, "tCaptureDeviceInputCallback::Start()");
    if (started_) return ZEL_OK;
    if (!HasCallback()) {
        log_.Print(kLogErrors, "Input or Output callback is not valid");
        return ZEL_NO_ENGINE;
    }
    const tImageFormat& format = settings_.format;
    const bool isKnown = ToClientPixels(format.format).has_value();
    picture_ = AllocBlackImage(isKnown ? format.format : kRgb24, format.width, format.height);
    if (!picture_) {
        log_.Print(kLogErrors, "Can't update frame buffer size");
        return ZEL_NO_MEMORY;
    }
    started_ = tThread::Start();
    if (!started_) log_.Print(kLogErrors, "Can't start capture thread");
    return started_ ? ZEL_OK : ZEL_FAILED;
}

void tCaptureDeviceInputCallback::Stop() {
    if (!started_) return;
    log_.Print(kLogFull, "tCaptureDeviceInputCallback::Stop()");
    tThread::Stop();
    started_ = false;
}

std::vector<tImageFormat> tCaptureDeviceInputCallback::EnumFormats(uint32_t format) const {
    if (format != settings_.format.format) return {};
    return {settings_.format};
}

std::vector<float> tCaptureDeviceInputCallback::EnumFrameRates(const tImageFormat& format) const {
    if (!IsSameKind(format, settings_.format)) return {};
    return {static_cast<float>(settings_.rate.numerator) /
            static_cast<float>(settings_.rate.denominator)};
}

void tCaptureDeviceInputCallback::ThreadProc() {
    FramePacer pacer(settings_.rate, clock_.TickMs());
    uint64_t next = 0;
    while (!StopEvent().Wait(pacer.SleepMs(next, clock_.TickMs()))) {
        const uint64_t ended = pacer.CountEnded(clock_.TickMs());
        const uint64_t last = std::min(ended, next + kMostAtOnce);
        for (; next < last; ++next) TryStep([&] { TakePicture(pacer.BeginOf(next)); });
        next = ended;
    }
}

void tCaptureDeviceInputCallback::TakePicture(uint32_t time) {
    tZelPicture picture{};
    picture.width = picture_.width;
    picture.height = picture_.height;
    picture.pixels = *ToClientPixels(picture_.format);
    std::ranges::copy(picture_.stride, picture.strides);
    picture.time = time;
    const uint32_t offered = picture.pixels;
    callback_(picture);

    if (picture.width != picture_.width || picture.height != picture_.height ||
        !FollowFormat(offered, picture.pixels)) {
        log_.Print(kLogErrors, "Reject frame: type=%u; size=(%u, %u); src=%p; dst=%p",
                   picture.pixels, picture.width, picture.height,
                   static_cast<const void*>(picture.planes[0]),
                   static_cast<void*>(picture_.plane[0]));
        return;
    }
    CopyPlanes(picture);
    sink_({picture_.View(), picture.time});
}

// The client may answer with other pixels than it was offered; the next pictures keep them.
bool tCaptureDeviceInputCallback::FollowFormat(uint32_t offered, uint32_t pixels) {
    if (pixels == offered) return true;
    const std::optional<uint32_t> format = FromClientPixels(pixels);
    if (!format) return false;
    log_.Print(kLogWarnings, "Frame format changed: %u -> %u", offered, pixels);
    tOwnedImage changed = AllocBlackImage(*format, picture_.width, picture_.height);
    if (!changed) return false;
    picture_ = std::move(changed);
    return true;
}

// A plane that the client leaves out stays as it was.
void tCaptureDeviceInputCallback::CopyPlanes(const tZelPicture& picture) {
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const uint8_t* from = picture.planes[plane];
        uint8_t* to = picture_.plane[plane];
        if (!from || !to) continue;
        const uint32_t bytes = std::min(GetPlaneRowBytes(picture_.format, plane, picture_.width),
                                        picture.strides[plane]);
        for (uint32_t row = GetPlaneRows(picture_.format, plane, picture_.height); row > 0; --row) {
            std::memcpy(to, from, bytes);
            from += picture.strides[plane];
            to += picture_.stride[plane];
        }
    }
}
