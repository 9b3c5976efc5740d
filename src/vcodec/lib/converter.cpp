#include "vcodec/lib/converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstring>

namespace {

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
        if (to != from) {
            scaler_.reset(sws_getContext(from.width, from.height, FfmpegFormat(from.format),
                                         to.width, to.height, FfmpegFormat(to.format),
                                         SWS_BICUBIC | SWS_ACCURATE_RND | SWS_BITEXACT |
                                             SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
                                         nullptr, nullptr, nullptr));
        }
        result_ = vc_picture_alloc(*layout);
        view_ = result_.View();
        return result_ && (scaler_ || to == from);
    }

    const tVcPicture& Run(const tVcPicture& source) {
        if (!scaler_) {
            Copy(source);
            return view_;
        }
        uint8_t* planes[4] = {};
        for (int i = 0; i < result_.layout.planes; ++i) planes[i] = result_.Plane(i);
        sws_scale(scaler_.get(), source.data, source.linesize, 0, from_.height, planes,
                  view_.linesize);
        return view_;
    }

private:
    void Copy(const tVcPicture& source) {
        const tVcLayout& layout = result_.layout;
        const tVcLayout tight = *vc_picture_layout(to_.format, to_.width, to_.height);
        for (int i = 0; i < layout.planes; ++i) {
            const size_t end = i + 1 < tight.planes ? tight.offset[i + 1] : tight.size;
            const size_t rows = (end - tight.offset[i]) / size_t(tight.linesize[i]);
            for (size_t y = 0; y < rows; ++y) {
                std::memcpy(result_.Plane(i) + y * size_t(layout.linesize[i]),
                            source.data[i] + ptrdiff_t(y) * source.linesize[i],
                            size_t(tight.linesize[i]));
            }
        }
    }

    tSide to_, from_;
    std::unique_ptr<SwsContext, tFreeScaler> scaler_;
    tVcOwnedPicture result_;
    tVcPicture view_;
};

tVcConverter::tVcConverter() = default;
tVcConverter::~tVcConverter() = default;

void tVcConverter::Release() {
    steps_.clear();
}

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
    const tVcPicture* picture = &source;
    for (tStep& step : steps_) picture = &step.Run(*picture);
    return steps_.empty() ? nullptr : picture;
}
