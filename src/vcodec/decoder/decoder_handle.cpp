#include <new>

#include "vcodec/decoder/band_output.h"
#include "vcodec/decoder/decoder_context.h"
#include "vcodec/lib/decoder_interface.h"

struct tVcDecoderHandle {
    std::unique_ptr<tVcDecoderContext> decoder;
    bool converts = false;  // see kVcOptionConversion
    tBandOutput band;
    // Since something was lost, until a whole key picture.
    bool is_damaged = false;
};

namespace {

// Decides what the caller sees of a decoded picture.
tVcResult Deliver(tVcDecoderHandle& handle, tVcDecOutput& output) {
    const bool has_damage = handle.decoder->after_loss;
    if (output.is_key) handle.is_damaged = false;
    if (has_damage) handle.is_damaged = true;
    if (has_damage || (handle.is_damaged && !handle.converts)) return tVcResult::NoPicture;
    if (!handle.converts) return tVcResult::Ok;

    output.picture =
        handle.band.Convert(output.picture, handle.decoder->destination, handle.is_damaged);
    return output.picture ? tVcResult::Ok : tVcResult::BadPicture;
}

}  // namespace

tVcResult VcDecCreate(tVcDecoderHandle** handle, tVcCodecType type) {
    if (!handle) return tVcResult::NoHandle;
    *handle = nullptr;
    if (type != tVcCodecType::H264) return tVcResult::Failed;
    std::unique_ptr<tVcDecoderHandle> created(new (std::nothrow) tVcDecoderHandle);
    if (!created) return tVcResult::OutOfMemory;
    created->decoder = vc_dec_create();
    if (!created->decoder) return tVcResult::Failed;
    *handle = created.release();
    return tVcResult::Ok;
}

tVcResult VcDecDestroy(tVcDecoderHandle** handle) {
    if (!handle || !*handle) return tVcResult::NoHandle;
    delete *handle;
    *handle = nullptr;
    return tVcResult::Ok;
}

tVcResult VcDecGetSettings(tVcDecoderHandle* handle, uint32_t* options) {
    if (!handle || !options) return tVcResult::NoHandle;
    *options = handle->decoder->options | (handle->converts ? kVcOptionConversion : 0);
    return tVcResult::Ok;
}

tVcResult VcDecSetSettings(tVcDecoderHandle* handle, const uint32_t* options) {
    if (!handle || !options) return tVcResult::NoHandle;
    const tVcResult result = vc_dec_set_settings(*handle->decoder, *options & ~kVcOptionConversion);
    if (result != tVcResult::Ok) return result;
    handle->converts = *options & kVcOptionConversion;
    // The band can only be taken from the picture as it was decoded.
    if (handle->converts) vc_dec_set_dest_format(*handle->decoder, {});
    return tVcResult::Ok;
}

tVcResult VcDecGetDestFormat(tVcDecoderHandle* handle, tVcImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    *format = handle->converts ? handle->band.Format() : handle->decoder->destination;
    return tVcResult::Ok;
}

tVcResult VcDecSetDestFormat(tVcDecoderHandle* handle, const tVcImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    return handle->converts ? handle->band.SetFormat(*format)
                            : vc_dec_set_dest_format(*handle->decoder, *format);
}

tVcResult VcDecGetPostfilter(tVcDecoderHandle* handle, tVcPostfilterSettings* settings) {
    if (!handle || !settings) return tVcResult::NoHandle;
    *settings = handle->decoder->post_filters.Settings();
    return tVcResult::Ok;
}

tVcResult VcDecSetPostfilter(tVcDecoderHandle* handle, const tVcPostfilterSettings* settings) {
    if (!handle || !settings) return tVcResult::NoHandle;
    tPostFilterChain& filters = handle->decoder->post_filters;
    filters.Set(*settings);
    handle->decoder->stream.ExportQuantisers(filters.NeedsQuantisers());
    return tVcResult::Ok;
}

tVcResult VcDecUseBudget(tVcDecoderHandle* handle, std::shared_ptr<tPictureBudget> budget) {
    if (!handle) return tVcResult::NoHandle;
    handle->decoder->stream.UseBudget(std::move(budget));
    return tVcResult::Ok;
}

tVcResult VcDecOpen(tVcDecoderHandle* handle) {
    return handle ? vc_dec_open(*handle->decoder) : tVcResult::NoHandle;
}

tVcResult VcDecClose(tVcDecoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    vc_dec_close(*handle->decoder);
    return tVcResult::Ok;
}

tVcResult VcDecDecode(tVcDecoderHandle* handle, const tVcDecInput& input, tVcDecOutput& output) {
    output = {};
    if (!handle) return tVcResult::NoHandle;
    if (input.after_loss) handle->is_damaged = true;

    tVcDecInput rest = input;
    size_t consumed = 0;
    bool has_errors = false;
    tVcResult result;
    // A picture held back must not cost the data that ended it.
    do {
        rest.data = input.data.subspan(consumed);
        result = vc_dec_decode(*handle->decoder, rest, output);
        consumed += output.consumed;
        has_errors |= output.has_errors;
        if (result == tVcResult::Ok) {
            result = Deliver(*handle, output);
            // The loss lies behind a picture that these data only ended.
            if (input.after_loss && consumed == 0) handle->is_damaged = true;
        }
    } while (result == tVcResult::NoPicture && consumed < input.data.size());

    if (result != tVcResult::Ok) output = {};
    output.consumed = consumed;
    output.has_errors = has_errors;
    return result;
}
