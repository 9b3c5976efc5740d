#pragma once

#include <cstdint>
#include <vector>

#include "vcodec/lib/picture_layout.h"

// Brings pictures into another format and size. All memory is taken by Init, none for each picture.
class tVcConverter {
public:
    struct tSide {
        tVcPixelFormat format = tVcPixelFormat::Yuv420p;
        int32_t width = 0, height = 0;
        bool operator==(const tSide&) const = default;
    };

    tVcConverter();
    ~tVcConverter();

    // Keeps what still fits. False, and the converter is empty, when there is no memory or no way:
    // one side must be Yuv420p when the sizes differ. The rows of the result have these lengths,
    // or no gaps.
    bool Init(const tSide& destination, const tSide& source,
              const int32_t (*destination_linesize)[3] = nullptr);

    // The result lies in the converter's own memory until the next call of Run or Init. Null when
    // the converter is empty or the source has no samples.
    const tVcPicture* Run(const tVcPicture& source);

private:
    class tStep;
    std::vector<tStep> steps_;
};
