#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/message_hub.h"
#include "base/notification_control.h"
#include "engine/camera_modes.h"
#include "engine/engine_component.h"
#include "engine/video_data_hook.h"
#include "video/capture/capture_impl.h"
#include "video/render/render_sink.h"
#include "video/video_codec_manager.h"
#include "video/video_frame_pool.h"
#include "zelaudiolib.h"

// The engine's video part: the one camera, its preview, and the codecs there are. Called under the
// API lock unless a comment says otherwise; every call answers a result code, ZEL_NO_ENGINE while
// the part is closed. An `owner` is the channel that asks, 0 for the client.
class tEngineVideo final : public tEngineComponent,
                           private tiMessageHandler,
                           private tiTimerHandler {
public:
    explicit tEngineVideo(tMediaEngine& engine);
    ~tEngineVideo() override;

    uint32_t GetDeviceCount(uint32_t& count);
    // `length` may be null.
    uint32_t GetDeviceName(uint32_t index, std::span<char> name, uint32_t* length);
    uint32_t GetCurrentDeviceName(std::span<char> name, uint32_t* length);
    uint32_t OpenDevice(const char* name);  // null or "": the first that works
    uint32_t SetInputCallback(const char* name, tZelInputCallback callback, void* context);

    bool HasCamera();  // an open one
    uint32_t EnableCapture(bool on);
    uint32_t GetCaptureListenerCount(uint32_t& count);
    uint32_t GetCaptureSizeCount(uint32_t& count);
    uint32_t GetCaptureSize(uint32_t index, tZelSize& size);
    uint32_t GetFrameRateCount(const tZelSize& size, uint32_t& count);
    uint32_t GetFrameRate(const tZelSize& size, uint32_t index, float& rate);
    std::vector<float> GetCaptureRates();  // of the present size, fastest first
    uint32_t GetCaptureFrameSize(tZelSize& size);
    uint32_t GetCaptureFrameRate(float& rate);
    uint32_t SetCaptureFrameRate(float rate, uint32_t owner);
    uint32_t SetPreferredCaptureSize(const tZelSize* size, uint32_t owner);  // null: none

    // Gives the camera the size that the client or the channels want. It may wait for a picture:
    // the caller holds no channel's lock.
    uint32_t ApplyCaptureFormat();

    // One channel at a time may have the camera to itself.
    uint32_t SetExclusiveControl(uint32_t owner);
    void ResetExclusiveControl(uint32_t owner);

    uint32_t SetPreview(const tVideoRenderParams* params);  // null ends it
    uint32_t GetPreview(tVideoRenderParams& params);
    tVideoHookList& GetCaptureHooks() { return hooks_; }

    // Any thread.
    tVideoCodecManagerImpl& GetCodecs() { return codecs_; }
    tVideoFramePool& GetFramePool() { return pool_; }
    std::shared_ptr<tiFrameSource> GetCamera() { return capture_; }  // while open

private:
    uint32_t OpenImpl() override;
    void CloseImpl() override;
    uint32_t StartImpl() override;
    void StopImpl() override;

    void OnMessage(uint32_t, uintptr_t, uintptr_t) override { RefreshDevices(); }
    bool OnTimer(uint32_t) override;

    // Under the part's lock, with the capture object; ZEL_NO_ENGINE while closed.
    template <typename Call>
    uint32_t WithCapture(Call&& call);
    template <typename Call>
    uint32_t WithOpenCamera(uint32_t otherwise, Call&& call);

    void RefreshDevices();
    uint32_t SetCaptureSize(const tZelSize& size);
    uint32_t SetUsualCaptureSize();
    uint32_t OpenPreview(const tVideoRenderParams& params);
    void ClosePreview();

    tVideoCodecManagerImpl codecs_;
    tVideoFramePool pool_;
    tVideoHookList hooks_{ZEL_VIDEO_HOOK_CAPTURED};
    tVideoDataHook hook_{hooks_, 0};
    std::shared_ptr<tCaptureImpl> capture_;
    uint32_t timer_ = 0;

    std::vector<std::string> devices_;
    tCameraModes modes_;
    tZelSize preferred_{};  // 0: none
    uint32_t owner_ = 0;
    bool clientRunsIt_ = false;  // the camera, also without channels and preview

    std::unique_ptr<tRenderSink> preview_;
    uint32_t previewType_ = 0;
};
