#pragma once

#include <cstdint>
#include <limits>

#include "ars/ars_interface.h"
#include "ars/video_mode_table.h"

// The part of a codec's ladder that a client allows. Modes are found by bit rate, and known by
// their place in the table.
class tVideoModeRange {
public:
    struct Limits {
        uint32_t minimumRate = 0, maximumRate = std::numeric_limits<uint32_t>::max();  // bit/s
        float minimumFrameRate = 0, maximumFrameRate = std::numeric_limits<float>::max();
    };
    // Pictures that are known to be good so often at this rate.
    struct GoodPoint {
        uint32_t rate = 0;  // bit/s; 0: none is known
        float frameRate = 0;
    };

    tVideoModeRange(uint32_t codecType, tPictureSizeCheck takesSize);

    const tVideoModeTable& GetTable() const { return table_; }
    // As they were asked for, and for the present size: in order and within what the table has.
    const Limits& GetAskedLimits() const { return asked_; }
    const Limits& GetLimits() const { return limits_; }
    void SetLimits(const Limits& limits);
    // At this rate and above pictures come at least so often, below it ever more slowly.
    void SetGoodPoint(const GoodPoint& point) { good_ = point; }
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
    void FitLimits();
    float LadderFrameRate(const tVideoMode& entry) const;
    float GoodFrameRate(const tVideoMode& entry) const;

    tVideoModeTable table_;
    Limits asked_;
    Limits limits_{0, 0, 0, 0};
    GoodPoint good_;
    bool scaling_ = false;
};
