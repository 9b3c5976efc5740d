#pragma once

#include "platform/camera/camera.h"
#include "platform/camera/folder_watch.h"
#include "platform/clock.h"

// Cameras made of files, for tests, servers and demonstrations: each file of a folder that
// PictureFile knows is a camera with the file's name, plugged in while the file is there.
class FileCameras final : public CameraSystem {
public:
    explicit FileCameras(std::string folder, const Clock& clock = Clock::System())
        : folder_(std::move(folder)), clock_(clock) {}

    std::vector<CameraInfo> Enumerate() override;
    std::unique_ptr<Camera> Open(const std::string& id) override;
    void Watch(std::function<void()> changed) override;

private:
    const std::string folder_;
    const Clock& clock_;
    std::unique_ptr<FolderWatch> watch_;
};
