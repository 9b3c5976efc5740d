#pragma once

#include <vector>

#include "image/image_format.h"
#include "video/capture/capture_impl.h"
#include "zelaudiolib.h"

// The sizes and frame rates that the open camera offers, in formats that can be used. Its owner's
// lock guards it.
class tCameraModes {
public:
    void Update(tCaptureImpl& capture);  // another camera was opened
    void ForgetRates() { ratesOf_ = {}; }

    const std::vector<tImageFormat>& Formats() const { return formats_; }
    const std::vector<tZelSize>& Sizes() const { return sizes_; }  // largest first
    // The largest that comes as often as is asked for: without compression a bus has no room for
    // many large pictures. There must be one size.
    tZelSize GetUsualSize(tCaptureImpl& capture);
    const std::vector<float>& GetRates(tCaptureImpl& capture,
                                       const tZelSize& size);  // fastest first

private:
    void AddFormat(tCaptureImpl& capture, uint32_t format);
    void AddSize(const tZelSize& size);

    std::vector<tImageFormat> formats_;
    std::vector<tZelSize> sizes_;
    std::vector<float> rates_;  // of one size
    tZelSize ratesOf_{};
};
