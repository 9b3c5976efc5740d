#pragma once

#include "platform/camera/camera.h"
#include "platform/camera/v4l2_calls.h"

// The knobs of an open camera. Their automatic switches are controls of their own to the driver.
class V4l2Controls {
public:
    V4l2Controls(const V4l2Calls& calls, int fd) : calls_(calls), fd_(fd) {}

    std::optional<CameraControl> Get(CameraProperty property) const;
    bool Set(CameraProperty property, int32_t value, std::optional<bool> automatic) const;

private:
    std::optional<int32_t> Read(uint32_t control) const;
    bool Write(uint32_t control, int32_t value) const;
    bool WriteSwitch(uint32_t control, bool automatic) const;

    const V4l2Calls& calls_;
    const int fd_;
};
