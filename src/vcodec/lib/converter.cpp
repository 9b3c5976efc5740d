#include "vcodec/lib/converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>

#include "image/colour_converters.h"

namespace {

// The pictures' common form calls both orders of the bytes RGB24.
uint32_t ImageFormat(tVcPixelFormat format) {
    switch (format) {
        case tVcPixelFormat::Yuv420p:
            return kI420;
        case tVcPixelFormat::Yuv422p:
            return kYuv422P;
        case tVcPixelFormat::Yuv444p:
            return kYuv444P;
        case tVcPixelFormat::Bgr24:
        case tVcPixelFormat::Rgb24:
            return kRgb24;
        case tVcPixelFormat::Rgb32:
            return kRgb32;
        case tVcPixelFormat::Rgb565:
            return kRgb565;
        case tVcPixelFormat::Rgb555:
            return kRgb555;
        case tVcPixelFormat::Gray:
            return kGrey8;
        case tVcPixelFormat::Yuyv422:
            return kYuy2;
        case tVcPixelFormat::Uyvy422:
            return kUyvy;
        default:
            return kInvalidImageFormat;
    }
}

// Our own colours are exact and faster. Null leaves the pair to FFmpeg.
tConvertStage FindStage(tVcPixelFormat to, tVcPixelFormat from) {
    if (to == from && ImageFormat(to) != kInvalidImageFormat) return CopyImage;
    if (from == tVcPixelFormat::Rgb24) {
        return to == tVcPixelFormat::Yuv420p ? ConvertRGB24SwapToI420 : nullptr;
    }
    if (to == tVcPixelFormat::Rgb24) {
        return from == tVcPixelFormat::Yuv420p ? ConvertI420ToRGB24Swap : nullptr;
    }
    return FindColorConverter(ImageFormat(from), ImageFormat(to));
}

tImageFormat DescribeImage(const tVcConverter::tSide& side, const int32_t* linesize) {
    return {uint32_t(side.width),
            uint32_t(side.height),
            ImageFormat(side.format),
            {uint32_t(linesize[0]), uint32_t(linesize[1]), uint32_t(linesize[2])}};
}

AVPixelFormat FfmpegFormat(tVcPixelFormat format) {
    switch (format) {
        case tVcPixelFormat::Yuv420p:
            return AV_PIX_FMT_YUV420P;
        case tVcPixelFormat::Yuv422p:
            return AV_PIX_FMT_YUV422P;
        case tVcPixelFormat::Yuv444p:
            return AV_PIX_FMT_YUV444P;
        case tVcPixelFormat::Yuv410p:
            return AV_PIX_FMT_YUV410P;
        case tVcPixelFormat::Yuv411p:
            return AV_PIX_FMT_YUV411P;
        case tVcPixelFormat::Bgr24:
            return AV_PIX_FMT_BGR24;
        case tVcPixelFormat::Rgb24:
            return AV_PIX_FMT_RGB24;
        case tVcPixelFormat::Rgb32:
            return AV_PIX_FMT_RGB32;
        case tVcPixelFormat::Rgb565:
            return AV_PIX_FMT_RGB565;
        case tVcPixelFormat::Rgb555:
            return AV_PIX_FMT_RGB555;
        case tVcPixelFormat::Gray:
            return AV_PIX_FMT_GRAY8;
        case tVcPixelFormat::Yuyv422:
            return AV_PIX_FMT_YUYV422;
        case tVcPixelFormat::Uyvy422:
            return AV_PIX_FMT_UYVY422;
        case tVcPixelFormat::Uyyvyy411:
            return AV_PIX_FMT_UYYVYY411;
    }
    return AV_PIX_FMT_NONE;
}

struct tFreeScaler {
    void operator()(SwsContext* context) const { sws_freeContext(context); }
};

}  // namespace

// One change of format or size, into a picture of its own.
class tVcConverter::tStep {
public:
    bool Init(const tSide& to, const tSide& from, const int32_t (*linesize)[3]) {
        const auto layout = vc_picture_layout(to.format, to.width, to.height, linesize);
        if (!layout || !vc_picture_layout(from.format, from.width, from.height)) return false;
        if (result_ && to == to_ && from == from_ && *layout == result_.layout) return true;
        to_ = to;
        from_ = from;
        scaler_.reset();
        const bool scales = to.width != from.width || to.height != from.height;
        stage_ = scales ? nullptr : FindStage(to.format, from.format);
        if (!stage_) scaler_.reset(MakeScaler(to, from));
        result_ = vc_picture_alloc(*layout);
        view_ = result_.View();
        return result_ && (stage_ || scaler_);
    }

    const tVcPicture* Run(const tVcPicture& source) {
        uint8_t* planes[4] = {};
        for (int i = 0; i < result_.layout.planes; ++i) planes[i] = result_.Plane(i);
        if (!stage_) {
            sws_scale(scaler_.get(), source.data, source.linesize, 0, from_.height, planes,
                      view_.linesize);
            return &view_;
        }
        const tPictureView in{DescribeImage(from_, source.linesize),
                              {source.data[0], source.data[1], source.data[2]}};
        const tImage out{DescribeImage(to_, view_.linesize), {planes[0], planes[1], planes[2]}};
        return stage_(in, out) ? &view_ : nullptr;
    }

private:
    static SwsContext* MakeScaler(const tSide& to, const tSide& from) {
        if (!sws_isSupportedInput(FfmpegFormat(from.format)) ||
            !sws_isSupportedOutput(FfmpegFormat(to.format))) {
            return nullptr;  // Uyyvyy411
        }
        return sws_getContext(
            from.width, from.height, FfmpegFormat(from.format), to.width, to.height,
            FfmpegFormat(to.format),
            SWS_BICUBIC | SWS_ACCURATE_RND | SWS_BITEXACT | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
            nullptr, nullptr, nullptr);
    }

    tSide to_, from_;
    tConvertStage stage_ = nullptr;
    std::unique_ptr<SwsContext, tFreeScaler> scaler_;  // for what has no stage
    tVcOwnedPicture result_;
    tVcPicture view_;
};

tVcConverter::tVcConverter() = default;
tVcConverter::~tVcConverter() = default;

bool tVcConverter::Init(const tSide& destination, const tSide& source,
                        const int32_t (*destination_linesize)[3]) {
    // Only Yuv420p is scaled: whatever else comes or goes is converted before or after.
    const bool is_planar = source.format == tVcPixelFormat::Yuv420p;
    const bool scales = source.width != destination.width || source.height != destination.height;
    const bool is_possible = !scales || is_planar || destination.format == tVcPixelFormat::Yuv420p;
    const tSide& size = is_planar ? destination : source;
    const tSide between{tVcPixelFormat::Yuv420p, size.width, size.height};
    const bool has_between = scales && between != source && between != destination;

    steps_.resize(!is_possible ? 0 : has_between ? 2 : 1);
    if (has_between && is_possible && !steps_[0].Init(between, source, nullptr)) steps_.clear();
    if (!steps_.empty() &&
        !steps_.back().Init(destination, has_between ? between : source, destination_linesize)) {
        steps_.clear();
    }
    return !steps_.empty();
}

const tVcPicture* tVcConverter::Run(const tVcPicture& source) {
    if (!source.data[0] || source.linesize[0] == 0) return nullptr;
    if (steps_.empty()) return nullptr;
    const tVcPicture* picture = &source;
    for (tStep& step : steps_) {
        if (picture) picture = step.Run(*picture);
    }
    return picture;
}
