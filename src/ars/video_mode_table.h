#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/video_codec_traits.h"

// Whether the codec takes pictures of exactly this size.
using tPictureSizeCheck = std::function<bool(uint32_t codecType, uint32_t width, uint32_t height)>;

// The modes of one video codec, lowest rate first. Larger pictures need more for each of them.
class tVideoModeTable {
public:
    tVideoModeTable(uint32_t codecType, tPictureSizeCheck takesSize);

    uint32_t GetCodecType() const { return traits_.codecType; }
    std::span<const tVideoMode> GetModes() const { return modes_; }
    bool CanProbe() const { return traits_.canProbe; }
    bool SetImageSize(uint32_t width, uint32_t height);  // false: as before

private:
    const tVideoCodecTraits& traits_;
    const tPictureSizeCheck takesSize_;
    std::vector<tVideoMode> modes_;
    uint32_t width_;
    uint32_t height_;
};
