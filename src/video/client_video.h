#pragma once

#include <cstdint>
#include <optional>

#include "image/image_format.h"
#include "video/video_codec.h"
#include "zelaudiolib.h"

// Between the records that clients know and the engine's own.

std::optional<uint32_t> ToClientPixels(uint32_t format);    // none: clients don't know that format
std::optional<uint32_t> FromClientPixels(uint32_t pixels);  // none: no such code

// The picture that a client pointed `picture` at. It may set only the first of three planes, with
// the others right behind it, and leave out the strides of pictures without gaps. No plane 0: none.
tPictureView ViewClientPicture(const tZelPicture& picture);

// What the client asks for: a rate or size of 0 and a value of -1 ask for nothing.
tVideoCodecParams VideoParamsToMasked(const tZelVideoEncoder& settings);
// Takes over what is there. True when there was anything.
bool VideoParamsFromMasked(const tVideoCodecParams& params, tZelVideoEncoder& settings);
