#include "ars/video_mode_range.h"

#include <algorithm>

tVideoModeRange::tVideoModeRange(uint32_t codecType, tPictureSizeCheck takesSize)
    : table_(codecType, std::move(takesSize)) {
    FitLimits();
}

void tVideoModeRange::SetLimits(const Limits& limits) {
    asked_ = limits;
    FitLimits();
}

void tVideoModeRange::FitLimits() {
    const auto modes = table_.GetModes();
    if (modes.empty()) return;
    const auto fit = [](auto value, auto low, auto high) {
        return value > low ? std::min(value, high) : low;  // also when it is no number
    };
    const auto fitRate = [&](uint32_t rate) {
        return fit(rate, modes.front().bitrate, modes.back().bitrate);
    };
    const auto fitFrameRate = [&](float rate) {
        return fit(rate, modes.front().frameRate, modes.back().frameRate);
    };
    const auto rates = std::minmax({fitRate(asked_.minimumRate), fitRate(asked_.maximumRate)});
    const auto frameRates =
        std::minmax({fitFrameRate(asked_.minimumFrameRate), fitFrameRate(asked_.maximumFrameRate)});
    limits_ = {rates.first, rates.second, frameRates.first, frameRates.second};
}

bool tVideoModeRange::SetImageSize(uint32_t width, uint32_t height) {
    if (!table_.SetImageSize(width, height)) return false;
    FitLimits();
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

float tVideoModeRange::LadderFrameRate(const tVideoMode& entry) const {
    return std::clamp(entry.frameRate, limits_.minimumFrameRate, limits_.maximumFrameRate);
}

float tVideoModeRange::GoodFrameRate(const tVideoMode& entry) const {
    if (good_.rate == 0) return 0;
    const float most = std::min(good_.frameRate, limits_.maximumFrameRate);
    const tVideoMode& lowest = table_.GetModes()[GetMinModeIndex()];
    if (entry.bitrate >= good_.rate || good_.rate <= lowest.bitrate) return most;
    const float least = LadderFrameRate(lowest);
    const float share = (static_cast<float>(entry.bitrate) - static_cast<float>(lowest.bitrate)) /
                        static_cast<float>(good_.rate - lowest.bitrate);
    return least + (most - least) * share;
}

bool tVideoModeRange::GetModeInfo(uint32_t index, tArsVideoMode& mode) const {
    if (index >= table_.GetModes().size()) return false;
    const tVideoMode& entry = table_.GetModes()[index];
    mode.codecType = table_.GetCodecType();
    mode.bitrate = entry.bitrate;
    mode.probe = 0;
    mode.frameRate = std::max(LadderFrameRate(entry), GoodFrameRate(entry));
    const bool tooSlow = entry.frameRate < limits_.minimumFrameRate;
    mode.areaScale = tooSlow && scaling_ ? entry.areaScale : 1.0f;
    return true;
}
