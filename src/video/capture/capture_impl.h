#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/camera/camera.h"
#include "video/capture/capture_device_input_callback.h"
#include "video/capture/graph_manager.h"
#include "video/fps_meter.h"
#include "video/frame_source.h"

// What is asked of the camera; what isn't there stays. Strides don't matter.
struct tCaptureParams {
    std::optional<tImageFormat> format;
    std::optional<FrameRate> rate;
    bool sameShape = false;  // see tCaptureSettings; goes with the format
};

// The engine's one camera: a real one, or the client's callback. Its listeners get every picture,
// in the size and pixels that were asked for.
//
// Any thread may call it, holding no lock below CaptureObject; most calls wait for a picture that
// is on its way. Results are those of the public interface.
class tCaptureImpl final : public tFrameSourceImpl {
public:
    // `changed` is called when cameras came or went, on a thread that holds no lock: post a message
    // and list the devices later.
    tCaptureImpl(std::unique_ptr<CameraSystem> cameras, std::function<void()> changed,
                 const Clock& clock = Clock::System());
    ~tCaptureImpl() override;

    // The names that Open knows: the cameras, each with a name of its own that it keeps while it is
    // plugged in, then the client's callback. When the open one is missing, it has gone: close it.
    std::vector<std::string> EnumDevices();
    // The open camera was unplugged. Another one of its kind may have its name already.
    bool IsLost();

    // Closes what is open. An empty name takes the first camera that works, else the callback.
    // Goes on running when it ran.
    uint32_t Open(const std::string& name);
    void Close();
    bool IsOpened();
    std::string GetDeviceName();  // empty: none is open

    uint32_t Start();
    void Stop();
    bool IsStarted();

    // A camera that runs stops for a change, and goes on as it was when it can't run with it. It
    // may give more pictures a second than asked for.
    uint32_t SetParams(const tCaptureParams& params);
    tCaptureSettings GetParams();

    // What the open device offers in one pixel format, and how many pictures a second of a kind.
    std::vector<tImageFormat> EnumFormats(uint32_t format);
    std::vector<float> EnumFrameRates(const tImageFormat& format);

    // Brightness, focus and so on of an open camera, by the numbers of CameraProperty. 19: it has
    // nothing of that kind. Values below the least become the least. No export leads here yet.
    uint32_t GetCameraProperty(uint32_t id, CameraControl& control);
    uint32_t SetCameraProperty(uint32_t id, int32_t value, std::optional<bool> automatic);

    // The next Open may take it. An empty name removes it.
    uint32_t SetInputCallback(const std::string& name, tCaptureInputCallback callback);
    bool IsInputCallbackMode();

    // As measured, once there were pictures enough.
    float GetFrameRate() override;

private:
    struct tDevice {
        CameraInfo camera;
        std::string displayName;
    };

    uint32_t OpenByName(const std::string& name);
    uint32_t OpenFirst();
    uint32_t OpenCamera(const tDevice& device);
    uint32_t OpenInputCallback();
    void UpdateDeviceTable();
    uint32_t TakeSettings(const tCaptureSettings& wanted);
    void Announce(bool format, bool rate);
    void OnCapturedFrame(const tSourceFrame& frame);

    const std::shared_ptr<tLog> log_;
    const Clock& clock_;

    tLock lock_{LockRank::CaptureObject, "capture object"};
    std::vector<tDevice> devices_;
    std::string openName_;
    std::string openId_;  // of a camera
    tCaptureSettings settings_;

    tLock formatLock_{LockRank::CaptureFormat, "capture format"};
    tFpsMeter meter_;
    tImageFormat pictureFormat_;  // as the listeners know it

    const std::unique_ptr<CameraSystem> cameras_;
    CGraphManager graph_;
    tCaptureDeviceInputCallback inputCallback_;
    tiCaptureSource* source_ = nullptr;  // one of these two, while a device is open
};
