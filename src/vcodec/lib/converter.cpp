/*
 * Converts and scales pictures in a chain of one or two steps. tVcConverter::Init plans the chain
 * and sets up its steps, each of which uses either a direct colour conversion or an FFmpeg scaler
 * and owns the picture it writes to. Run passes the source's view through them, the second step
 * reading the result of the first. After a failed Init the chain is empty and Run returns nothing.
 */
#include "vcodec/lib/converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>

#include "image/colour_converters.h"

namespace {

// Our own colours are exact and faster. Null leaves the pair to FFmpeg.
tConvertStage FindStage(uint32_t to, uint32_t from) {
    if (to == from) return CopyImage;
    if (from == kRgb24X) return to == kI420 ? ConvertRGB24SwapToI420 : nullptr;
    if (to == kRgb24X) return from == kI420 ? ConvertI420ToRGB24Swap : nullptr;
    // FfmpegFormat has no entry for this format, so null here means that there is no way at all.
    if (from == kUyyvyy) return to == kI420 ? ConvertUyyvyyToI420 : nullptr;
    if (to == kUyyvyy) return from == kI420 ? ConvertI420ToUyyvyy : nullptr;
    // FindColorConverter takes the source first, the other way round from this function.
    return FindColorConverter(from, to);
}

AVPixelFormat FfmpegFormat(uint32_t format) {
    switch (format) {
        case kI420:
            return AV_PIX_FMT_YUV420P;
        case kYuv422P:
            return AV_PIX_FMT_YUV422P;
        case kYuv444P:
            return AV_PIX_FMT_YUV444P;
        case kYuv410P:
            return AV_PIX_FMT_YUV410P;
        case kYuv411P:
            return AV_PIX_FMT_YUV411P;
        case kRgb24X:
            return AV_PIX_FMT_RGB24;
        case kRgb24:
            // FFmpeg names these by the order of bytes in memory, so kRgb24 has blue first and
            // kRgb24X red.
            return AV_PIX_FMT_BGR24;
        case kRgb32:
            return AV_PIX_FMT_RGB32;
        case kRgb565:
            return AV_PIX_FMT_RGB565;
        case kRgb555:
            return AV_PIX_FMT_RGB555;
        case kGrey8:
            return AV_PIX_FMT_GRAY8;
        case kYuy2:
            return AV_PIX_FMT_YUYV422;
        case kUyvy:
            return AV_PIX_FMT_UYVY422;
        default:
            return AV_PIX_FMT_NONE;
    }
}

bool HaveSameSize(const tImageFormat& a, const tImageFormat& b) {
    return a.width == b.width && a.height == b.height;
}

struct tFreeScaler {
    void operator()(SwsContext* context) const { sws_freeContext(context); }
};

}  // namespace

// One change of format or size, into a picture of its own.
class tVcConverter::tStep {
public:
    bool Init(const tImageFormat& to, const tImageFormat& from) {
        const auto layout = vc_picture_layout(to);
        if (!layout || !vc_picture_layout(from)) return false;
        // Keeps the scaler and the memory when nothing has changed. This relies on tVcConverter
        // throwing away a step whose Init failed, since from_ and result_ are set even when
        // neither a stage nor a scaler was found.
        if (result_ && from == from_ && *layout == result_) return true;
        from_ = from;
        scaler_.reset();
        stage_ = HaveSameSize(to, from) ? FindStage(to.format, from.format) : nullptr;
        if (!stage_) scaler_.reset(MakeScaler(to, from));
        result_ = vc_picture_alloc(*layout);
        return result_ && (stage_ || scaler_);
    }

    std::optional<tPictureView> Run(const tPictureView& source) {
        // Strides aren't compared, because each picture brings its own.
        const bool is_expected = HaveSameSize(source, from_) && source.format == from_.format;
        if (!is_expected || !IsWholePicture(source)) return {};
        if (stage_) return stage_(source, result_) ? std::optional(result_.View()) : std::nullopt;
        const uint8_t* in[4] = {};
        uint8_t* out[4] = {};
        int in_rows[4] = {}, out_rows[4] = {};
        std::ranges::copy(source.plane, in);
        std::ranges::copy(source.stride, in_rows);
        std::ranges::copy(result_.plane, out);
        std::ranges::copy(result_.stride, out_rows);
        sws_scale(scaler_.get(), in, in_rows, 0, int(from_.height), out, out_rows);
        return result_.View();
    }

private:
    static SwsContext* MakeScaler(const tImageFormat& to, const tImageFormat& from) {
        const AVPixelFormat in = FfmpegFormat(from.format), out = FfmpegFormat(to.format);
        if (in == AV_PIX_FMT_NONE || out == AV_PIX_FMT_NONE) return nullptr;
        // SWS_ACCURATE_RND and SWS_BITEXACT give up some speed for results that don't vary with
        // the processor's vector code.
        return sws_getContext(
            int(from.width), int(from.height), in, int(to.width), int(to.height), out,
            SWS_BICUBIC | SWS_ACCURATE_RND | SWS_BITEXACT | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
            nullptr, nullptr, nullptr);
    }

    tImageFormat from_;
    tConvertStage stage_ = nullptr;
    std::unique_ptr<SwsContext, tFreeScaler> scaler_;  // for what has no stage
    tVcOwnedPicture result_;
};

// Defined here because the vector can't be destroyed where tStep is still incomplete, as it is in
// the header.
tVcConverter::tVcConverter() = default;
tVcConverter::~tVcConverter() = default;

bool tVcConverter::Init(const tImageFormat& destination, const tImageFormat& from) {
    // Drops the strides, so that a source with other row lengths doesn't force a new setup.
    const tImageFormat source{from.width, from.height, from.format, {}};
    // Only I420 is scaled: whatever else comes or goes is converted before or after.
    const bool is_planar = source.format == kI420, scales = !HaveSameSize(source, destination);
    const bool is_possible = !scales || is_planar || destination.format == kI420;
    const bool has_between = scales && !(is_planar && destination.format == kI420);
    // The picture between gets the size at which only I420 is scaled. RGB at 640x480 to I420 at
    // 320x240 is converted at 640x480 and then scaled; the opposite direction scales first and
    // converts at the destination's size.
    const tImageFormat& size = is_planar ? destination : source;
    const tImageFormat between{size.width, size.height, kI420, {}};

    // Resizing instead of rebuilding keeps existing steps, so their Init can reuse what still
    // fits.
    steps_.resize(!is_possible ? 0 : has_between ? 2 : 1);
    if (has_between && is_possible && !steps_[0].Init(between, source)) steps_.clear();
    if (!steps_.empty() && !steps_.back().Init(destination, has_between ? between : source)) {
        steps_.clear();
    }
    return !steps_.empty();
}

std::optional<tPictureView> tVcConverter::Run(const tPictureView& source) {
    if (steps_.empty()) return {};
    std::optional<tPictureView> picture = source;
    for (tStep& step : steps_) {
        if (picture) picture = step.Run(*picture);
    }
    return picture;
}
