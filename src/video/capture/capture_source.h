#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "image/image_format.h"
#include "platform/camera/frame_pacer.h"
#include "video/frame_source.h"

// What the capture object's pictures shall be.
struct tCaptureSettings {
    static constexpr FrameRate kUsualRate{20, 1};

    tImageFormat format = MakeImageFormat(kI420, 352, 288);
    FrameRate rate = kUsualRate;
    bool sameShape = false;  // rather a large mode of that shape than one that must be cut

    bool operator==(const tCaptureSettings&) const = default;
};

// Takes a picture on its producer's thread.
using tFrameSink = std::function<void(const tSourceFrame& frame)>;

// Where the capture object gets its pictures from: a camera or the client. The capture object's
// lock guards it. Results are those of the public interface.
class tiCaptureSource {
public:
    virtual uint32_t Start() = 0;
    virtual void Stop() = 0;  // returns after the last picture
    virtual bool IsStarted() const = 0;

    // While it is stopped. A refusal leaves everything as it was.
    virtual uint32_t SetSettings(const tCaptureSettings& settings) = 0;
    // May be faster than was asked for.
    virtual FrameRate GetFrameRate() const = 0;

    // What it offers in one pixel format, and how many pictures a second it has of a kind.
    virtual std::vector<tImageFormat> EnumFormats(uint32_t format) const = 0;
    virtual std::vector<float> EnumFrameRates(const tImageFormat& format) const = 0;

protected:
    ~tiCaptureSource() = default;
};
