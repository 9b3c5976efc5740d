#include "platform/camera/camera.h"

#include <cstdlib>

#include "platform/camera/file_cameras.h"
#include "platform/camera/v4l2_cameras.h"

std::unique_ptr<CameraSystem> OpenCameraSystem() {
    // A program with more rights than its user doesn't follow the user's variables.
    const char* const folder = secure_getenv("ZEL_CAMERAS");
    if (folder && *folder) return std::make_unique<FileCameras>(folder);
    return std::make_unique<V4l2Cameras>();
}
