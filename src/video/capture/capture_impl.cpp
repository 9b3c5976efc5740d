#include "video/capture/capture_impl.h"

#include <algorithm>
#include <utility>

#include "video/video_log.h"

namespace {

constexpr size_t kMostDevices = 32;

void LogParams(tLog& log, const char* what, const tCaptureSettings& settings) {
    log.Print(kLogWarnings, "tCaptureImpl::SetParams: %s (size=(%u,%u);fmt=%u;rate=%u/%u)", what,
              settings.format.width, settings.format.height, settings.format.format,
              settings.rate.numerator, settings.rate.denominator);
}

}  // namespace

tCaptureImpl::tCaptureImpl(std::unique_ptr<CameraSystem> cameras, std::function<void()> changed,
                           const Clock& clock)
    : log_(AcquireVideoLog()),
      clock_(clock),
      cameras_(std::move(cameras)),
      graph_(*cameras_, *log_, [this](const tSourceFrame& frame) { OnCapturedFrame(frame); }),
      inputCallback_(*log_, [this](const tSourceFrame& frame) { OnCapturedFrame(frame); }, clock) {
    Announce(true, true);
    cameras_->Watch(std::move(changed));
}

tCaptureImpl::~tCaptureImpl() {
    Close();
}

std::vector<std::string> tCaptureImpl::EnumDevices() {
    const tLockGuard guard(lock_);
    UpdateDeviceTable();
    std::vector<std::string> names;
    for (const tDevice& device : devices_) names.push_back(device.displayName);
    if (inputCallback_.HasCallback()) names.push_back(inputCallback_.GetName());
    return names;
}

bool tCaptureImpl::IsLost() {
    const tLockGuard guard(lock_);
    return graph_.IsLost();
}

// Who was there keeps its name; who is new gets one that nobody has.
void tCaptureImpl::UpdateDeviceTable() {
    std::vector<tDevice> found;
    for (CameraInfo& camera : cameras_->Enumerate()) {
        // It may be back already, but not for those who opened it.
        if (camera.id == openId_ && graph_.IsLost()) continue;
        if (found.size() < kMostDevices) found.push_back({std::move(camera), {}});
    }
    for (tDevice& device : found) {
        const auto old = std::ranges::find_if(devices_, [&](const tDevice& known) {
            return known.camera.id == device.camera.id && known.camera.name == device.camera.name;
        });
        if (old != devices_.end()) device.displayName = old->displayName;
    }
    for (tDevice& device : found) {
        std::string name = device.camera.name;
        for (int number = 2; device.displayName.empty(); ++number) {
            if (std::ranges::find(found, name, &tDevice::displayName) == found.end())
                device.displayName = name;
            name = device.camera.name + " [" + std::to_string(number) + "]";
        }
    }
    devices_ = std::move(found);
}

uint32_t tCaptureImpl::Open(const std::string& name) {
    const tLockGuard guard(lock_);
    const tLogScope scope(log_.get(), kLogFull, "tCaptureImpl::Open(\"%s\")", name.c_str());
    if (source_ && name == openName_ && !graph_.IsLost()) {
        log_->Print(kLogWarnings, "Device is already opened");
        return ZEL_OK;
    }
    const bool wasStarted = IsStarted();
    Close();
    log_->Print(kLogWarnings, "Capture device was found:");
    for (const tDevice& device : devices_)
        log_->Print(kLogWarnings, " - %s", device.displayName.c_str());
    const uint32_t result = name.empty() ? OpenFirst() : OpenByName(name);
    if (result != ZEL_OK || !wasStarted) return result;
    const uint32_t started = Start();
    if (started != ZEL_OK) log_->Print(kLogErrors, "Can't start capture again, err = %X", started);
    return started;
}

uint32_t tCaptureImpl::OpenByName(const std::string& name) {
    if (inputCallback_.HasCallback() && name == inputCallback_.GetName())
        return OpenInputCallback();
    const auto device = std::ranges::find(devices_, name, &tDevice::displayName);
    if (device != devices_.end()) return OpenCamera(*device);
    log_->Print(kLogErrors, "Can't load camera driver in Capture Graph");
    return ZEL_FAILED;
}

uint32_t tCaptureImpl::OpenFirst() {
    uint32_t result = ZEL_FAILED;
    for (const tDevice& device : devices_) {
        const uint32_t opened = OpenCamera(device);
        if (opened == ZEL_OK) return ZEL_OK;
        if (result != ZEL_NO_CAPTURE) result = opened;  // which can change soon
    }
    if (inputCallback_.HasCallback()) return OpenInputCallback();
    log_->Print(kLogErrors, "Can't open Capture Graph with the default device");
    return result;
}

uint32_t tCaptureImpl::OpenCamera(const tDevice& device) {
    const uint32_t result = graph_.CaptureGraphOpen(device.camera.id, settings_);
    if (result != ZEL_OK) return result;
    source_ = &graph_;
    openName_ = device.displayName;
    openId_ = device.camera.id;
    Announce(false, true);
    return ZEL_OK;
}

uint32_t tCaptureImpl::OpenInputCallback() {
    const uint32_t result = inputCallback_.SetSettings(settings_);
    if (result != ZEL_OK) return result;
    source_ = &inputCallback_;
    openName_ = inputCallback_.GetName();
    Announce(false, true);
    return ZEL_OK;
}

void tCaptureImpl::Close() {
    const tLockGuard guard(lock_);
    const tLogScope scope(log_.get(), kLogFull, "tCaptureImpl::Close");
    if (graph_.IsLost()) log_->Print(kLogErrors, "Capture device is lost: %s", openName_.c_str());
    if (IsStarted()) Stop();
    graph_.CaptureGraphClose();
    source_ = nullptr;
    openName_.clear();
    openId_.clear();
}

bool tCaptureImpl::IsOpened() {
    const tLockGuard guard(lock_);
    return source_ != nullptr;
}

std::string tCaptureImpl::GetDeviceName() {
    const tLockGuard guard(lock_);
    return openName_;
}

uint32_t tCaptureImpl::Start() {
    const tLockGuard guard(lock_);
    const tLogScope scope(log_.get(), kLogFull, "tCaptureImpl::Start");
    if (!source_) return ZEL_NO_CAPTURE;
    if (source_->IsStarted()) {
        log_->Print(kLogWarnings, "Capture is already running");
        return ZEL_OK;
    }
    {
        const tLockGuard format(formatLock_);
        meter_ = {};
    }
    const FrameRate rate = source_->GetFrameRate();
    const uint32_t result = source_->Start();
    if (result != ZEL_OK) {
        log_->Print(kLogErrors,
                    source_ == &graph_ ? "Can't run Capture Graph, err = %X"
                                       : "Can't start capture from Input Callback, err = %X",
                    result);
    }
    if (source_->GetFrameRate() != rate) Announce(false, true);
    return result;
}

void tCaptureImpl::Stop() {
    const tLockGuard guard(lock_);
    const tLogScope scope(log_.get(), kLogFull, "tCaptureImpl::Stop");
    if (!source_ || !source_->IsStarted()) {
        log_->Print(kLogWarnings, "Capture is already stopped");
        return;
    }
    source_->Stop();
}

bool tCaptureImpl::IsStarted() {
    const tLockGuard guard(lock_);
    return source_ && source_->IsStarted();
}

tCaptureSettings tCaptureImpl::GetParams() {
    const tLockGuard guard(lock_);
    return settings_;
}

uint32_t tCaptureImpl::SetParams(const tCaptureParams& params) {
    const tLockGuard guard(lock_);
    if (!source_) return ZEL_FAILED;
    tCaptureSettings wanted = settings_;
    if (params.format) {
        const tImageFormat& format = *params.format;
        wanted.format = MakeImageFormat(format.format, format.width, format.height);
        wanted.sameShape = params.sameShape;
    }
    if (params.rate) {
        FrameRate rate{params.rate->numerator, std::max(params.rate->denominator, 1u)};
        if (rate.numerator == 0) {
            if (source_ == &inputCallback_) {
                log_->Print(kLogErrors, "Frame rate is 0");
                return ZEL_INVALID;
            }
            rate = tCaptureSettings::kUsualRate;
        }
        const FrameRate& old = settings_.rate;
        if (!IsSameFrameRate(rate.numerator, rate.denominator, old.numerator, old.denominator))
            wanted.rate = rate;
    }
    if (wanted == settings_) return ZEL_OK;

    const tLogScope scope(log_.get(), kLogFull, "tCaptureImpl::SetParams() change params");
    LogParams(*log_, "new params", wanted);
    LogParams(*log_, "old params", settings_);
    const tCaptureSettings old = settings_;
    const bool wasStarted = source_->IsStarted();
    source_->Stop();
    const uint32_t result = TakeSettings(wanted);
    if (!wasStarted) return result;
    const uint32_t started = Start();
    if (started == ZEL_OK) return result;
    log_->Print(kLogErrors, "Can't start capture, err = %X", started);
    // Perhaps its bus has no room for so much. Whoever has its pictures keeps them.
    if (result == ZEL_OK && TakeSettings(old) == ZEL_OK) Start();
    return started;
}

// While the source stands still.
uint32_t tCaptureImpl::TakeSettings(const tCaptureSettings& wanted) {
    const FrameRate rate = source_->GetFrameRate();
    const uint32_t result = source_->SetSettings(wanted);
    if (result != ZEL_OK) {
        log_->Print(kLogErrors,
                    wanted.format != settings_.format
                        ? "Can't set new capture image format, err = %X"
                        : "Can't set new capture frame rate, err = %X",
                    result);
        return result;
    }
    const tCaptureSettings old = std::exchange(settings_, wanted);
    LogParams(*log_, "params has been set", settings_);
    Announce(old.format != wanted.format, source_->GetFrameRate() != rate);
    return ZEL_OK;
}

// While the source stands still.
void tCaptureImpl::Announce(bool format, bool rate) {
    if (format) {
        {
            const tLockGuard guard(formatLock_);
            pictureFormat_ = settings_.format;
        }
        SetImageFormat(settings_.format);
    }
    if (rate) {
        const FrameRate real = source_ ? source_->GetFrameRate() : settings_.rate;
        SetFrameRate(real.numerator, real.denominator);
    }
}

std::vector<tImageFormat> tCaptureImpl::EnumFormats(uint32_t format) {
    const tLockGuard guard(lock_);
    return source_ ? source_->EnumFormats(format) : std::vector<tImageFormat>{};
}

std::vector<float> tCaptureImpl::EnumFrameRates(const tImageFormat& format) {
    const tLockGuard guard(lock_);
    return source_ ? source_->EnumFrameRates(format) : std::vector<float>{};
}

uint32_t tCaptureImpl::GetCameraProperty(uint32_t id, CameraControl& control) {
    const tLockGuard guard(lock_);
    if (source_ == &graph_) return graph_.GetProperty(id, control);
    if (source_) {
        log_->Print(kLogErrors,
                    "tCaptureImpl::GetCameraProperty(): Not supported for Input Callback");
    }
    return source_ ? ZEL_NO_SETTINGS : ZEL_NO_CAPTURE;
}

uint32_t tCaptureImpl::SetCameraProperty(uint32_t id, int32_t value,
                                         std::optional<bool> automatic) {
    const tLockGuard guard(lock_);
    if (source_ == &graph_) return graph_.SetProperty(id, value, automatic);
    return source_ ? ZEL_NO_SETTINGS : ZEL_NO_CAPTURE;
}

uint32_t tCaptureImpl::SetInputCallback(const std::string& name, tCaptureInputCallback callback) {
    const tLockGuard guard(lock_);
    const uint32_t result = inputCallback_.SetInputCallback(name, std::move(callback));
    if (result != ZEL_OK) {
        log_->Print(kLogErrors,
                    "tCaptureImpl::SetInputCallback(): Can't set Input Callback, err = %X", result);
    }
    return result;
}

bool tCaptureImpl::IsInputCallbackMode() {
    const tLockGuard guard(lock_);
    return source_ == &inputCallback_;
}

float tCaptureImpl::GetFrameRate() {
    {
        const tLockGuard guard(formatLock_);
        if (const std::optional<float> rate = meter_.GetRate(clock_.TickMs())) return *rate;
    }
    return tFrameSourceImpl::GetFrameRate();
}

void tCaptureImpl::OnCapturedFrame(const tSourceFrame& frame) {
    const tImageFormat& format = frame.picture;
    bool isNew;
    {
        const tLockGuard guard(formatLock_);
        meter_.Tick(clock_.TickMs());
        isNew = format != pictureFormat_;
        pictureFormat_ = format;
    }
    if (isNew) {
        log_->Print(kLogFull, "Capturer: new format = %u; %u x %u {%u; %u; %u}", format.format,
                    format.width, format.height, format.stride[0], format.stride[1],
                    format.stride[2]);
        SetImageFormat(format);
    }
    NotifyFrameReady(frame);
}
