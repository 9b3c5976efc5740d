/*
 * Plans a chain of scaling, format conversion and flipping once, then runs it on each picture.
 * Init has AddStages choose the steps, and AddStage pairs each with an image of its own. RunStages
 * feeds the result of one stage to the next. Convert ends in the last stage's image, while
 * ConvertTo lets the last stage write into the caller's. Neither gives a picture before Init has
 * succeeded.
 */
#include "image/image_converter.h"

#include <utility>

#include "image/colour_converters.h"
#include "platform/thread.h"

namespace {

bool IsSameSize(const tImageFormat& a, const tImageFormat& b) {
    return a.width == b.width && a.height == b.height;
}

bool IsSameKind(const tImageFormat& a, const tImageFormat& b) {
    return IsSameSize(a, b) && a.format == b.format;
}

}  // namespace

bool tImageConverter::Init(const tImageFormat& source, const tImageFormat& destination,
                           const tOptions& options) {
    if (source.format == kInvalidImageFormat || destination.format == kInvalidImageFormat)
        return false;
    source_ = source;
    destination_ = destination;
    stages_.clear();
    // Stays false unless AddStages gets through, so RunStages refuses a chain that is only half
    // built.
    initialised_ = false;
    TryStep([&] { initialised_ = AddStages(options); });
    return initialised_;
}

bool tImageConverter::AddStages(const tOptions& options) {
    bool scale = !IsSameSize(source_, destination_);
    // The picture's size when its colours are converted: the source's, or the destination's once a
    // scaler has run.
    tImageFormat size = source_;
    // RGB24 is scaled before it loses half its chroma.
    if (scale && source_.format == kRgb24 && destination_.format == kYuy2) {
        // From 640x480 kRgb24 to 320x240 kYuy2, this stage gives 320x240 kRgb24 and the converter
        // then works at that size.
        if (!AddScaler(kRgb24, options)) return false;
        size = destination_;
        scale = false;
    }
    if (source_.format != destination_.format) {
        const auto convert = FindColorConverter(source_.format, destination_.format);
        if (!convert || !AddStage(convert, destination_.format, size)) return false;
    }
    if (scale && !AddScaler(destination_.format, options)) return false;
    return !options.flip || AddStage(FlipImage, destination_.format, destination_);
}

bool tImageConverter::AddScaler(uint32_t format, const tOptions& options) {
    const auto scale = FindScaler(options.scaleMode, format, source_.width, source_.height,
                                  destination_.width, destination_.height);
    if (!scale) return false;
    return AddStage(
        [scale, keep = options.keepAspect](const tPictureView& source, const tImage& destination) {
            return scale(source, destination, keep);
        },
        format, destination_);
}

bool tImageConverter::AddStage(tStep step, uint32_t format, const tImageFormat& size) {
    tOwnedImage result = AllocImage(format, size.width, size.height);
    if (!result) return false;
    stages_.push_back({std::move(step), std::move(result)});
    return true;
}

std::optional<tPictureView> tImageConverter::RunStages(tPictureView picture, size_t count) const {
    if (!initialised_ || !IsSameKind(picture, source_)) return std::nullopt;
    for (size_t i = 0; i < count; ++i) {
        // A stage that fails ends the run, as the next one would read an image that wasn't filled.
        if (!stages_[i].run(picture, stages_[i].result)) return std::nullopt;
        // The view points into the stage's own image, which the next run overwrites.
        picture = stages_[i].result.View();
    }
    return picture;
}

std::optional<tPictureView> tImageConverter::Convert(const tPictureView& source) {
    return RunStages(source, stages_.size());
}

bool tImageConverter::ConvertTo(const tPictureView& source, const tImage& destination) {
    // The test for an empty chain also keeps size() - 1 below from wrapping around.
    if (stages_.empty() || !IsSameKind(destination, destination_)) return false;
    const auto picture = RunStages(source, stages_.size() - 1);
    return picture && stages_.back().run(*picture, destination);
}
