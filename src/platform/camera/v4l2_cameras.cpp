#include "platform/camera/v4l2_cameras.h"

#include <fcntl.h>
#include <linux/videodev2.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "platform/camera/folder_list.h"
#include "platform/camera/v4l2_camera.h"
#include "platform/camera/v4l2_modes.h"

namespace {

namespace fs = std::filesystem;

std::vector<std::string> ListInOrder(const std::string& folder) {
    std::vector<std::string> paths = ListFolder(folder);
    // video10 after video9
    std::ranges::sort(paths, {},
                      [](const std::string& path) { return std::pair(path.size(), path); });
    return paths;
}

uint32_t GetAbilities(const v4l2_capability& answer) {
    return answer.capabilities & V4L2_CAP_DEVICE_CAPS ? answer.device_caps : answer.capabilities;
}

// One camera may have further nodes, for what isn't pictures.
std::optional<std::string> GetCameraName(const v4l2_capability& answer) {
    constexpr uint32_t kNeeded = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    if ((GetAbilities(answer) & kNeeded) != kNeeded) return std::nullopt;
    const char* const name = reinterpret_cast<const char*>(answer.card);
    return std::string(name, strnlen(name, sizeof answer.card));
}

}  // namespace

std::vector<CameraInfo> V4l2Cameras::Enumerate() {
    std::vector<CameraInfo> found;
    for (const std::string& path : ListInOrder(devices_)) {
        if (!fs::path(path).filename().string().starts_with("video")) continue;
        const Node* const node = AskNode(path);
        if (node && node->camera) found.push_back({FindStableName(path), *node->camera});
    }
    return found;
}

// Opening a node wakes the camera, so each is asked once: again only when it is new or its rights
// have changed. Only a virtual one is asked each time, since nothing tells when its program starts.
const V4l2Cameras::Node* V4l2Cameras::AskNode(const std::string& path) {
    struct stat state;
    if (stat(path.c_str(), &state) != 0) return nullptr;
    const auto known = known_.find(path);
    const bool wasVirtual = known != known_.end() && known->second.isVirtual;
    if (known != known_.end() && !wasVirtual && known->second.number == state.st_ino &&
        known->second.changed.tv_sec == state.st_ctim.tv_sec &&
        known->second.changed.tv_nsec == state.st_ctim.tv_nsec)
        return &known->second;

    // Only for reading: our own watch reports whoever could have written.
    const int fd = calls_.open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (fd < 0) return nullptr;
    v4l2_capability answer{};
    calls_.Ask(fd, VIDIOC_QUERYCAP, &answer);
    std::optional<std::string> camera = GetCameraName(answer);
    // Laptops that know their user's face list an infrared camera too, often first and under the
    // same name.
    if (camera && HasOnlyUnknownFormats(calls_, fd)) camera.reset();
    calls_.close(fd);
    Node node{state.st_ino, state.st_ctim, std::move(camera),
              wasVirtual || GetAbilities(answer) & V4L2_CAP_VIDEO_OUTPUT};
    return &(known_[path] = std::move(node));
}

// The link that names the socket; the number of a node changes when cameras are plugged about.
std::string V4l2Cameras::FindStableName(const std::string& path) const {
    std::error_code error;
    const fs::path node = fs::canonical(path, error);
    for (const std::string& link : ListInOrder(devices_ + "/v4l/by-path")) {
        if (fs::canonical(link, error) == node && !error) return link;
    }
    return path;
}

std::unique_ptr<Camera> V4l2Cameras::Open(const std::string& id) {
    const int fd = calls_.open(id.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    return fd < 0 ? nullptr : std::make_unique<V4l2Camera>(calls_, fd);
}

void V4l2Cameras::Watch(std::function<void()> changed) {
    watch_ = std::make_unique<FolderWatch>(devices_, "video", std::move(changed));
}
