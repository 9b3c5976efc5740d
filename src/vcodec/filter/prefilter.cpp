/*
 * Runs at most one filter over the luma of a picture before coding and copies its chroma, with the
 * result in the prefilter's own picture. Resizing and setting decide whether that picture exists,
 * and vc_prefilter_apply hands the input through when it doesn't. Sizes aren't compared there, so
 * the input must have the size given to vc_prefilter_resize. The result is also the memory of the
 * temporal hold, so nobody else may write to it between calls.
 */
#include "vcodec/filter/prefilter.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

constexpr int32_t kSmallestSide = 8;

bool IsOn(const tVcPrefilterSettings& settings) {
    return settings.line_average || settings.adaptive_blend || settings.smoothing ||
           settings.temporal_hold;
}

void Allocate(tVcPrefilter& prefilter) {
    prefilter.has_last = false;
    prefilter.work = {};
    if (!IsOn(prefilter.settings)) return;
    const auto layout =
        vc_picture_layout({uint32_t(prefilter.width), uint32_t(prefilter.height), kI420, {}});
    if (layout) prefilter.work = vc_picture_alloc(*layout);
}

// The samples above, at and below a row. Handed over by value: a compiler must reckon that samples
// written to memory change the pointers there, and then takes them one at a time.
struct tRows {
    const uint8_t *above, *here, *below;
};

void LineAverage(tRows rows, uint8_t* out, int32_t width) {
    for (int32_t x = 0; x < width; ++x) out[x] = uint8_t((rows.here[x] + rows.below[x] + 1) >> 1);
}

// From the sample itself, where its neighbours lie on the same line, to (1, 2, 1) / 4 on a comb.
void AdaptiveBlend(tRows rows, uint8_t* out, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        // comb runs from 0, which gives the sample back, to 32, the full blend. For 100 between
        // two of 110 it is 20, and the result is (420 * 20 + 200 * 24 + 64) >> 7 = 103, where the
        // full blend would give 105.
        const int twice = 2 * rows.here[x], sum = rows.above[x] + rows.below[x];
        const int comb = std::min(std::abs(twice - sum), 32);
        out[x] = uint8_t(((sum + twice) * comb + twice * (64 - 2 * comb) + 64) >> 7);
    }
}

void Smooth(tRows rows, uint8_t* out, int32_t width) {
    out[0] = rows.here[0];
    for (int32_t x = 1; x < width - 1; ++x) {
        out[x] = uint8_t((4 * rows.here[x] + rows.above[x] + rows.below[x] + rows.here[x - 1] +
                          rows.here[x + 1] + 4) >>
                         3);
    }
    out[width - 1] = rows.here[width - 1];
}

// On entry `out` holds the last result. As the comparison is with that and not with the last
// input, slow drift isn't lost: from 100, inputs of 101 to 103 stay 100 and 104 passes.
void Hold(const uint8_t* in, uint8_t* out, int32_t width) {
    constexpr int kNoise = 4;
    for (int32_t x = 0; x < width; ++x)
        out[x] = std::abs(in[x] - out[x]) >= kNoise ? in[x] : out[x];
}

void FilterLuma(tVcPrefilter& prefilter, const tPictureView& input) {
    const tVcPrefilterSettings& on = prefilter.settings;
    // The filters exclude each other in this order: line average, blend, smoothing, hold. A hold
    // without an earlier result becomes a plain copy, which gives the next call something to
    // compare with.
    const bool averages = on.line_average, blends = !averages && on.adaptive_blend;
    const bool holds = !averages && !blends && !on.smoothing && prefilter.has_last;
    const bool copies = !averages && !blends && !on.smoothing && !holds;
    const int32_t width = prefilter.width, last = prefilter.height - 1;

    const auto row = [&](int32_t y) { return input.plane[0] + ptrdiff_t(y) * input.stride[0]; };
    for (int32_t y = 0; y <= last; ++y) {
        uint8_t* out = prefilter.work.plane[0] + ptrdiff_t(y) * width;
        if (holds) {
            Hold(row(y), out, width);
        } else if (copies || y == last || (y == 0 && !averages)) {
            // The last row has none below it and the first none above, which only the line average
            // can do without.
            std::memcpy(out, row(y), size_t(width));
        } else {
            const tRows rows{row(std::max(y - 1, 0)), row(y), row(y + 1)};
            (averages ? LineAverage : blends ? AdaptiveBlend : Smooth)(rows, out, width);
        }
    }
}

void CopyChroma(tVcPrefilter& prefilter, const tPictureView& input) {
    const int32_t width = vc_chroma_size(prefilter.width), rows = vc_chroma_size(prefilter.height);
    for (int plane = 1; plane < 3; ++plane) {
        for (int32_t y = 0; y < rows; ++y) {
            std::memcpy(prefilter.work.plane[plane] + ptrdiff_t(y) * width,
                        input.plane[plane] + ptrdiff_t(y) * input.stride[plane], size_t(width));
        }
    }
}

}  // namespace

void vc_prefilter_resize(tVcPrefilter& prefilter, int32_t width, int32_t height) {
    if (width == prefilter.width && height == prefilter.height) return;
    prefilter.width = width;
    prefilter.height = height;
    Allocate(prefilter);
}

void vc_prefilter_set(tVcPrefilter& prefilter, const tVcPrefilterSettings& settings) {
    const bool was_on = IsOn(prefilter.settings);
    prefilter.settings = settings;
    // Between two settings that are both on, the picture and has_last stay, so a hold may go on
    // from another filter's result.
    if (IsOn(settings) != was_on) Allocate(prefilter);
}

std::optional<tPictureView> vc_prefilter_apply(tVcPrefilter& prefilter, const tPictureView& input) {
    if (!prefilter.work) return input;  // none is on, or there was no memory
    if (prefilter.width < kSmallestSide || prefilter.height < kSmallestSide) return {};
    if (prefilter.settings.line_average && prefilter.width % 4 != 0) return {};

    FilterLuma(prefilter, input);
    CopyChroma(prefilter, input);
    prefilter.has_last = true;
    return prefilter.work.View();
}
