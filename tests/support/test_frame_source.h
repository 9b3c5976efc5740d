/*
 * Fills a picture with one value and hands it to the listeners through tFrameSourceImpl. The
 * picture memory is kept between calls and made anew only when format or size changes.
 */
#pragma once

#include <algorithm>

#include "image/image.h"
#include "video/frame_source.h"

// Pictures of one value, as a camera or a participant would give them.
class TestFrameSource final : public tFrameSourceImpl {
public:
    using tFrameSourceImpl::NotifyFrameReady;
    using tFrameSourceImpl::RemoveAllListeners;
    using tFrameSourceImpl::SetImageFormat;

    // I420 pictures are grey.
    void Show(uint32_t format, uint32_t width, uint32_t height, uint8_t value, uint32_t time = 0) {
        const tImageFormat now = MakeImageFormat(format, width, height);
        if (image_.format != format || image_.width != width || image_.height != height) {
            image_ = AllocImage(format, width, height);
            SetImageFormat(now);
        }
        std::fill_n(image_.pixels.get(), GetImageBufferSize(format, width, height), value);
        // The fill above also covered the chroma planes; 128 takes their colour out. An odd height
        // rounds up: 5 rows have 3 of chroma.
        for (int plane = 1; plane < 3 && format == kI420; ++plane) {
            std::fill_n(image_.plane[plane], image_.stride[plane] * ((height + 1) / 2),
                        uint8_t{128});
        }
        NotifyFrameReady({image_.View(), time});
    }

private:
    tOwnedImage image_;
};
