#pragma once

#include "vcodec/lib/converter.h"
#include "vcodec/lib/decoder_interface.h"

// Takes apart the pictures of an encoder in conversion mode: a band on top, with a small copy of
// the picture in its left corner, and the picture itself below.
class tBandOutput {
public:
    // A size of 0 x 0 follows the picture. What can't be set up before the first picture answers
    // OutOfMemory and takes effect with it.
    tVcResult SetFormat(const tImageFormat& format);
    const tImageFormat& Format() const { return format_; }

    // Brings one of the two into the caller's format. Empty on failure.
    std::optional<tPictureView> Convert(const tPictureView& decoded, bool small_copy);

private:
    void FollowPicture();

    bool has_size_ = false;
    tImageFormat format_ = kVcAnySize;
    tImageFormat below_ = kVcAnySize;  // the picture below the band
    tVcConverter full_, small_;
};
