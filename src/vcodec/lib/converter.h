#pragma once

#include <cstdint>
#include <vector>

#include "vcodec/lib/picture_layout.h"

// Brings pictures into another format and size. All memory is taken by Init, none for each picture.
class tVcConverter {
public:
    tVcConverter();
    ~tVcConverter();

    // Keeps what still fits. False, and the converter is empty, when there is no memory or no way:
    // one side must be I420 when the sizes differ. The result has the destination's rows, without
    // gaps when they are 0.
    bool Init(const tImageFormat& destination, const tImageFormat& source);

    // The result lies in the converter's own memory until the next call of Run or Init. Empty when
    // the converter is, or the source isn't whole or not as Init was told.
    std::optional<tPictureView> Run(const tPictureView& source);

private:
    class tStep;
    std::vector<tStep> steps_;
};
