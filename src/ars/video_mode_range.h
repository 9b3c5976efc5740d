#pragma once

#include <cstdint>

#include "ars/ars_interface.h"
#include "ars/video_mode_table.h"

// The part of a codec's ladder that a client allows. Modes are found by bit rate, and known by
// their place in the table.
class tVideoModeRange {
public:
    struct Limits {
        uint32_t minimumRate = 0, maximumRate = 0;  // bit/s
        float minimumFrameRate = 0, maximumFrameRate = 0;
    };

    tVideoModeRange(uint32_t codecType, tPictureSizeCheck takesSize);

    const tVideoModeTable& GetTable() const { return table_; }
    const Limits& GetLimits() const { return limits_; }
    // Kept within what the table has, in order, and from then on through all picture sizes.
    void SetLimits(Limits limits);
    bool SetImageSize(uint32_t width, uint32_t height);

    // Whether modes that are too slow get a smaller picture. True when that is a change.
    bool SetScalingEnabled(bool on);

    uint32_t GetMinModeIndex() const;
    uint32_t GetMaxModeIndex() const;
    uint32_t FindModeForBitrate(uint32_t bitrate) const;  // the highest allowed that needs no more
    uint32_t FindNextModeUp(uint32_t bitrate) const;
    uint32_t FindNextModeDown(uint32_t bitrate) const;
    bool GetModeInfo(uint32_t index, tArsVideoMode& mode) const;

private:
    uint32_t SearchDown(uint32_t from, uint32_t to, uint32_t bitrate) const;
    Limits TableLimits() const;

    tVideoModeTable table_;
    Limits limits_;
    bool fixed_ = false;
    bool scaling_ = false;
};
