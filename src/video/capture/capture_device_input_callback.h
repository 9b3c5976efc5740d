#pragma once

#include <functional>
#include <string>

#include "base/log.h"
#include "image/image.h"
#include "platform/thread.h"
#include "video/capture/capture_source.h"
#include "zelaudiolib.h"

// Fills in the client's next picture.
using tCaptureInputCallback = std::function<void(tZelPicture& picture)>;

// The client in place of a camera: asked for a picture at each period of the frame rate, on a
// thread of its own.
class tCaptureDeviceInputCallback final : public tiCaptureSource, private tThread {
public:
    // The sink gets the pictures.
    tCaptureDeviceInputCallback(tLog& log, tFrameSink sink, const Clock& clock = Clock::System());
    ~tCaptureDeviceInputCallback() override { Stop(); }

    // Under this name it is listed beside the cameras. When this returns, the callback before isn't
    // called any more. A source that runs goes on with the new one; without one it stops.
    uint32_t SetInputCallback(const std::string& name, tCaptureInputCallback callback);
    bool HasCallback() const { return callback_ && !name_.empty(); }
    const std::string& GetName() const { return name_; }

    uint32_t Start() override;
    void Stop() override;
    bool IsStarted() const override { return started_; }
    uint32_t SetSettings(const tCaptureSettings& settings) override;
    FrameRate GetFrameRate() const override { return settings_.rate; }
    std::vector<tImageFormat> EnumFormats(uint32_t format) const override;
    std::vector<float> EnumFrameRates(const tImageFormat& format) const override;

private:
    void ThreadProc() override;
    void TakePicture(uint32_t time);
    bool FollowFormat(uint32_t offered, uint32_t pixels);
    void CopyPlanes(const tZelPicture& picture);

    tLog& log_;
    const tFrameSink sink_;
    const Clock& clock_;

    // Changed only while the thread doesn't run.
    std::string name_;
    tCaptureInputCallback callback_;
    tCaptureSettings settings_;
    bool started_ = false;

    tOwnedImage picture_;  // the thread's, while it runs
};
