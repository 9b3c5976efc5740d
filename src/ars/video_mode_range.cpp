#include "ars/video_mode_range.h"

#include <algorithm>

tVideoModeRange::tVideoModeRange(uint32_t codecType, tPictureSizeCheck takesSize)
    : table_(codecType, std::move(takesSize)), limits_(TableLimits()) {}

tVideoModeRange::Limits tVideoModeRange::TableLimits() const {
    const auto modes = table_.GetModes();
    if (modes.empty()) return {};
    return {modes.front().bitrate, modes.back().bitrate, modes.front().frameRate,
            modes.back().frameRate};
}

void tVideoModeRange::SetLimits(Limits limits) {
    const Limits table = TableLimits();
    const auto fit = [](auto value, auto low, auto high) {
        return value > low ? std::min(value, high) : low;  // also when it is no number
    };
    const auto rates = std::minmax({fit(limits.minimumRate, table.minimumRate, table.maximumRate),
                                    fit(limits.maximumRate, table.minimumRate, table.maximumRate)});
    const auto frameRates =
        std::minmax({fit(limits.minimumFrameRate, table.minimumFrameRate, table.maximumFrameRate),
                     fit(limits.maximumFrameRate, table.minimumFrameRate, table.maximumFrameRate)});
    limits_ = {rates.first, rates.second, frameRates.first, frameRates.second};
    fixed_ = true;
}

bool tVideoModeRange::SetImageSize(uint32_t width, uint32_t height) {
    if (!table_.SetImageSize(width, height)) return false;
    if (!fixed_) limits_ = TableLimits();
    return true;
}

bool tVideoModeRange::SetScalingEnabled(bool on) {
    const bool changed = scaling_ != on;
    scaling_ = on;
    return changed;
}

uint32_t tVideoModeRange::SearchDown(uint32_t from, uint32_t to, uint32_t bitrate) const {
    while (to > from && table_.GetModes()[to].bitrate > bitrate) --to;
    return to;
}

uint32_t tVideoModeRange::GetMinModeIndex() const {
    const auto modes = table_.GetModes();
    uint32_t index = 0;
    while (index + 1 < modes.size() && modes[index].bitrate < limits_.minimumRate) ++index;
    return index;
}

uint32_t tVideoModeRange::GetMaxModeIndex() const {
    const auto count = static_cast<uint32_t>(table_.GetModes().size());
    return count ? SearchDown(0, count - 1, limits_.maximumRate) : 0;
}

uint32_t tVideoModeRange::FindModeForBitrate(uint32_t bitrate) const {
    return SearchDown(GetMinModeIndex(), GetMaxModeIndex(), bitrate);
}

uint32_t tVideoModeRange::FindNextModeUp(uint32_t bitrate) const {
    const uint32_t index = FindModeForBitrate(bitrate);
    return index < GetMaxModeIndex() ? index + 1 : index;
}

uint32_t tVideoModeRange::FindNextModeDown(uint32_t bitrate) const {
    const uint32_t index = FindModeForBitrate(bitrate);
    return index > GetMinModeIndex() ? index - 1 : index;
}

bool tVideoModeRange::GetModeInfo(uint32_t index, tArsVideoMode& mode) const {
    if (index >= table_.GetModes().size()) return false;
    const tVideoMode& entry = table_.GetModes()[index];
    mode.codecType = table_.GetCodecType();
    mode.bitrate = entry.bitrate;
    mode.frameGroup = entry.frameGroup;
    mode.probe = 0;
    mode.frameRate =
        std::clamp(entry.frameRate, limits_.minimumFrameRate, limits_.maximumFrameRate);
    const bool tooSlow = entry.frameRate < limits_.minimumFrameRate;
    mode.areaScale = tooSlow && scaling_ ? entry.areaScale : 1.0f;
    return true;
}
