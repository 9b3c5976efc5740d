/*
 * Finds the mode in the range that fits a rate and writes it into the caller's tArsMode. Only the
 * range and its limits are kept here; how far a rise has got stands in mode.video.probe, so the
 * caller has to hand back the same mode. SetRateBelowAll alone leaves the table of modes and thins
 * out the lowest one.
 */
#include "ars/ars_stream_profile.h"

#include <algorithm>

#include "base/codec_types.h"
#include "base/text.h"

tArsStreamProfile::tArsStreamProfile(tPictureSizeCheck takesSize)
    : range_(CT_VIDEO_H264, std::move(takesSize)) {}

// Starts from the limits as asked, so that the frame rate limits set separately survive.
void tArsStreamProfile::SetRateRange(uint32_t minimum, uint32_t maximum) {
    tVideoModeRange::Limits limits = range_.GetAskedLimits();
    limits.minimumRate = minimum;
    limits.maximumRate = maximum;
    range_.SetLimits(limits);
}

void tArsStreamProfile::SetFrameRateRange(float minimum, float maximum) {
    tVideoModeRange::Limits limits = range_.GetAskedLimits();
    limits.minimumFrameRate = minimum;
    limits.maximumFrameRate = maximum;
    range_.SetLimits(limits);
}

void tArsStreamProfile::Normalise(tArsMode& mode) const {
    SetRate(mode.video.bitrate, mode);
}

void tArsStreamProfile::SetRate(uint32_t rate, tArsMode& mode) const {
    Use(range_.FindModeForBitrate(rate), mode);
}

void tArsStreamProfile::SetBelowRate(uint32_t rate, tArsMode& mode) const {
    Use(range_.FindNextModeDown(rate), mode);
}

// Where a probe is possible a rise takes two calls: the first only sets the probe and keeps the
// rate, the second clears it and takes the higher mode. Without a higher mode the probe is cleared
// as well.
bool tArsStreamProfile::RateUp(tArsMode& mode) const {
    tArsVideoMode& video = mode.video;
    const bool probed = video.probe != 0;
    video.probe = 0;
    tArsMode higher = mode;
    Use(range_.FindNextModeUp(video.bitrate), higher);
    if (higher.video.bitrate <= video.bitrate) return false;
    if (!probed && range_.GetTable().CanProbe() && video.bitrate != 0) {
        const uint64_t difference = higher.video.bitrate - video.bitrate;
        // Twice the step in percent of the present rate, but at least 10: from 500000 to 600000 it
        // is 100000 * 200 / 500000 = 40.
        video.probe =
            static_cast<uint32_t>(std::max<uint64_t>(10, difference * 200 / video.bitrate));
    } else {
        mode = higher;
    }
    return true;
}

// From above the saved mode it goes only to the next one down, otherwise straight to the saved
// one.
void tArsStreamProfile::BackTo(const tArsMode& saved, tArsMode& mode) const {
    const uint32_t before = range_.FindModeForBitrate(saved.video.bitrate);
    const bool higher = range_.FindModeForBitrate(mode.video.bitrate) > before;
    Use(higher ? range_.FindNextModeDown(mode.video.bitrate) : before, mode);
}

bool tArsStreamProfile::Step(int32_t steps, tArsMode& mode) const {
    const uint32_t index = range_.FindModeForBitrate(mode.video.bitrate);
    // 64 bits keep index + steps from wrapping below zero; the inner max keeps the bounds in
    // order, as std::clamp demands.
    const auto target = static_cast<uint32_t>(
        std::clamp<int64_t>(int64_t{index} + steps, range_.GetMinModeIndex(),
                            std::max(range_.GetMinModeIndex(), range_.GetMaxModeIndex())));
    if (target == index) return false;
    tArsMode next = mode;
    Use(target, next);
    if (mode.video.fecData != 0) {
        const double rate = next.video.bitrate;
        // Parity comes on top, with 15% to spare: 1000000 with 2 parity for 10 data packets makes
        // 1380000, refused under a maximum of 1300000.
        const double all = (rate + rate * mode.video.fecParity / mode.video.fecData) * 1.15;
        if (all > range_.GetLimits().maximumRate) return false;
    }
    mode = next;
    return true;
}

bool tArsStreamProfile::Scale(uint32_t numerator, uint32_t denominator, tArsMode& mode) const {
    if (numerator == denominator || denominator == 0) return false;
    const uint32_t bitrate = mode.video.bitrate;
    const uint32_t index = range_.FindModeForBitrate(bitrate);
    const uint64_t wanted = uint64_t{bitrate} * numerator / denominator;
    uint32_t target =
        range_.FindModeForBitrate(static_cast<uint32_t>(std::min<uint64_t>(wanted, 0xFFFFFFFF)));
    // At least one mode, where there is one.
    target = numerator < denominator ? std::min(target, range_.FindNextModeDown(bitrate))
                                     : std::max(target, range_.FindNextModeUp(bitrate));
    if (target == index) return false;
    Use(target, mode);
    return true;
}

bool tArsStreamProfile::SetRateBelowAll(uint32_t rate, tArsMode& mode) const {
    // Reports should still tell of the line; where it takes nothing, single pictures try it.
    const float slowest = rate == 0 ? 0.1f : 0.4f;
    tArsMode lowest = mode;
    Use(range_.GetMinModeIndex(), lowest);
    // A lowest bitrate of 0 ends here too, before it could divide.
    if (rate >= lowest.video.bitrate || lowest.video.frameRate <= slowest) return false;
    mode = lowest;
    tArsVideoMode& video = mode.video;
    // With a lowest mode of 100000 at 5 pictures a second, 20000 gives a share of 0.2 and 1
    // picture; 4000 is held at 0.08, thus 8000 and 0.4 pictures.
    const float share = std::max(static_cast<float>(rate) / static_cast<float>(video.bitrate),
                                 slowest / video.frameRate);
    video.bitrate = static_cast<uint32_t>(static_cast<float>(video.bitrate) * share);
    video.frameRate *= share;
    return true;
}

void tArsStreamProfile::Describe(const tArsMode& mode, std::span<char> text) const {
    const tArsVideoMode& video = mode.video;
    SafeSprintf(text.data(), text.size(), "Codec: %s, Rate: %u, FrameRate: %f, Redundancy: %u%%",
                GetCodecTypeName(video.codecType), video.bitrate, double{video.frameRate},
                video.probe);
}
