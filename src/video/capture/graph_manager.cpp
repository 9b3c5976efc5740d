#include "video/capture/graph_manager.h"

#include <algorithm>

#include "video/capture/capture_format.h"
#include "zelaudiolib.h"

CGraphManager::CGraphManager(CameraSystem& cameras, tLog& log, tFrameSink sink)
    : cameras_(cameras), log_(log), renderer_(log, std::move(sink)) {}

uint32_t CGraphManager::CaptureGraphOpen(const std::string& id, const tCaptureSettings& settings) {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphOpen");
    CaptureGraphClose();
    camera_ = cameras_.Open(id);
    uint32_t result = ZEL_NO_CAMERA;
    if (!camera_) {
        log_.Print(kLogErrors, "Can't load camera driver in Capture Graph");
    } else if (SelectCaptureParams(settings) != ZEL_OK) {
        log_.Print(kLogErrors, "Can't set capture format");
    } else if (!CameraIsAvailable()) {
        log_.Print(kLogErrors, "Camera is not available");
        result = ZEL_NO_CAPTURE;
    } else {
        return ZEL_OK;
    }
    camera_.reset();
    return result;
}

void CGraphManager::CaptureGraphClose() {
    Stop();
    camera_.reset();
}

// Only a running camera tells whether another program has it.
bool CGraphManager::CameraIsAvailable() {
    if (camera_->Start([](const tPictureView&, uint32_t) {}) != CameraError::None) return false;
    camera_->Stop();
    return true;
}

uint32_t CGraphManager::Start() {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphRun");
    const CameraError error = camera_->Start([this](const tPictureView& picture, uint32_t timeMs) {
        renderer_.Render(picture, timeMs);
    });
    started_ = error == CameraError::None;
    if (started_) return ZEL_OK;
    if (error == CameraError::Busy)
        log_.Print(kLogErrors, "Device is being used by another application or user");
    return ZEL_NO_CAPTURE;
}

void CGraphManager::Stop() {
    if (!started_) return;
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphStop");
    camera_->Stop();
    started_ = false;
}

uint32_t CGraphManager::SetSettings(const tCaptureSettings& settings) {
    const uint32_t result = SelectCaptureParams(settings);
    if (result != ZEL_OK) SelectCaptureParams(settings_);
    return result;
}

uint32_t CGraphManager::SelectCaptureParams(const tCaptureSettings& wanted) {
    const tImageFormat& format = wanted.format;
    const tLogScope scope(&log_, kLogFull, "CGraphManager::SelectCaptureParams(size=%u,%u;fmt=%u)",
                          format.width, format.height, format.format);
    const std::vector<CameraMode>& modes = camera_->Modes();
    log_.Print(kLogWarnings, "Camera formats:");
    for (size_t i = 0; i < modes.size(); ++i) {
        log_.Print(kLogWarnings, "%zu: size(%u,%u); fmt=%u; [%d]", i + 1, modes[i].width,
                   modes[i].height, modes[i].format, IsCompatibleMode(modes[i], format));
    }
    const std::optional<size_t> best = SelectCompatibleMode(modes, wanted);
    if (!best) {
        log_.Print(kLogErrors, "Can't find applicable format");
        return ZEL_FAILED;
    }
    const CameraMode& mode = modes[*best];
    uint32_t interval = SelectFrameDuration(mode, wanted.rate);
    if (!renderer_.SetFormats({mode.width, mode.height, mode.format, {}}, format) ||
        camera_->SetMode(*best, interval) != CameraError::None) {
        log_.Print(kLogErrors, "Can't set selected format");
        return ZEL_FAILED;
    }
    settings_ = wanted;
    rate_ = FrameDurationToRate(interval);
    log_.Print(kLogWarnings, "Capture internal stream params: (size=(%u,%u);fmt=%u;rate=%u/%u)",
               mode.width, mode.height, mode.format, rate_.numerator, rate_.denominator);
    return ZEL_OK;
}

std::vector<tImageFormat> CGraphManager::EnumFormats(uint32_t format) const {
    std::vector<tImageFormat> formats;
    for (const CameraMode& mode : camera_->Modes()) {
        if (mode.format == format)
            formats.push_back(MakeImageFormat(mode.format, mode.width, mode.height));
    }
    return formats;
}

std::vector<float> CGraphManager::EnumFrameRates(const tImageFormat& format) const {
    const std::vector<CameraMode>& modes = camera_->Modes();
    auto mode = std::ranges::find_if(modes, [&](const CameraMode& own) {
        return own.width == format.width && own.height == format.height &&
               own.format == format.format;
    });
    if (mode == modes.end()) {  // then those of the mode that would serve
        const auto best = SelectCompatibleMode(modes, {format, settings_.rate});
        if (!best) return {};
        mode = modes.begin() + static_cast<ptrdiff_t>(*best);
    }
    std::vector<float> rates;
    for (const uint32_t interval : mode->intervals) {
        const FrameRate rate = FrameDurationToRate(interval);
        rates.push_back(static_cast<float>(rate.numerator) / static_cast<float>(rate.denominator));
    }
    return rates;
}
