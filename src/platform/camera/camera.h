#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "image/image_format.h"

// One size and pixel format that a camera has of its own.
struct CameraMode {
    uint32_t format = kNoImageFormat;
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> intervals;  // from picture to picture, in 100 ns; never empty
};

enum class CameraError {
    None,
    Busy,    // another program has it
    Failed,  // also: it is gone
};

// The numbers are those that clients of the engine know.
enum class CameraProperty : uint32_t {
    Brightness = 1,
    Contrast,
    Hue,
    Saturation,
    Sharpness,
    Gamma,
    ColorEnable,
    WhiteBalance,
    BacklightCompensation,
    Gain,
    Pan,  // from here on the lens, not the picture
    Tilt,
    Roll,
    Zoom,
    Exposure,
    Iris,
    Focus,
};

struct CameraControl {
    int32_t value = 0;
    int32_t minimum = 0;
    int32_t maximum = 0;
    int32_t step = 0;
    int32_t usual = 0;
    bool automatic = false;  // the camera sets the value itself
};

// One opened camera. One thread at a time.
class Camera {
public:
    // One picture, valid during the call, on the camera's own thread. `bytes` is what the camera
    // delivered, 0 when it doesn't say. The time is that of Clock, when the picture was taken.
    using Sink = std::function<void(const tPictureView& picture, uint32_t timeMs)>;

    virtual ~Camera() = default;

    virtual const std::vector<CameraMode>& Modes() const = 0;

    // While it is stopped only. The interval becomes the one that the camera really keeps, and the
    // mode's size that of its pictures.
    virtual CameraError SetMode(size_t mode, uint32_t& interval) = 0;

    virtual CameraError Start(Sink sink) = 0;
    virtual void Stop() = 0;  // returns after the last picture

    // It was unplugged, or delivers nothing any more. No more pictures come, also when it is
    // plugged in again.
    virtual bool IsLost() const = 0;

    // None when the camera lacks it.
    virtual std::optional<CameraControl> GetControl(CameraProperty) { return std::nullopt; }
    // `automatic` isn't touched when there is none.
    virtual bool SetControl(CameraProperty, int32_t /*value*/, std::optional<bool> /*automatic*/) {
        return false;
    }
};

struct CameraInfo {
    std::string id;    // stays the same while the camera is plugged in
    std::string name;  // its model's: two cameras may have the same
};

// All cameras of one kind. One thread at a time.
class CameraSystem {
public:
    virtual ~CameraSystem() = default;

    virtual std::vector<CameraInfo> Enumerate() = 0;
    virtual std::unique_ptr<Camera> Open(const std::string& id) = 0;  // null when it can't

    // Called after cameras came or went, on a thread of its own: post a message and return.
    virtual void Watch(std::function<void()> changed) = 0;
};

// The cameras of this machine; or, when ZEL_CAMERAS names a folder, its files.
std::unique_ptr<CameraSystem> OpenCameraSystem();
