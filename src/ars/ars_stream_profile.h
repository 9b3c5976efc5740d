/*
 * Fits the video part of a mode to a range of picture modes, whose limits the setters change. The
 * other methods only read the range and alter the mode they are given.
 */
#pragma once

#include "ars/ars_profile.h"
#include "ars/video_mode_range.h"

// The modes of H.264 pictures, and a try of the next rate before it is taken.
class tArsStreamProfile final : public tiArsProfile {
public:
    explicit tArsStreamProfile(tPictureSizeCheck takesSize);

    void SetFrameRateRange(float minimum, float maximum);
    void SetGoodPoint(const tVideoModeRange::GoodPoint& point) { range_.SetGoodPoint(point); }
    bool SetImageSize(uint32_t width, uint32_t height) {
        return range_.SetImageSize(width, height);
    }
    bool SetScalingEnabled(bool on) { return range_.SetScalingEnabled(on); }

    bool IsVideo() const override { return true; }
    void SetRateRange(uint32_t minimum, uint32_t maximum) override;
    uint32_t BitrateOf(const tArsMode& mode) const override { return mode.video.bitrate; }
    // Looks the mode up again by its own bitrate: one handed out before a change of the limits
    // doesn't follow by itself.
    void Normalise(tArsMode& mode) const override;
    void SetRate(uint32_t rate, tArsMode& mode) const override;
    void SetBelowRate(uint32_t rate, tArsMode& mode) const override;
    bool RateUp(tArsMode& mode) const override;
    void BackTo(const tArsMode& saved, tArsMode& mode) const override;
    bool Step(int32_t steps, tArsMode& mode) const override;
    bool Scale(uint32_t numerator, uint32_t denominator, tArsMode& mode) const override;
    bool SetRateBelowAll(uint32_t rate, tArsMode& mode) const override;
    void Describe(const tArsMode& mode, std::span<char> text) const override;

private:
    // Touches nothing but mode.video, so the rest of the mode stays as the caller had it.
    void Use(uint32_t index, tArsMode& mode) const { range_.GetModeInfo(index, mode.video); }

    tVideoModeRange range_;
};
