#include "vcodec/lib/encoder_interface.h"

#include <new>

#include "vcodec/lib/encoder_handle.h"

namespace {

// The coder sees the picture with its band; the caller doesn't.
tVcResult StartConversion(tVcEncoderHandle& handle, const tVcEncSettings& settings) {
    const int32_t width = settings.width, height = settings.height;
    if (width < 16 || height < 16 || width % 16 != 0 || height % 16 != 0) {
        return tVcResult::InvalidArgument;
    }
    tVcEncSettings coded = settings;
    coded.height += vc_band_height(height);
    if (vc_enc_set_settings(*handle.encoder, coded) != tVcResult::Ok) return tVcResult::Failed;

    handle.conversion = std::make_unique<tVcConversion>(width, height);
    if (handle.conversion->SetCallerFormat({tVcPixelFormat::Yuv420p, width, height, {}, {}}) &&
        vc_enc_set_source_format(*handle.encoder, handle.conversion->Format()) == tVcResult::Ok) {
        return tVcResult::Ok;
    }
    handle.conversion.reset();
    return tVcResult::Failed;
}

}  // namespace

tVcResult VcEncCreate(tVcEncoderHandle** handle, tVcCodecType type) {
    if (!handle) return tVcResult::NoHandle;
    *handle = nullptr;
    if (type != tVcCodecType::H264) return tVcResult::Failed;
    auto encoder = vc_enc_create();
    if (!encoder) return tVcResult::OutOfMemory;
    *handle = new (std::nothrow) tVcEncoderHandle{std::move(encoder), nullptr};
    return *handle ? tVcResult::Ok : tVcResult::OutOfMemory;
}

tVcResult VcEncDestroy(tVcEncoderHandle** handle) {
    if (!handle || !*handle) return tVcResult::NoHandle;
    vc_enc_close(*(*handle)->encoder);
    delete *handle;
    *handle = nullptr;
    return tVcResult::Ok;
}

tVcResult VcEncGetSettings(tVcEncoderHandle* handle, tVcEncSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    *settings = handle->encoder->codec.settings;
    if (handle->conversion) {
        settings->options |= kVcOptionConversion;
        settings->height = vc_height_below_band(settings->height);
    }
    return tVcResult::Ok;
}

tVcResult VcEncSetSettings(tVcEncoderHandle* handle, const tVcEncSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    if (settings->options & kVcOptionConversion) return StartConversion(*handle, *settings);
    return vc_enc_set_settings(*handle->encoder, *settings);
}

tVcResult VcEncGetParams(tVcEncoderHandle* handle, tVcEncParams* params) {
    if (!handle) return tVcResult::NoHandle;
    if (!params) return tVcResult::InvalidArgument;
    *params = handle->encoder->codec.params;
    return tVcResult::Ok;
}

tVcResult VcEncSetParams(tVcEncoderHandle* handle, const tVcEncParams* params) {
    if (!handle) return tVcResult::NoHandle;
    if (!params || vc_enc_set_params(*handle->encoder, *params) != tVcResult::Ok) {
        return tVcResult::Failed;
    }
    return tVcResult::Ok;
}

tVcResult VcEncGetSourceFormat(tVcEncoderHandle* handle, tVcImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    *format = handle->conversion ? handle->conversion->CallerFormat() : handle->encoder->source;
    return tVcResult::Ok;
}

tVcResult VcEncSetSourceFormat(tVcEncoderHandle* handle, const tVcImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    if (!handle->conversion) return vc_enc_set_source_format(*handle->encoder, *format);
    if (format->width == 0 || format->height == 0 || uint32_t(format->format) >= kVcPixelFormats) {
        return tVcResult::InvalidArgument;
    }
    return handle->conversion->SetCallerFormat(*format) ? tVcResult::Ok : tVcResult::OutOfMemory;
}

tVcResult VcEncGetPrefilter(tVcEncoderHandle* handle, tVcPrefilterSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    *settings = handle->encoder->prefilter.settings;
    return tVcResult::Ok;
}

tVcResult VcEncSetPrefilter(tVcEncoderHandle* handle, const tVcPrefilterSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    vc_prefilter_set(handle->encoder->prefilter, *settings);
    return tVcResult::Ok;
}

tVcResult VcEncOpen(tVcEncoderHandle* handle) {
    return handle ? vc_enc_open(*handle->encoder) : tVcResult::NoHandle;
}

tVcResult VcEncClose(tVcEncoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    vc_enc_close(*handle->encoder);
    return tVcResult::Ok;
}

tVcResult VcEncEncode(tVcEncoderHandle* handle, std::span<uint8_t> out, size_t* written,
                      const tVcEncInput& input) {
    size_t bytes = 0;
    size_t& count = written ? *written : bytes;
    count = 0;
    if (!handle) return tVcResult::NoHandle;
    if (!handle->conversion) return vc_enc_encode(*handle->encoder, out, count, input);

    if (!input.picture) return tVcResult::InvalidArgument;
    tVcEncInput with_band = input;
    with_band.picture = handle->conversion->Compose(input.picture);
    if (!with_band.picture) return tVcResult::BadPicture;
    return vc_enc_encode(*handle->encoder, out, count, with_band);
}

tVcResult VcEncGetStatistics(tVcEncoderHandle* handle, tVcEncStatistics* statistics) {
    if (!handle || !statistics) return tVcResult::NoHandle;
    *statistics = vc_enc_get_statistics(*handle->encoder);
    return tVcResult::Ok;
}

tVcResult VcGetPictureSize(int32_t* width, int32_t* height, tVcPictureSize size) {
    constexpr int32_t kSizes[][2] = {{0, 0},     {128, 96},  {176, 144},
                                     {352, 288}, {704, 576}, {1408, 1152}};
    const auto index = uint32_t(size);
    const bool is_valid = index >= 1 && index < std::size(kSizes) && (width || height);
    if (width) *width = kSizes[is_valid ? index : 0][0];
    if (height) *height = kSizes[is_valid ? index : 0][1];
    return is_valid ? tVcResult::Ok : tVcResult::InvalidArgument;
}
