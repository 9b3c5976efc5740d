#pragma once

#include <cstdint>

#include "image/image.h"

// Colours of one picture into another of the same size. YUV has studio range, except in JPEG
// pictures; the arithmetic is exact integers, the same on every processor.

// False, with nothing written, when sizes differ or a plane is missing or too narrow.
using tConvertStage = bool (*)(const tPictureView& source, const tImage& destination);

// Null when there is no way.
tConvertStage FindColorConverter(uint32_t sourceFormat, uint32_t destinationFormat);

bool ConvertI420ToRGB24(const tPictureView& source, const tImage& destination);
bool ConvertRGB24ToI420(const tPictureView& source, const tImage& destination);

// The same for kRgb24 pictures whose bytes are R, G, B.
bool ConvertI420ToRGB24Swap(const tPictureView& source, const tImage& destination);
bool ConvertRGB24SwapToI420(const tPictureView& source, const tImage& destination);

// For the video codec library, as cameras have no such pictures.
bool ConvertUyyvyyToI420(const tPictureView& source, const tImage& destination);
bool ConvertI420ToUyyvyy(const tPictureView& source, const tImage& destination);
