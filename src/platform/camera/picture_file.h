#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/camera/camera.h"

// A file that plays a camera. One thread at a time.
class PictureFile {
public:
    // By the name's ending: .y4m, .mjpeg or .pattern. Null when there are no pictures in it.
    static std::unique_ptr<PictureFile> Open(const std::string& path);
    static bool IsKnown(const std::string& path);

    virtual ~PictureFile() = default;

    const std::vector<CameraMode>& Modes() const { return modes_; }
    virtual void SetMode(size_t) {}

    // Valid until the next call. A film plays on, whatever the number, and begins again at its end.
    virtual std::optional<tPictureView> Next(uint64_t number) = 0;

protected:
    std::vector<CameraMode> modes_;
};
