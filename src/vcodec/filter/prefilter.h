#pragma once

#include <optional>

#include "vcodec/lib/encoder_interface.h"
#include "vcodec/lib/picture_layout.h"

// Cleans the luma of each picture before it is coded. Of the filters the engine chooses only the
// temporal hold, never the smoothing or those against interlacing.
struct tVcPrefilter {
    tVcPrefilterSettings settings;
    int32_t width = 0, height = 0;
    tVcOwnedPicture work;   // the result; absent when no filter is on
    bool has_last = false;  // `work` holds the last result
};

void vc_prefilter_resize(tVcPrefilter& prefilter, int32_t width, int32_t height);
void vc_prefilter_set(tVcPrefilter& prefilter, const tVcPrefilterSettings& settings);

// The picture to code: the input, or the prefilter's own until the next call. None when the filter
// refuses the size: sides below 8, and for the line average widths that aren't a multiple of 4.
std::optional<tPictureView> vc_prefilter_apply(tVcPrefilter& prefilter, const tPictureView& input);
