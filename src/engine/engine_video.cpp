#include "engine/engine_video.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/owed_calls.h"
#include "base/text.h"
#include "engine/export_frame.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"

namespace {

constexpr uint32_t kDeviceCheckMs = 5000;
constexpr tZelSize kUsualSize{352, 288};

bool IsNone(const tZelSize& size) {
    return size.width == 0 || size.height == 0;
}

// The whole picture, made smaller where it must be. Colours have half the size, so sides are even.
tZelSize FitIn(const tZelSize& room, const tZelSize& picture) {
    const double scale =
        std::min({1.0, double(room.width) / picture.width, double(room.height) / picture.height});
    const auto side = [scale](uint32_t length) {
        return std::max(2 * static_cast<uint32_t>(std::lround(length * scale / 2)), 2u);
    };
    return {side(picture.width), side(picture.height)};
}

void CopyName(const std::string& name, std::span<char> out, uint32_t* length) {
    SafeStrCpy(out.data(), name.c_str(), out.size());
    if (length && !out.empty()) {
        *length = static_cast<uint32_t>(std::min(name.size(), out.size() - 1));
    }
}

}  // namespace

tEngineVideo::tEngineVideo(tMediaEngine& engine)
    : tEngineComponent(engine, LockRank::VideoPart, "video part") {}

tEngineVideo::~tEngineVideo() {
    CloseAll();
}

uint32_t tEngineVideo::OpenImpl() {
    tMessageHub& messages = engine_.GetMessages();
    capture_ = std::make_shared<tCaptureImpl>(OpenCameraSystem(),
                                              [&messages] { messages.Post(kCameraChange); });
    capture_->AddListener(&hook_);
    devices_ = capture_->EnumDevices();
    messages.Subscribe(*this, kCameraChange);
    timer_ = engine_.GetNotifications().AddTimer(*this, kDeviceCheckMs, kDeviceCheckMs);
    return ZEL_OK;
}

void tEngineVideo::CloseImpl() {
    engine_.GetNotifications().KillTimer(timer_);
    engine_.GetMessages().UnsubscribeAll(*this);
    ClosePreview();
    if (capture_) capture_->RemoveListener(&hook_);
    capture_.reset();
    devices_.clear();
}

uint32_t tEngineVideo::StartImpl() {
    if (!capture_) return ZEL_NO_ENGINE;
    return capture_->IsOpened() ? capture_->Start() : uint32_t{ZEL_NO_CAPTURE};
}

void tEngineVideo::StopImpl() {
    if (capture_ && !clientRunsIt_) capture_->Stop();
    pool_.Flush();
}

template <typename Call>
uint32_t tEngineVideo::WithCapture(Call&& call) {
    const tLockGuard guard(lock_);
    return capture_ ? uint32_t{call(*capture_)} : uint32_t{ZEL_NO_ENGINE};
}

template <typename Call>
uint32_t tEngineVideo::WithOpenCamera(uint32_t otherwise, Call&& call) {
    return WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        return capture.IsOpened() ? uint32_t{call(capture)} : otherwise;
    });
}

// ---- Devices ----

// Some cameras go without a word from the system.
bool tEngineVideo::OnTimer(uint32_t) {
    engine_.GetMessages().Post(kCameraChange);
    return true;
}

void tEngineVideo::RefreshDevices() {
    bool lost = false;
    const uint32_t result = WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        std::vector<std::string> devices = capture.EnumDevices();
        lost = capture.IsLost();
        if (devices == devices_ && !lost) return ZEL_FAILED;
        devices_ = std::move(devices);
        const std::string open = capture.GetDeviceName();
        lost |= !open.empty() && std::ranges::find(devices_, open) == devices_.end();
        if (lost) capture.Close();
        return ZEL_OK;
    });
    if (result != ZEL_OK) return;
    if (lost) engine_.GetNotifications().PostEvent(ZEL_EVENT_VIDEO_LOST);
    engine_.GetNotifications().PostEvent(ZEL_EVENT_VIDEO_DEVICES);
    // It may be back already, and is listed again now that it is closed.
    if (lost) engine_.GetMessages().Post(kCameraChange);
}

uint32_t tEngineVideo::GetDeviceCount(uint32_t& count) {
    return WithCapture([&](tCaptureImpl&) {
        count = static_cast<uint32_t>(devices_.size());
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetDeviceName(uint32_t index, std::span<char> name, uint32_t* length) {
    return WithCapture([&](tCaptureImpl&) {
        if (index >= devices_.size()) return ZEL_FAILED;
        CopyName(devices_[index], name, length);
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetCurrentDeviceName(std::span<char> name, uint32_t* length) {
    return WithCapture([&](tCaptureImpl& capture) {
        CopyName(capture.GetDeviceName(), name, length);
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::OpenDevice(const char* name) {
    const uint32_t result = WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        if (const uint32_t opened = capture.Open(name ? name : "")) return opened;
        modes_.Update(capture);
        return IsStarted() || clientRunsIt_ ? capture.Start() : uint32_t{ZEL_OK};
    });
    if (result != ZEL_OK) return result;
    const uint32_t applied = ApplyCaptureFormat();
    engine_.NotifyCameraOpened();
    return applied;
}

uint32_t tEngineVideo::SetInputCallback(const char* name, tZelInputCallback callback,
                                        void* context) {
    tCaptureInputCallback call;
    if (callback) {
        call = [callback, context](tZelPicture& picture) {
            const tClientCallScope scope(ClientCall::Data);
            callback(context, &picture);
        };
    }
    const uint32_t result = WithCapture([&](tCaptureImpl& capture) {
        return capture.SetInputCallback(callback && name ? name : "", std::move(call));
    });
    if (result == ZEL_OK) RefreshDevices();
    return result;
}

// ---- Sizes and rates ----

uint32_t tEngineVideo::GetCaptureSizeCount(uint32_t& count) {
    return WithOpenCamera(ZEL_NO_ENGINE, [&](tCaptureImpl&) {
        count = static_cast<uint32_t>(modes_.Sizes().size());
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetCaptureSize(uint32_t index, tZelSize& size) {
    return WithOpenCamera(ZEL_NO_ENGINE, [&](tCaptureImpl&) {
        if (index >= modes_.Sizes().size()) return ZEL_FAILED;
        size = modes_.Sizes()[index];
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetFrameRateCount(const tZelSize& size, uint32_t& count) {
    return WithOpenCamera(ZEL_NO_ENGINE, [&](tCaptureImpl& capture) {
        count = static_cast<uint32_t>(modes_.GetRates(capture, size).size());
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetFrameRate(const tZelSize& size, uint32_t index, float& rate) {
    return WithOpenCamera(ZEL_NO_ENGINE, [&](tCaptureImpl& capture) {
        const std::vector<float>& rates = modes_.GetRates(capture, size);
        if (index >= rates.size()) return ZEL_FAILED;
        rate = rates[index];
        return ZEL_OK;
    });
}

std::vector<float> tEngineVideo::GetCaptureRates() {
    const tLockGuard guard(lock_);
    if (!capture_ || !capture_->IsOpened()) return {};
    const tImageFormat format = capture_->GetParams().format;
    return modes_.GetRates(*capture_, {format.width, format.height});
}

uint32_t tEngineVideo::GetCaptureFrameSize(tZelSize& size) {
    return WithCapture([&](tCaptureImpl& capture) {
        const tImageFormat format = capture.GetParams().format;
        size = {format.width, format.height};
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::GetCaptureFrameRate(float& rate) {
    return WithOpenCamera(ZEL_FAILED, [&](tCaptureImpl& capture) {
        rate = capture.GetFrameRate();
        return ZEL_OK;
    });
}

uint32_t tEngineVideo::SetCaptureFrameRate(float rate, uint32_t owner) {
    return WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        if (owner != owner_) return ZEL_NOT_ALLOWED;
        if (!capture.IsOpened()) return ZEL_FAILED;
        if (!(rate >= 0 && rate <= 1000)) return ZEL_INVALID;
        const uint32_t result =
            capture.SetParams({{}, FrameRate{static_cast<uint32_t>(rate * 1000), 1000}});
        if (capture.IsInputCallbackMode()) modes_.ForgetRates();
        return result;
    });
}

uint32_t tEngineVideo::SetPreferredCaptureSize(const tZelSize* size, uint32_t owner) {
    tZelSize before{};
    uint32_t result = WithCapture([&](tCaptureImpl& capture) {
        if (owner != owner_) return ZEL_NOT_ALLOWED;
        if (!capture.IsOpened()) return ZEL_FAILED;
        before = std::exchange(preferred_, size ? *size : tZelSize{});
        return ZEL_OK;
    });
    if (result != ZEL_OK) return result;
    result = ApplyCaptureFormat();
    if (result == ZEL_OK) return result;
    const tLockGuard guard(lock_);
    preferred_ = before;  // else every camera would be asked for it from now on
    return result;
}

uint32_t tEngineVideo::ApplyCaptureFormat() {
    const tZelSize asked = engine_.GetRequiredVideoSize();
    tZelSize real = kUsualSize;
    const uint32_t result = WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        if (!capture.IsOpened()) return ZEL_OK;
        const tZelSize& wanted = IsNone(preferred_) ? asked : preferred_;
        const uint32_t set = IsNone(wanted) ? SetUsualCaptureSize() : SetCaptureSize(wanted);
        const tImageFormat format = capture.GetParams().format;
        real = {format.width, format.height};
        // The client's callback offers what it is asked for.
        if (capture.IsInputCallbackMode()) modes_.Update(capture);
        return set;
    });
    if (result != ZEL_NO_ENGINE && IsNone(asked)) engine_.NotifyVideoSourceChanged(real);
    return result;
}

uint32_t tEngineVideo::SetCaptureSize(const tZelSize& size) {
    return capture_->SetParams({MakeImageFormat(kI420, size.width, size.height), {}});
}

uint32_t tEngineVideo::SetUsualCaptureSize() {
    // The client's callback has no shape of its own.
    const bool shaped = !capture_->IsInputCallbackMode() && !modes_.Sizes().empty();
    const tZelSize size = shaped ? FitIn(kUsualSize, modes_.GetUsualSize(*capture_)) : kUsualSize;
    const uint32_t result =
        capture_->SetParams({MakeImageFormat(kI420, size.width, size.height), {}, shaped});
    if (result == ZEL_OK) return result;
    const bool found = std::ranges::any_of(modes_.Formats(), [&](const tImageFormat& format) {
        return SetCaptureSize({format.width, format.height}) == ZEL_OK;
    });
    return found ? uint32_t{ZEL_OK} : result;
}

// ---- Capture ----

bool tEngineVideo::HasCamera() {
    const tLockGuard guard(lock_);
    return capture_ && capture_->IsOpened();
}

uint32_t tEngineVideo::EnableCapture(bool on) {
    // Who has pulled out his camera in a call must not be seen by another one, nor later when his
    // channel is unmuted.
    const bool opens = on && !HasCamera() && !IsStarted() && !engine_.HadCameraInCall();
    if (opens) OpenDevice(nullptr);
    return WithCapture([&](tCaptureImpl& capture) -> uint32_t {
        if (!on) {
            clientRunsIt_ = false;
            capture.Stop();
            return ZEL_OK;
        }
        const uint32_t result =
            capture.IsStarted() && !opens ? uint32_t{ZEL_RUNNING} : capture.Start();
        clientRunsIt_ |= result == ZEL_OK || result == ZEL_RUNNING;
        return result;
    });
}

uint32_t tEngineVideo::GetCaptureListenerCount(uint32_t& count) {
    const tLockGuard guard(lock_);
    const bool runs = capture_ && capture_->IsStarted();
    count = runs ? capture_->GetListenerCount() - 1 : 0;  // without hook_
    return ZEL_OK;
}

uint32_t tEngineVideo::SetExclusiveControl(uint32_t owner) {
    const tLockGuard guard(lock_);
    if (owner_ == owner) return ZEL_OK;
    if (owner_ != 0) return ZEL_FAILED;
    owner_ = owner;
    preferred_ = {};
    return ZEL_OK;
}

void tEngineVideo::ResetExclusiveControl(uint32_t owner) {
    const tLockGuard guard(lock_);
    if (owner_ == owner) owner_ = 0;
}

// ---- Preview ----

uint32_t tEngineVideo::SetPreview(const tVideoRenderParams* params) {
    const tLockGuard guard(lock_);
    if (!params) {
        ClosePreview();
        return ZEL_OK;
    }
    return WithOpenCamera(ZEL_FAILED, [&](tCaptureImpl&) { return OpenPreview(*params); });
}

// While there is a preview, it keeps the camera running.
uint32_t tEngineVideo::OpenPreview(const tVideoRenderParams& params) {
    const bool wasOpen = preview_ != nullptr;
    if (previewType_ != params.type) preview_.reset();
    if (!preview_) preview_ = CreateRenderSink(params.type, pool_, EngineEvents());
    previewType_ = params.type;
    uint32_t result = ZEL_FAILED;
    if (preview_) {
        result = Guarded([&] { return preview_->Open({params, capture_, 0, 0, kPreviewEvents}); });
    }
    if (result == ZEL_OK && !wasOpen)
        result = Start();
    else if (result != ZEL_OK && wasOpen)
        Stop();
    if (result != ZEL_OK) preview_.reset();
    return result;
}

void tEngineVideo::ClosePreview() {
    if (!preview_) return;
    preview_.reset();
    Stop();
}

uint32_t tEngineVideo::GetPreview(tVideoRenderParams& params) {
    return WithCapture([&](tCaptureImpl&) {
        params = preview_ ? preview_->GetParams() : tVideoRenderParams{};
        return ZEL_OK;
    });
}
