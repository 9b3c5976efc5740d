#pragma once

#include <sys/stat.h>

#include <map>
#include <optional>

#include "platform/camera/camera.h"
#include "platform/camera/folder_watch.h"
#include "platform/camera/v4l2_calls.h"

// The cameras that the kernel has drivers for.
class V4l2Cameras final : public CameraSystem {
public:
    explicit V4l2Cameras(std::string devices = "/dev", const V4l2Calls& calls = V4l2Calls::System())
        : devices_(std::move(devices)), calls_(calls) {}

    std::vector<CameraInfo> Enumerate() override;
    std::unique_ptr<Camera> Open(const std::string& id) override;
    void Watch(std::function<void()> changed) override;

private:
    // What a node said when it was asked.
    struct Node {
        ino_t number;
        timespec changed;
        std::optional<std::string> camera;  // its name; none for other devices
        bool isVirtual = false;             // a program draws its pictures, or will
    };

    const Node* AskNode(const std::string& path);
    std::string FindStableName(const std::string& path) const;

    const std::string devices_;
    const V4l2Calls& calls_;
    std::map<std::string, Node> known_;
    std::unique_ptr<FolderWatch> watch_;
};
