#pragma once

#include <linux/videodev2.h>

#include <vector>

#include "platform/camera/camera.h"
#include "platform/camera/v4l2_calls.h"

// One mode of a camera as the engine sees it and as the driver does.
struct V4l2Mode {
    // Formats that the engine doesn't know are repacked into others that it does.
    enum class Repack { None, SwapBytes, SplitChroma };

    CameraMode mode;
    uint32_t pixelFormat = 0;
    Repack repack = Repack::None;
    std::vector<v4l2_fract> intervals;  // as those of `mode`
};

// In the driver's order, but those that need repacking last. Infrared and unknown formats are left
// out.
std::vector<V4l2Mode> ReadV4l2Modes(const V4l2Calls& calls, int fd);

// False also where the driver doesn't tell.
bool HasOnlyUnknownFormats(const V4l2Calls& calls, int fd);

uint32_t ToInterval(const v4l2_fract& seconds);  // in 100 ns
