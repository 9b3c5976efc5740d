/*
 * Looks up by codec and mode how much processor time an encoder takes; both public functions share
 * one search and differ in the column they pass.
 */
#include "base/video_codec_factors.h"

#include "base/codec_types.h"

namespace {

struct tFactors {
    uint32_t codecType;
    float low, high;
};

constexpr tFactors kFactors[] = {
    {CT_VIDEO_H261, 0.87f, 0.93f}, {CT_VIDEO_H263_RFC2190, 0.83f, 0.91f},
    {CT_VIDEO_H263, 0.83f, 0.91f}, {CT_VIDEO_MPEG4, 0.83f, 0.91f},
    {CT_VIDEO_H264, 0.75f, 0.80f}, {CT_VIDEO_H264_SVC, 0.75f, 0.82f},
};

double Find(uint32_t codecType, uint32_t mode, float tFactors::* factor) {
    // Comes before the search, so even an unknown codec gets 1.0 here, but 0.0 in mode 1.
    if (mode == 0) return 1.0;
    if (mode != 1) return 0.0;
    for (const tFactors& row : kFactors)
        if (row.codecType == codecType) return double{row.*factor};
    return 0.0;
}

}  // namespace

double GetVideoCodecFactorLow(uint32_t codecType, uint32_t mode) {
    return Find(codecType, mode, &tFactors::low);
}

double GetVideoCodecFactorHigh(uint32_t codecType, uint32_t mode) {
    return Find(codecType, mode, &tFactors::high);
}
