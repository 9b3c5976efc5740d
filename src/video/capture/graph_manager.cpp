/*
 * Opens one camera, chooses among its modes the one that suits the wanted pictures, and runs it
 * with a renderer that converts what comes and hands it to the sink. Opening and SetSettings both
 * go through SelectCaptureParams, which forgets old refusals, and then TakeBestMode, which sets up
 * camera and renderer as a pair. Starting can move on to a further mode, so selection and start
 * share the marks in refused_. A mode must have been taken before the camera starts, and the
 * settings, property and list calls need an open camera.
 */
#include "video/capture/graph_manager.h"

#include <algorithm>

#include "video/capture/capture_format.h"
#include "zelaudiolib.h"

CGraphManager::CGraphManager(CameraSystem& cameras, tLog& log, tFrameSink sink)
    : cameras_(cameras), log_(log), renderer_(log, std::move(sink)) {}

// Replaces whatever camera was open before. On failure none is left open, not even the earlier
// one.
uint32_t CGraphManager::CaptureGraphOpen(const std::string& id, const tCaptureSettings& settings) {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphOpen");
    CaptureGraphClose();
    camera_ = cameras_.Open(id);
    if (!camera_) {
        log_.Print(kLogErrors, "Can't load camera driver in Capture Graph");
        return ZEL_NO_CAMERA;
    }
    uint32_t result = SelectCaptureParams(settings);
    // No mode could be taken, which callers get to know as a missing camera. ZEL_NO_CAPTURE from a
    // busy camera passes unchanged.
    if (result == ZEL_FAILED) result = ZEL_NO_CAMERA;
    // Comes after the selection, because the trial runs the camera in the mode just taken.
    if (result == ZEL_OK && !CameraIsAvailable()) result = ZEL_NO_CAPTURE;
    if (result == ZEL_OK) return ZEL_OK;
    log_.Print(kLogErrors, "Camera is not available");
    // There is nothing to stop here: the trial never sets started_, and it has failed if it ran at
    // all.
    camera_.reset();
    return result;
}

void CGraphManager::CaptureGraphClose() {
    if (!camera_) return;
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphClose");
    // Must come before the reset, as it still calls the camera. It also clears started_, so that a
    // later Stop doesn't reach for a camera that is gone.
    Stop();
    camera_.reset();
}

// Only a running camera tells whether another program has it.
bool CGraphManager::CameraIsAvailable() {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CameraIsAvailable");
    // The empty sink keeps the trial's pictures from the listeners. Any size will do here, and the
    // mode that worked stays in mode_ for the next Start.
    if (RunCamera([](const tPictureView&, uint32_t) {}, true) != CameraError::None) return false;
    camera_->Stop();
    return true;
}

// When its bus has no room for a mode, there may be some for the next one, such as compressed
// pictures.
CameraError CGraphManager::RunCamera(const Camera::Sink& sink, bool inAnySize) {
    // Kept from before the loop, since TakeBestMode changes mode_: each later mode is compared
    // with the one the call began with.
    const uint32_t width = camera_->Modes()[mode_].width;
    const uint32_t height = camera_->Modes()[mode_].height;
    for (;;) {
        const CameraError error = camera_->Start(sink);
        // Only a plain failure is worth another mode. A camera that is busy or unplugged would not
        // do better in the next one.
        if (error != CameraError::Failed || camera_->IsLost()) return error;
        // Marked before the next selection, so that the same mode doesn't come up again. Each
        // round uses up at least one mode, which ends the loop.
        refused_[mode_] = true;
        if (TakeBestMode(settings_) != ZEL_OK) return error;
        const CameraMode& next = camera_->Modes()[mode_];
        // After 1280x720 another mode of 1280x720 is tried, but 640x480 ends the call unless the
        // caller or sameShape allows it.
        if (!inAnySize && !settings_.sameShape && (next.width != width || next.height != height))
            return error;
    }
}

uint32_t CGraphManager::Start() {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphRun");
    const CameraError error = RunCamera(
        [this](const tPictureView& picture, uint32_t timeMs) { renderer_.Render(picture, timeMs); },
        false);
    // Set from the result alone, so a failed start leaves the source stopped and Stop has nothing
    // to do.
    started_ = error == CameraError::None;
    if (started_) return ZEL_OK;
    if (error == CameraError::Busy)
        log_.Print(kLogErrors, "Device is being used by another application or user");
    return ZEL_NO_CAPTURE;
}

void CGraphManager::Stop() {
    // Makes Stop harmless when repeated or when no camera is open.
    if (!started_) return;
    const tLogScope scope(&log_, kLogFull, "CGraphManager::CaptureGraphStop");
    camera_->Stop();
    started_ = false;
}

uint32_t CGraphManager::SetSettings(const tCaptureSettings& settings) {
    const uint32_t result = SelectCaptureParams(settings);
    // settings_ still holds the last settings that were taken, as a failed selection doesn't touch
    // it. Selecting them again is needed because the failed attempt may already have changed the
    // camera's mode or the renderer. The caller gets the first error, whatever comes of this.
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
        // The log counts modes from 1, while mode_ and refused_ count from 0.
        log_.Print(kLogWarnings, "%zu: size(%u,%u); fmt=%u; [%d]", i + 1, modes[i].width,
                   modes[i].height, modes[i].format, IsCompatibleMode(modes[i], format));
    }
    // New settings give every mode a new chance. There is one mark for each mode, at the same
    // index as in Modes(), so this must be done before TakeBestMode uses them.
    refused_.assign(modes.size(), false);
    return TakeBestMode(wanted);
}

// Tries modes from the best downwards by calling itself after each refusal. Every call marks one
// more mode, so it ends with a mode that works, a busy camera, or ZEL_FAILED when none is left.
uint32_t CGraphManager::TakeBestMode(const tCaptureSettings& wanted) {
    const std::optional<size_t> best = SelectCompatibleMode(camera_->Modes(), wanted, refused_);
    if (!best) {
        log_.Print(kLogErrors, "Can't find applicable format");
        return ZEL_FAILED;
    }
    const CameraMode& mode = camera_->Modes()[*best];
    uint32_t interval = SelectFrameDuration(mode, wanted.rate);
    const CameraError error = camera_->SetMode(*best, interval);
    // Being busy is no fault of the mode, so it isn't marked and no other is tried.
    if (error == CameraError::Busy) {
        log_.Print(kLogErrors, "Can't set selected format, %X", static_cast<uint32_t>(error));
        return ZEL_NO_CAPTURE;
    }
    // The renderer is asked only when the camera took the mode. A mode that can't be converted to
    // the wanted format counts as refused too.
    if (error != CameraError::None ||
        !renderer_.SetFormats({mode.width, mode.height, mode.format, {}}, wanted.format)) {
        log_.Print(kLogErrors, "Can't set selected format, %X", static_cast<uint32_t>(error));
        refused_[*best] = true;
        return TakeBestMode(wanted);
    }
    // Reached only when both camera and renderer agreed, which is what lets SetSettings go back to
    // settings_.
    mode_ = *best;
    settings_ = wanted;
    // Derived from the interval chosen for the mode, so GetFrameRate may differ from the wanted
    // rate.
    rate_ = FrameDurationToRate(interval);
    log_.Print(kLogWarnings, "Capture external stream params: (size=(%u,%u);fmt=%u;rate=%u/%u)",
               wanted.format.width, wanted.format.height, wanted.format.format, rate_.numerator,
               rate_.denominator);
    log_.Print(kLogWarnings, "Capture internal stream params: (size=(%u,%u);fmt=%u;rate=%u/%u)",
               mode.width, mode.height, mode.format, rate_.numerator, rate_.denominator);
    return ZEL_OK;
}

// Of the picture or of the lens.
bool CGraphManager::HasGroupOf(CameraProperty property) {
    const auto isOfLens = [](uint32_t id) { return id >= uint32_t(CameraProperty::Pan); };
    // Asks the camera for each property in turn; one control on the same side of Pan as the given
    // property is enough.
    for (uint32_t id = 1; id <= uint32_t(CameraProperty::Focus); ++id) {
        if (isOfLens(id) == isOfLens(uint32_t(property)) && camera_->GetControl(CameraProperty(id)))
            return true;
    }
    return false;
}

uint32_t CGraphManager::GetProperty(uint32_t id, CameraControl& control) {
    // Checked before the number is used as a CameraProperty. On each failure `control` keeps what
    // it held.
    if (id < uint32_t(CameraProperty::Brightness) || id > uint32_t(CameraProperty::Focus)) {
        log_.Print(kLogErrors, "Can't identify Prop (prop=%u)", id);
        return ZEL_INVALID;
    }
    const std::optional<CameraControl> found = camera_->GetControl(CameraProperty(id));
    if (!found) {
        log_.Print(kLogErrors, "Can't get property %u value", id);
        // ZEL_FAILED when the camera has other controls of this group, ZEL_NO_SETTINGS when it has
        // none.
        return HasGroupOf(CameraProperty(id)) ? ZEL_FAILED : ZEL_NO_SETTINGS;
    }
    control = *found;
    log_.Print(kLogWarnings, "Camera property %u (value=%d,min=%d,max=%d,step=%d,def=%d,flags=%d)",
               id, control.value, control.minimum, control.maximum, control.step, control.usual,
               control.automatic ? 1 : 2);
    return ZEL_OK;
}

uint32_t CGraphManager::SetProperty(uint32_t id, int32_t value, std::optional<bool> automatic) {
    const tLogScope scope(&log_, kLogFull, "CGraphManager::SetProperty(prop=%u;val=%d)", id, value);
    CameraControl present;
    // Reading first sorts out unknown and missing properties and yields the minimum needed below.
    const uint32_t result = GetProperty(id, present);
    if (result != ZEL_OK) return result;
    // With a minimum of -10, a value of -50 becomes -10. A value above the maximum goes to the
    // camera as it is.
    if (camera_->SetControl(CameraProperty(id), std::max(value, present.minimum), automatic))
        return ZEL_OK;
    log_.Print(kLogErrors, "Can't get property %u value", id);
    return ZEL_FAILED;
}

std::vector<tImageFormat> CGraphManager::EnumFormats(uint32_t format) const {
    std::vector<tImageFormat> formats;
    for (const CameraMode& mode : camera_->Modes()) {
        // Only the camera's own pixel formats count, not what the converter could make. A size
        // that the camera lists twice appears twice.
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
        // Looks without the marks in refused_ and without sameShape, so this need not be the mode
        // that the camera runs in.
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
