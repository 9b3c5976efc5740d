#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "image/image.h"
#include "image/scalers.h"

// Brings pictures of one format and size into another, upside down if asked. Its owner calls it
// from one thread at a time. Init takes all memory.
class tImageConverter {
public:
    struct tOptions {
        uint32_t scaleMode = kScaleBilinear;
        bool keepAspect = false;  // cut off what doesn't fit the new shape
        bool flip = false;
    };

    // Strides don't matter. False, and no picture is converted, when there is no way or no memory.
    bool Init(const tImageFormat& source, const tImageFormat& destination, const tOptions& options);

    // The result lasts until the next call; without anything to do it is the source itself.
    std::optional<tPictureView> Convert(const tPictureView& source);

    // Into the caller's picture. False also when there is nothing to do: copy it then.
    bool ConvertTo(const tPictureView& source, const tImage& destination);

private:
    using tStep = std::function<bool(const tPictureView&, const tImage&)>;
    struct tStage {
        tStep run;
        tOwnedImage result;
    };

    bool AddStages(const tOptions& options);
    bool AddStage(tStep step, uint32_t format, const tImageFormat& size);
    bool AddScaler(uint32_t format, const tOptions& options);
    std::optional<tPictureView> RunStages(tPictureView picture, size_t count) const;

    tImageFormat source_, destination_;
    bool initialised_ = false;
    std::vector<tStage> stages_;
};
