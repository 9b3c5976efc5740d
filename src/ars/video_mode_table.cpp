#include "ars/video_mode_table.h"

#include <cmath>

namespace {

constexpr uint32_t kWidth = 352;
constexpr uint32_t kHeight = 288;

}  // namespace

tVideoModeTable::tVideoModeTable(uint32_t codecType, tPictureSizeCheck takesSize)
    : traits_(GetVideoCodecTraits(codecType)),
      takesSize_(std::move(takesSize)),
      modes_(traits_.ladder.begin(), traits_.ladder.end()),
      width_(kWidth),
      height_(kHeight) {}

bool tVideoModeTable::SetImageSize(uint32_t width, uint32_t height) {
    if (width == width_ && height == height_) return true;
    if (!takesSize_ || !takesSize_(traits_.codecType, width, height)) return false;
    width_ = width;
    height_ = height;
    const double scale = std::sqrt(double(width) * height / (kWidth * kHeight));
    // From the ladder itself, so that changes don't add up.
    for (size_t i = 0; i < modes_.size(); ++i) {
        modes_[i].bitrate = static_cast<uint32_t>(traits_.ladder[i].bitrate * scale);
    }
    return true;
}
