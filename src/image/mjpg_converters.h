#pragma once

#include "image/image.h"

// One compressed camera picture, alone or out of a film, into colours of studio range. False when
// it is damaged, cut off, of another size, or without colours. Each thread keeps a decoder.
bool ConvertMJPGToRGB24(const tPictureView& source, const tImage& destination);
bool ConvertMJPGToI420(const tPictureView& source, const tImage& destination);
