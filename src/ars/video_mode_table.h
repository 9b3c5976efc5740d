#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// One step of a video codec's ladder, for pictures of 352 x 288.
struct tVideoMode {
    uint32_t bitrate;
    float frameRate;
    uint32_t frameGroup;
    float areaScale;  // of the picture, where it must run faster than this
};

// Whether the codec takes pictures of exactly this size.
using tPictureSizeCheck = std::function<bool(uint32_t codecType, uint32_t width, uint32_t height)>;

// The modes of one video codec, lowest rate first. Larger pictures need more for each of them.
class tVideoModeTable {
public:
    static bool Exists(uint32_t codecType);  // only H.264 has one
    tVideoModeTable(uint32_t codecType, tPictureSizeCheck takesSize);

    uint32_t GetCodecType() const { return codecType_; }
    std::span<const tVideoMode> GetModes() const { return modes_; }
    bool CanProbe() const;  // the encoder can pad its stream, to try a higher rate
    bool SetImageSize(uint32_t width, uint32_t height);  // false: as before

private:
    const uint32_t codecType_;
    const tPictureSizeCheck takesSize_;
    std::vector<tVideoMode> modes_;
    uint32_t width_;
    uint32_t height_;
};
