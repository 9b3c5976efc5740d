#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/filter/post_filter_chain.h"
#include "vcodec/lib/converter.h"
#include "vcodec/lib/decoder_interface.h"

// One decoder of the codec library, with all that stands between a payload and a caller's picture.
struct tVcDecoderContext {
    uint32_t options = kVcOptionLowDelay;
    bool is_open = false;

    tH264StreamDecoder stream;
    std::vector<uint8_t> unpacked;  // what the last payload held, as a byte stream
    tVcDecInput pending;            // its rest, when it held two pictures

    tPostFilterChain post_filters;
    std::vector<uint8_t> grey;  // a chroma plane, for pictures without colours

    tVcImageFormat wanted;          // as the caller gave it; what is 0 follows the picture
    tVcImageFormat destination;     // as the last picture has it
    int32_t width = 0, height = 0;  // of the last picture before the converter
    tVcConverter converter;

    uint32_t time_ms = 0;     // of the last picture
    bool after_loss = false;  // the last picture may have damage
};

// Null when there is no memory.
std::unique_ptr<tVcDecoderContext> vc_dec_create();

tVcResult vc_dec_set_settings(tVcDecoderContext& decoder, uint32_t options);
tVcResult vc_dec_set_dest_format(tVcDecoderContext& decoder, const tVcImageFormat& format);

tVcResult vc_dec_open(tVcDecoderContext& decoder);
void vc_dec_close(tVcDecoderContext& decoder);

tVcResult vc_dec_decode(tVcDecoderContext& decoder, const tVcDecInput& input, tVcDecOutput& output);
