#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/camera/camera.h"
#include "video/capture/video_renderer.h"

// A camera as a source of the capture object: opened, tried out, and run in the mode that suits the
// wanted pictures best.
class CGraphManager final : public tiCaptureSource {
public:
    // Both last longer; the sink gets the pictures.
    CGraphManager(CameraSystem& cameras, tLog& log, tFrameSink sink);
    ~CGraphManager() { CaptureGraphClose(); }

    // Fails with 18 when another program has the camera, else with 22.
    uint32_t CaptureGraphOpen(const std::string& id, const tCaptureSettings& settings);
    void CaptureGraphClose();

    // The open camera was unplugged.
    bool IsLost() const { return camera_ && camera_->IsLost(); }

    // `id` is a CameraProperty. 19: the camera has no settings of this kind at all.
    uint32_t GetProperty(uint32_t id, CameraControl& control);
    uint32_t SetProperty(uint32_t id, int32_t value, std::optional<bool> automatic);

    uint32_t Start() override;
    void Stop() override;
    bool IsStarted() const override { return started_; }
    uint32_t SetSettings(const tCaptureSettings& settings) override;
    FrameRate GetFrameRate() const override { return rate_; }
    std::vector<tImageFormat> EnumFormats(uint32_t format) const override;
    std::vector<float> EnumFrameRates(const tImageFormat& format) const override;

private:
    uint32_t SelectCaptureParams(const tCaptureSettings& wanted);
    uint32_t TakeBestMode(const tCaptureSettings& wanted);
    CameraError RunCamera(const Camera::Sink& sink, bool inAnySize);
    bool CameraIsAvailable();
    bool HasGroupOf(CameraProperty property);

    CameraSystem& cameras_;
    tLog& log_;
    CVideoRenderer renderer_;
    std::unique_ptr<Camera> camera_;
    tCaptureSettings settings_;
    FrameRate rate_;  // the camera's own
    size_t mode_ = 0;
    std::vector<bool> refused_;  // modes that the camera couldn't run in
    bool started_ = false;
};
