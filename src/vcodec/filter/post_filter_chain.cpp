/*
 * Runs a decoded picture through the filters that are switched on, without writing to that
 * picture. Set stores the settings and builds the sample tables. Run provides the memory, turns
 * quantisers into strengths and passes a view from stage to stage: smoothing over time,
 * adjustment, deblocking and deringing, and last the flip or mirror. The first stage before the
 * turn writes to work_[0] and later ones go on there in place, while turning needs a picture of
 * its own.
 */
#include "vcodec/filter/post_filter_chain.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace {

// The filters think in steps between levels; a quantiser's number doubles them with every six.
const std::array<uint8_t, 52>& HalfSteps() {
    static const auto steps = [] {
        std::array<uint8_t, 52> all{};
        for (int qp = 0; qp < 52; ++qp) {
            // Half of 2^((qp - 4) / 6), rounded: 28 gives 8 and 51 gives 114, so all fit a byte,
            // while those below 4 give 0.
            all[size_t(qp)] = uint8_t(std::lround(std::exp2((qp - 4) / 6.0) / 2));
        }
        return all;
    }();
    return steps;
}

uint8_t ToSample(int value) {
    return uint8_t(std::clamp(value, 0, 255));
}

// 256 leaves the distance from the middle as it is.
int Amplify(int value, int gain) {
    // A gain of 256 needs its own branch: the division truncates towards zero, so a value of 100
    // would come out as 101.
    return gain == 256 ? value : (gain * (value - 128) + 128) / 256 + 128;
}

}  // namespace

void tPostFilterChain::Set(const tVcPostfilterSettings& settings) {
    const int work_pictures = WorkPictures();
    const bool was_smoothing = settings_.temporal_smoothing;
    settings_ = settings;
    settings_.brightness = std::clamp(settings.brightness, -256, 256);
    settings_.contrast = std::clamp(settings.contrast, 0, 512);
    settings_.saturation = std::clamp(settings.saturation, 0, 512);
    for (int i = 0; i < 256; ++i) {
        luma_[size_t(i)] = ToSample(Amplify(i + settings_.brightness, settings_.contrast));
        chroma_[size_t(i)] = ToSample(Amplify(i, settings_.saturation));
    }
    // last_ isn't updated while the smoothing is off, so its samples are too old once it comes on.
    // A changed number of work pictures drops them too.
    if (WorkPictures() != work_pictures || !was_smoothing) has_last_ = false;
}

bool tPostFilterChain::NeedsQuantisers() const {
    return settings_.deblocking || settings_.deringing || settings_.temporal_smoothing;
}

// Most filters work in place once the first one has made a copy; turning the picture doesn't.
int tPostFilterChain::WorkPictures() const {
    const bool turns = settings_.flip || settings_.mirror;
    return (NeedsQuantisers() || settings_.adjustment) + turns;
}

// Takes the memory that the filters need now. False without it.
bool tPostFilterChain::Resize(int32_t width, int32_t height) {
    // Pictures of another size are of no use, and neither is the history. At the same size only
    // what is still absent gets allocated, so after a failure the next call tries again.
    if (width != width_ || height != height_) {
        work_ = {};
        last_ = {};
        has_last_ = false;
        width_ = width;
        height_ = height;
    }
    const auto layout = vc_picture_layout({uint32_t(width), uint32_t(height), kI420, {}});
    if (!layout) return false;
    const auto provide = [&](tVcOwnedPicture& picture) {
        if (!picture) picture = vc_picture_alloc(*layout);
        return bool(picture);
    };
    for (int i = 0; i < WorkPictures(); ++i) {
        if (!provide(work_[size_t(i)])) return false;
    }
    return !settings_.temporal_smoothing || provide(last_);
}

void tPostFilterChain::TakeQuantisers(std::span<const uint8_t> quantisers, int32_t stride) {
    const auto& steps = HalfSteps();
    const size_t macroblocks = size_t(stride) * size_t((height_ + 15) / 16);
    // Macroblocks without a quantiser keep the strength 0. The view in quantisers_ is set last,
    // since assign may move the memory it points to.
    strengths_.assign(macroblocks, 0);
    const size_t known = std::min(macroblocks, quantisers.size());
    for (size_t i = 0; i < known; ++i) strengths_[i] = steps[std::min<size_t>(quantisers[i], 51)];
    quantisers_ = {strengths_, stride};
}

// Calls function(plane, width, height).
template <class Function>
void tPostFilterChain::ForEachPlane(Function&& function) const {
    function(0, width_, height_);
    for (int i = 1; i < 3; ++i) function(i, vc_chroma_size(width_), vc_chroma_size(height_));
}

tPictureView tPostFilterChain::Run(const tPictureView& picture, std::span<const uint8_t> quantisers,
                                   int32_t stride) {
    if (!IsOn() || !Resize(int32_t(picture.width), int32_t(picture.height))) return picture;
    TakeQuantisers(quantisers, stride);
    tVcOwnedPicture& work = work_[0];
    tPictureView result = picture;

    if (settings_.temporal_smoothing) {
        SmoothOverTime(result);
        result = work.View();
    }
    if (settings_.adjustment) {
        Adjust(result);
        result = work.View();
    }
    if (settings_.deblocking || settings_.deringing) {
        ForEachPlane([&](int i, int32_t columns, int32_t rows) {
            const tFilterPlane plane{work.plane[size_t(i)], int32_t(work.stride[size_t(i)]),
                                     columns, rows, i};
            for (int y = 0; result.plane[i] != plane.data && y < rows; ++y) {
                std::memcpy(plane.At(0, y), result.plane[i] + ptrdiff_t(y) * result.stride[i],
                            size_t(columns));
            }
            if (settings_.deblocking) pf_deblock_plane(plane, quantisers_);
            if (settings_.deringing) pf_dering_plane(plane, quantisers_);
        });
        result = work.View();
    }
    if (settings_.flip || settings_.mirror) {
        // With turning alone this is work_[0], otherwise work_[1], so it never is the picture that
        // Flip reads.
        tVcOwnedPicture& turned = work_[size_t(WorkPictures() - 1)];
        Flip(result, turned);
        result = turned.View();
    }
    return result;
}

// Differences below the quantiser's step are noise.
void tPostFilterChain::SmoothOverTime(const tPictureView& from) {
    // Twice the half step is the whole step, and the first macroblock's counts for the whole
    // picture. Without a last picture the limit of 0 lets every sample through and the pass just
    // fills last_. With a strength of 8, 100 after 110 becomes 105, while 130 after 110 stays.
    const int most = has_last_ ? 2 * strengths_[0] : 0;
    ForEachPlane([&](int i, int32_t columns, int32_t rows) {
        for (int y = 0; y < rows; ++y) {
            const uint8_t* in = from.plane[i] + ptrdiff_t(y) * from.stride[i];
            uint8_t* last = last_.plane[i] + ptrdiff_t(y) * last_.stride[i];
            uint8_t* out = work_[0].plane[i] + ptrdiff_t(y) * work_[0].stride[i];
            for (int x = 0; x < columns; ++x) {
                const int now = in[x], before = last[x];
                out[x] = uint8_t(std::abs(now - before) < most ? (now + before + 1) >> 1 : now);
                // The unfiltered sample is kept, so a result mixes two pictures at most and no
                // trail builds up.
                last[x] = uint8_t(now);
            }
        }
    });
    has_last_ = true;
}

void tPostFilterChain::Adjust(const tPictureView& from) {
    tVcOwnedPicture& to = work_[0];
    const bool is_in_place = from.plane[0] == to.plane[0];
    ForEachPlane([&](int i, int32_t columns, int32_t rows) {
        if (i > 0 && is_in_place) return;  // behind another filter the colours stay
        const auto& table = i == 0 ? luma_ : chroma_;
        for (int y = 0; y < rows; ++y) {
            const uint8_t* in = from.plane[i] + ptrdiff_t(y) * from.stride[i];
            uint8_t* out = to.plane[i] + ptrdiff_t(y) * to.stride[i];
            for (int x = 0; x < columns; ++x) out[x] = table[in[x]];
        }
    });
}

// Turns upside down by the choice of the row and left to right within it. The two pictures must
// not share memory, or rows would be overwritten before they are read.
void tPostFilterChain::Flip(const tPictureView& from, tVcOwnedPicture& to) const {
    ForEachPlane([&](int i, int32_t columns, int32_t rows) {
        for (int y = 0; y < rows; ++y) {
            const uint8_t* in = from.plane[i] + ptrdiff_t(y) * from.stride[i];
            const int row = settings_.flip ? rows - 1 - y : y;
            uint8_t* out = to.plane[i] + ptrdiff_t(row) * to.stride[i];
            if (settings_.mirror) {
                std::reverse_copy(in, in + columns, out);
            } else {
                std::copy_n(in, columns, out);
            }
        }
    });
}
