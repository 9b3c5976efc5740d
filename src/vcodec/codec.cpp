/*
 * Opens, runs and closes a codec through its descriptor's functions, with context.codec as the
 * mark of an open context.
 */
#include "vcodec/codec.h"

int vc_codec_open(tVcCodecContext& context, const tVcCodecDescriptor& codec) {
    if (context.codec) return -1;
    context.codec = &codec;
    if (codec.init(context) == 0) return 0;
    // Undoes what a failed init left, so the context counts as closed and can be opened again.
    context.priv_data.reset();
    context.codec = nullptr;
    return -1;
}

int vc_codec_encode(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& frame) {
    return context.codec && context.codec->encode ? context.codec->encode(context, out, frame) : -1;
}

int vc_codec_close(tVcCodecContext& context) {
    if (!context.codec) return -1;
    const int result = context.codec->close(context);
    context.priv_data.reset();
    context.codec = nullptr;
    context.coded_frame = nullptr;
    return result;
}
