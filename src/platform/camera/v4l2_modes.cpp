/*
 * Builds the list of modes from the driver's nested lists: formats, the sizes of each format, and
 * the intervals of each size. Each list is read by counting an index up until the driver refuses
 * it. Where a driver gives a range instead of single values, the usual ones within it are taken.
 * Formats that the table below doesn't know are left out.
 */
#include "platform/camera/v4l2_modes.h"

#include <algorithm>
#include <cerrno>
#include <limits>

namespace {

using Repack = V4l2Mode::Repack;

struct Format {
    uint32_t pixelFormat;
    uint32_t format;
    Repack repack = Repack::None;
};

// Several driver formats may lead to the same one of ours. BGR24 needs no repacking to become
// kRgb24: the bytes are the same under another name. The third value tells V4l2Camera how to
// rearrange each picture.
constexpr Format kFormats[] = {
    {V4L2_PIX_FMT_YUV420, kI420},
    {V4L2_PIX_FMT_BGR24, kRgb24},
    {V4L2_PIX_FMT_XBGR32, kRgb32},
    {V4L2_PIX_FMT_BGR32, kRgb32},
    {V4L2_PIX_FMT_RGB565, kRgb565},
    {V4L2_PIX_FMT_RGB555, kRgb555},
    {V4L2_PIX_FMT_XRGB555, kRgb555},
    {V4L2_PIX_FMT_YUYV, kYuy2},
    {V4L2_PIX_FMT_YVU420, kYv12},
    {V4L2_PIX_FMT_MJPEG, kMjpg},
    {V4L2_PIX_FMT_JPEG, kMjpg},
    {V4L2_PIX_FMT_UYVY, kYuy2, Repack::SwapBytes},
    {V4L2_PIX_FMT_NV12, kI420, Repack::SplitChroma},
};

const Format* FindFormat(uint32_t pixelFormat) {
    const auto* const found = std::ranges::find(kFormats, pixelFormat, &Format::pixelFormat);
    return found == std::end(kFormats) ? nullptr : found;
}

// Offered by drivers that leave the choice within a range.
constexpr v4l2_frmsize_discrete kUsualSizes[] = {
    {160, 120}, {176, 144}, {320, 240},  {352, 288},   {640, 360},
    {640, 480}, {800, 600}, {1280, 720}, {1920, 1080},
};
constexpr v4l2_fract kUsualIntervals[] = {{1, 60}, {1, 30}, {1, 25}, {1, 20},
                                          {1, 15}, {1, 10}, {1, 5}};

bool IsWithin(uint32_t value, uint32_t low, uint32_t high, uint32_t step) {
    // The step counts from the low end: with a low of 160 and a step of 32, 320 fits and 176
    // doesn't. A step of 0 is taken as 1, which also avoids a division by zero.
    return value >= low && value <= high && (value - low) % std::max(step, 1u) == 0;
}

std::vector<v4l2_frmsize_discrete> ReadSizes(const V4l2Calls& calls, int fd, uint32_t format) {
    std::vector<v4l2_frmsize_discrete> sizes;
    v4l2_frmsizeenum size{};
    size.pixel_format = format;
    for (; calls.Ask(fd, VIDIOC_ENUM_FRAMESIZES, &size); ++size.index) {
        if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            sizes.push_back(size.discrete);
            continue;
        }
        const v4l2_frmsize_stepwise& range = size.stepwise;
        std::ranges::copy_if(kUsualSizes, std::back_inserter(sizes), [&](const auto& usual) {
            return IsWithin(usual.width, range.min_width, range.max_width, range.step_width) &&
                   IsWithin(usual.height, range.min_height, range.max_height, range.step_height);
        });
        break;  // there is one range only
    }
    // Also empty when a range holds none of the usual sizes. If the present format gives no size
    // either, this pixel format gets no modes.
    if (!sizes.empty()) return sizes;
    // Some don't list the one size that they have.
    v4l2_format present{};
    present.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (calls.Ask(fd, VIDIOC_G_FMT, &present) && present.fmt.pix.width && present.fmt.pix.height)
        sizes.push_back({present.fmt.pix.width, present.fmt.pix.height});
    return sizes;
}

std::vector<v4l2_fract> ReadIntervals(const V4l2Calls& calls, int fd, uint32_t format,
                                      const v4l2_frmsize_discrete& size) {
    std::vector<v4l2_fract> intervals;
    v4l2_frmivalenum interval{};
    interval.pixel_format = format;
    interval.width = size.width;
    interval.height = size.height;
    for (; calls.Ask(fd, VIDIOC_ENUM_FRAMEINTERVALS, &interval); ++interval.index) {
        if (interval.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
            // Drops fractions that come to 0, which ToInterval uses for no interval.
            if (ToInterval(interval.discrete) > 0) intervals.push_back(interval.discrete);
            continue;
        }
        // Compared as whole intervals, without regard to the step. A range from 1/30 to 1/5 is
        // 333333 to 2000000 and takes all the usual ones except 1/60.
        const uint32_t shortest = ToInterval(interval.stepwise.min);
        const uint32_t longest = ToInterval(interval.stepwise.max);
        std::ranges::copy_if(
            kUsualIntervals, std::back_inserter(intervals), [&](const auto& usual) {
                return ToInterval(usual) >= shortest && ToInterval(usual) <= longest;
            });
        break;
    }
    // Many drivers have but one rate and don't tell it.
    if (intervals.empty()) intervals.push_back({1, 30});
    // Never empty, so each mode has an interval to choose.
    return intervals;
}

}  // namespace

// In units of 100 ns, rounded down: 1/30 gives 333333 and 1001/30000 gives 333666. The product
// needs 64 bits, as 1001 * 10'000'000 is already too much for 32. Longer times than the result can
// hold are cut to its maximum.
uint32_t ToInterval(const v4l2_fract& seconds) {
    if (seconds.denominator == 0) return 0;
    const uint64_t interval = uint64_t{seconds.numerator} * 10'000'000 / seconds.denominator;
    return static_cast<uint32_t>(
        std::min<uint64_t>(interval, std::numeric_limits<uint32_t>::max()));
}

bool HasOnlyUnknownFormats(const V4l2Calls& calls, int fd) {
    v4l2_fmtdesc description{};
    description.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for (; calls.Ask(fd, VIDIOC_ENUM_FMT, &description); ++description.index) {
        if (FindFormat(description.pixelformat)) return false;
    }
    // EINVAL means that the list was read to its end. After any other error, or with an empty
    // list, the answer is false, so a device isn't judged by half a list.
    return description.index > 0 && errno == EINVAL;  // the end of the list
}

std::vector<V4l2Mode> ReadV4l2Modes(const V4l2Calls& calls, int fd) {
    std::vector<V4l2Mode> modes;
    v4l2_fmtdesc description{};
    description.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for (; calls.Ask(fd, VIDIOC_ENUM_FMT, &description); ++description.index) {
        const uint32_t pixelFormat = description.pixelformat;
        const Format* const known = FindFormat(pixelFormat);
        if (!known) continue;
        for (const v4l2_frmsize_discrete& size : ReadSizes(calls, fd, pixelFormat)) {
            V4l2Mode mode{{known->format, size.width, size.height, {}},
                          pixelFormat,
                          known->repack,
                          ReadIntervals(calls, fd, pixelFormat, size)};
            // Keeps both lists in the same order, since V4l2Camera finds an interval in one and
            // takes the fraction from the other.
            std::ranges::transform(mode.intervals, std::back_inserter(mode.mode.intervals),
                                   ToInterval);
            modes.push_back(std::move(mode));
        }
    }
    // Modes that need no repacking come first, each group in the driver's order: UYVY, YUYV, NV12,
    // MJPEG becomes YUYV, MJPEG, UYVY, NV12. It must happen before the list is handed out, because
    // a mode is later known by its index.
    std::ranges::stable_partition(modes,
                                  [](const V4l2Mode& m) { return m.repack == Repack::None; });
    return modes;
}
