#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "vcodec/lib/types.h"

// The decoder side of the codec library: RTP payloads or a byte stream in, pictures out.
//
// A handle belongs to one thread at a time. Settings change while it is closed:
//
//     VcDecCreate, VcDecGetSettings, VcDecSetSettings, VcDecSetDestFormat, VcDecOpen,
//     VcDecDecode for each input, VcDecDestroy
//
// The engine sets all options at once and opens again to start afresh; VcDecGetSettings and
// VcDecClose are for callers that change single options of an open handle.

struct tVcDecoderHandle;
class tPictureBudget;

struct tVcDecInput {
    // Empty flushes.
    std::span<const uint8_t> data;
    std::optional<uint32_t> time_ms;
    bool after_loss = false;    // something before this input is missing
    bool ends_picture = false;  // nothing of this picture follows
};

struct tVcDecOutput {
    tPictureView picture;  // without planes when there is none; it stays until the next call
    uint32_t time_ms = 0;
    bool is_key = false;
    size_t consumed = 0;      // bytes of the input; hand in the rest again
    bool has_errors = false;  // a picture was damaged, though nothing may be missing
};

struct tVcPostfilterSettings {
    bool deblocking = false;
    bool deringing = false;
    bool temporal_smoothing = false;
    bool adjustment = false;  // of brightness, contrast and saturation
    bool flip = false;        // upside down
    bool mirror = false;      // left and right
    int32_t brightness = 0;   // -256 to 256, added to luma
    int32_t contrast = 256;   // 0 to 512, 256 = as it is
    int32_t saturation = 256;
};

tVcResult VcDecCreate(tVcDecoderHandle** handle, tVcCodecType type);
// Clears the pointer.
tVcResult VcDecDestroy(tVcDecoderHandle** handle);

tVcResult VcDecGetSettings(tVcDecoderHandle* handle, uint32_t* options);  // kVcOption...
tVcResult VcDecSetSettings(tVcDecoderHandle* handle, const uint32_t* options);
// Sizes, lines and offsets of 0 follow the decoded picture.
tVcResult VcDecGetDestFormat(tVcDecoderHandle* handle, tImageFormat* format);
tVcResult VcDecSetDestFormat(tVcDecoderHandle* handle, const tImageFormat* format);
tVcResult VcDecGetPostfilter(tVcDecoderHandle* handle, tVcPostfilterSettings* settings);
tVcResult VcDecSetPostfilter(tVcDecoderHandle* handle, const tVcPostfilterSettings* settings);

// Shared with other decoders; it refuses pictures that don't fit.
tVcResult VcDecUseBudget(tVcDecoderHandle* handle, std::shared_ptr<tPictureBudget> budget);

// Opening an open handle starts it afresh.
tVcResult VcDecOpen(tVcDecoderHandle* handle);
tVcResult VcDecClose(tVcDecoderHandle* handle);

// Delivers at most one picture; NoPicture when there is none.
tVcResult VcDecDecode(tVcDecoderHandle* handle, const tVcDecInput& input, tVcDecOutput& output);
