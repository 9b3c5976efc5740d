/*
 * Creates, configures, opens and closes encoder handles, checking what a caller gives before it
 * reaches the coder. Settings and parameters are stored in the handle's codec, whose `coder`
 * exists just while the handle is open and so serves as the mark of that state. Settings are
 * refused while it exists; parameters are passed on to it at once, or wait for opening. Whatever
 * changes the coded size or the source goes through UseSource, which fits the converter and the
 * prefilter to both. Opening builds the coder first, then clears the statistics and makes the
 * packer.
 */
#include "vcodec/lib/encoder_interface.h"

#include <algorithm>
#include <new>
#include <numeric>
#include <utility>

#include "vcodec/h264/coder/mbfunc_table.h"
#include "vcodec/lib/encoder_handle.h"

namespace {

constexpr int32_t kDefaultPacketSize = 300;
constexpr size_t kPacketBuffer = 65536;

// Sets up all that depends on the source format and the coded size.
tVcResult UseSource(tVcEncoderHandle& encoder) {
    const tVcEncSettings& settings = encoder.codec.settings;
    const tImageFormat coded{uint32_t(settings.width), uint32_t(settings.height), kI420, {}};
    tImageFormat source = encoder.wanted_source;
    // Only when both are 0 does the source follow the coded size; the caller's pixel format is
    // kept.
    if (source.width == 0 && source.height == 0) {
        source = {coded.width, coded.height, source.format, {}};
    }
    const auto layout = vc_picture_layout(source);
    if (!layout || !encoder.converter.Init(coded, *layout)) {
        // Forgets the format that failed, so that the next call, at the latest on opening, starts
        // from the coded size again.
        encoder.wanted_source = encoder.source = kVcAnySize;
        // Without a layout the format itself was bad; with one, the converter couldn't be set up.
        return layout ? tVcResult::OutOfMemory : tVcResult::BadPicture;
    }
    encoder.source = *layout;
    // The prefilter runs after the conversion, so it needs the coded size and not the source's.
    vc_prefilter_resize(encoder.prefilter, settings.width, settings.height);
    return tVcResult::Ok;
}

// Either bit of some pairs means both.
uint32_t CompleteOptions(uint32_t options) {
    for (const uint32_t pair : {kVcOptionPartitions, kVcOptionSubpel}) {
        if (options & pair) options |= pair;
    }
    return options;
}

// Half a second of the stream and more, as a multiple of 1000.
int32_t UsualBufferSize(int32_t bit_rate) {
    // 128000 bit/s gives 128 * 2048 = 262144, cut to 262000. Rates below 1000 give 0. The product
    // is taken in 64 bits, since high rates pass the range of int32_t before the cut.
    return int32_t(std::min<int64_t>(int64_t(bit_rate / 1000) * 2048 / 1000 * 1000, INT32_MAX));
}

// Between 1 and 1000 pictures a second, in lowest terms.
tVcRational UsableFrameRate(tVcRational rate) {
    if (rate.num <= 0) return {1, 1};
    if (rate.num > int64_t(rate.den) * 1000) return {1000, 1};
    rate.num = std::max(rate.num, rate.den);
    const int32_t divisor = std::gcd(rate.num, rate.den);
    return {rate.num / divisor, rate.den / divisor};
}

// Brings the values into their ranges. False when one has none that comes near.
bool TakeParams(tVcEncParams& to, const tVcEncParams& from, const tVcEncSettings& settings) {
    // Kept because the assignment below overwrites them, and both can be needed again.
    const int32_t old_payload = to.payload_size;
    const int32_t old_speed = to.speed_level;
    to = from;
    // VcEncSetParams has put the groups into the codec by itself; the stored parameters don't hold
    // them.
    to.slice_groups.reset();
    if (to.rc_buffer_size <= 0) to.rc_buffer_size = UsualBufferSize(to.bit_rate);
    to.frame_rate = UsableFrameRate(to.frame_rate);
    to.qp_min = std::clamp(to.qp_min, 0, 51);
    // Must follow the line for qp_min, whose result is the lower bound here: 30 and 20 become 30
    // and 30.
    to.qp_max = std::clamp(to.qp_max, to.qp_min, 51);
    to.payload_size =
        from.payload_size > 0 ? std::min(from.payload_size, settings.max_packet_size) : old_payload;
    to.extra_rate = std::min(to.extra_rate, 100);
    if (to.rc_mode > tVcRcMode::Buffer3) to.rc_mode = tVcRcMode::Picture;
    // Other values out of range are corrected silently; a wrong speed level keeps the old one and
    // makes the call report a failure, with the rest in effect.
    const bool is_speed_valid = to.speed_level >= 0 && to.speed_level <= 3;
    if (!is_speed_valid) to.speed_level = old_speed;
    return is_speed_valid;
}

void MakePacketizer(tVcEncoderHandle& encoder) {
    const tVcEncSettings& settings = encoder.codec.settings;
    // Without a callback the packer stays null, and vc_enc_packet_callback ignores the units.
    if (!settings.packet_callback) return;
    // Exactly one of the oversize and fragment flags is set.
    const uint32_t flags =
        (settings.options & kVcOptionAggregate ? kRtpPackAggregate : 0) |
        (settings.options & kVcOptionOversize ? kRtpPackOversize : kRtpPackFragment);
    encoder.packer = h264_rtp_pack_create(uint32_t(settings.max_packet_size), 0, flags);
    const int32_t payload = encoder.codec.params.payload_size;
    // The packer is made for the largest packet of the settings and then narrowed to the payload
    // size, which VcEncSetParams can change while the encoder is open.
    if (encoder.packer && payload > 0) {
        h264_rtp_pack_set_max_size(*encoder.packer, uint32_t(payload));
    }
    // A starting size; SendPackets enlarges the buffer for a packet that doesn't fit.
    encoder.packet.resize(kPacketBuffer);
}

void ForgetPictures(tVcEncoderHandle& encoder) {
    encoder.last_time = kVcNoTime;
    // A full counter, so that the measured rate can be followed without waiting for ten pictures.
    encoder.pictures_since_rate_check = kVcRateCheckInterval;
    encoder.pictures_since_key = 0;
    encoder.last_key_time_ms.reset();
    encoder.packet_number = 0;
    for (auto* average : {&encoder.averages.rate, &encoder.averages.size,
                          &encoder.averages.duration, &encoder.averages.key_interval}) {
        vc_avg_reset(**average);
    }
}

tVcResult TakeSettings(tVcEncoderHandle& encoder, const tVcEncSettings& settings) {
    // All checks come before the first assignment, so refused settings leave the old ones in
    // place.
    if (encoder.codec.coder) return tVcResult::WrongState;
    if (!vc_check_size(settings.width, settings.height)) return tVcResult::InvalidArgument;
    if (settings.options & ~kVcOptionsAllowed) return tVcResult::InvalidOptions;

    tVcEncSettings& ours = encoder.codec.settings;
    int32_t& payload_size = encoder.codec.params.payload_size;
    ours = settings;
    ours.options = CompleteOptions(settings.options);
    // Runs before the default is filled in. With a callback, a payload size of 1000 and a packet
    // size of 0, the payload drops to 0 here, the packet size becomes 300, and then the payload
    // size 300 as well.
    payload_size = std::min(payload_size, ours.max_packet_size);
    if (ours.packet_callback) {
        if (ours.max_packet_size <= 0) ours.max_packet_size = kDefaultPacketSize;
        if (payload_size <= 0) payload_size = ours.max_packet_size;
    }
    // The coded size may have changed, and with it the converter's target.
    return UseSource(encoder);
}

// The coder sees the picture with its band; the caller doesn't.
tVcResult StartConversion(tVcEncoderHandle& handle, const tVcEncSettings& settings) {
    const int32_t width = settings.width, height = settings.height;
    if (width < 16 || height < 16 || width % 16 != 0 || height % 16 != 0) {
        return tVcResult::InvalidArgument;
    }
    tVcEncSettings coded = settings;
    // The coder is set up for the taller picture, so the size check covers the band too.
    coded.height += vc_band_height(height);
    if (TakeSettings(handle, coded) != tVcResult::Ok) return tVcResult::Failed;

    handle.conversion = std::make_unique<tVcConversion>(width, height);
    // The composed picture becomes the encoder's source, which is why UseSource runs a second time
    // after TakeSettings. The caller's own format starts as I420 of the size asked for, until
    // VcEncSetSourceFormat changes it.
    handle.wanted_source = handle.conversion->Format();
    if (handle.conversion->SetCallerFormat({uint32_t(width), uint32_t(height), kI420, {}}) &&
        UseSource(handle) == tVcResult::Ok) {
        return tVcResult::Ok;
    }
    // VcEncEncode composes whenever a conversion exists, so one that is half set up must not stay.
    handle.conversion.reset();
    return tVcResult::Failed;
}

}  // namespace

bool vc_check_size(int32_t width, int32_t height) {
    if (width < 1 || height < 1) return false;
    // 4096x2304 has 256 * 144 = 36864 macroblocks and just fits. The other two conditions limit
    // the shape: a side may have at most 543 macroblocks, as 543 * 543 = 294849 is within 8 *
    // 36864 = 294912.
    constexpr int64_t kMaxMacroblocks = 36864;
    const int64_t columns = width / 16, rows = height / 16;
    return columns * rows <= kMaxMacroblocks && columns * columns <= 8 * kMaxMacroblocks &&
           rows * rows <= 8 * kMaxMacroblocks;
}

tVcResult VcEncCreate(tVcEncoderHandle** handle, tVcCodecType type) {
    if (!handle) return tVcResult::NoHandle;
    *handle = nullptr;
    if (type != tVcCodecType::H264) return tVcResult::Failed;
    // Turns a failed allocation into a result, so that it doesn't reach the caller as an
    // exception; the unique_ptr frees what was already made.
    try {
        auto encoder = std::make_unique<tVcEncoderHandle>();
        encoder->codec.cpu_features = kCpuSse2;  // every x86-64 has it
        encoder->codec.unit_callback = vc_enc_packet_callback;
        // The codec keeps the handle's own address for the callback, so a handle must stay where
        // it was created.
        encoder->codec.unit_user = encoder.get();
        if (UseSource(*encoder) != tVcResult::Ok) return tVcResult::OutOfMemory;
        *handle = encoder.release();
        return tVcResult::Ok;
    } catch (const std::bad_alloc&) {
        return tVcResult::OutOfMemory;
    }
}

tVcResult VcEncDestroy(tVcEncoderHandle** handle) {
    if (!handle || !*handle) return tVcResult::NoHandle;
    // The caller's pointer is null afterwards, so a second call with it answers NoHandle and frees
    // nothing twice.
    delete std::exchange(*handle, nullptr);
    return tVcResult::Ok;
}

tVcResult VcEncGetSettings(tVcEncoderHandle* handle, tVcEncSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    *settings = handle->codec.settings;
    // The stored settings describe the taller coded picture; the caller gets back the height
    // without the band.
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
    return TakeSettings(*handle, *settings);
}

tVcResult VcEncGetParams(tVcEncoderHandle* handle, tVcEncParams* params) {
    if (!handle) return tVcResult::NoHandle;
    if (!params) return tVcResult::InvalidArgument;
    *params = handle->codec.params;
    return tVcResult::Ok;
}

tVcResult VcEncSetParams(tVcEncoderHandle* handle, const tVcEncParams* params) {
    if (!handle) return tVcResult::NoHandle;
    if (!params) return tVcResult::Failed;
    tH264Encoder& codec = handle->codec;
    // Read before TakeParams overwrites the parameters, for the comparison further down.
    const bool were_slides = vc_enc_are_slides(codec.params);
    bool is_valid = !params->slice_groups || h264_accepts(*params->slice_groups);
    // Slice groups are taken independently of the other values, even when the bit rate or the
    // frame rate is refused.
    if (params->slice_groups && is_valid) codec.slice_groups = *params->slice_groups;
    if (params->bit_rate > 0 && params->frame_rate.den > 0) {
        is_valid &= TakeParams(codec.params, *params, codec.settings);
    } else {
        // Without a positive bit rate and denominator, none of the other parameters are taken.
        is_valid = false;
    }
    // An open encoder's frame rate follows its pictures, but slides say nothing of what comes next.
    if (!codec.coder || (were_slides && !vc_enc_are_slides(codec.params))) {
        // The time base is the inverse of the frame rate: 30000/1001 pictures a second are
        // 1001/30000 s for each.
        codec.time_base = {codec.params.frame_rate.den, codec.params.frame_rate.num};
        // The averages still hold durations from before the change. A count from 0 keeps them from
        // overriding the new rate for the next pictures.
        handle->pictures_since_rate_check = 0;
    }
    // A closed encoder has nothing to update; VcEncOpen hands the stored values to the new coder
    // and packer.
    if (codec.coder) {
        is_valid &= h264_set_params(codec);
        if (handle->packer && codec.params.payload_size > 0) {
            h264_rtp_pack_set_max_size(*handle->packer, uint32_t(codec.params.payload_size));
        }
    }
    return is_valid ? tVcResult::Ok : tVcResult::Failed;
}

tVcResult VcEncGetSourceFormat(tVcEncoderHandle* handle, tImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    *format = handle->conversion ? handle->conversion->CallerFormat() : handle->source;
    return tVcResult::Ok;
}

tVcResult VcEncSetSourceFormat(tVcEncoderHandle* handle, const tImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    // Without a conversion the format feeds the encoder's converter directly. With one, that
    // converter keeps taking the composed picture, and just the conversion's input changes.
    if (!handle->conversion) {
        handle->wanted_source = *format;
        return UseSource(*handle);
    }
    // A size of 0 doesn't follow the coded one here, so both sides must be given, in a format
    // whose first plane has bytes.
    if (format->width == 0 || format->height == 0 || GetPlaneRowBytes(format->format, 0, 1) == 0) {
        return tVcResult::InvalidArgument;
    }
    return handle->conversion->SetCallerFormat(*format) ? tVcResult::Ok : tVcResult::OutOfMemory;
}

tVcResult VcEncGetPrefilter(tVcEncoderHandle* handle, tVcPrefilterSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    *settings = handle->prefilter.settings;
    return tVcResult::Ok;
}

tVcResult VcEncSetPrefilter(tVcEncoderHandle* handle, const tVcPrefilterSettings* settings) {
    if (!handle) return tVcResult::NoHandle;
    if (!settings) return tVcResult::InvalidArgument;
    vc_prefilter_set(handle->prefilter, *settings);
    return tVcResult::Ok;
}

tVcResult VcEncOpen(tVcEncoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    // Drops an earlier coder and packer first, so a failure further down doesn't leave the old
    // stream running.
    VcEncClose(handle);
    if (UseSource(*handle) != tVcResult::Ok) return tVcResult::Failed;
    tVcEncParams& params = handle->codec.params;
    // TakeParams fills this in as well; this is for a handle whose parameters were never set,
    // where 128000 bit/s gives 262000.
    if (params.rc_buffer_size == 0) params.rc_buffer_size = UsualBufferSize(params.bit_rate);
    if (!h264_encode_init(handle->codec)) return tVcResult::Failed;
    ForgetPictures(*handle);
    MakePacketizer(*handle);
    return tVcResult::Ok;
}

tVcResult VcEncClose(tVcEncoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    // Settings, parameters and averages stay, so the handle can be opened again. Closing a closed
    // handle changes nothing and is Ok.
    handle->codec.coder.reset();
    handle->packer.reset();
    return tVcResult::Ok;
}

tVcResult VcGetPictureSize(int32_t* width, int32_t* height, tVcPictureSize size) {
    constexpr int32_t kSizes[][2] = {{0, 0},     {128, 96},  {176, 144},
                                     {352, 288}, {704, 576}, {1408, 1152}};
    const auto index = uint32_t(size);
    // Row 0 holds the zeros that an invalid size writes to the pointers given. With both pointers
    // null there is nowhere to answer, which counts as invalid too.
    const bool is_valid = index >= 1 && index < std::size(kSizes) && (width || height);
    if (width) *width = kSizes[is_valid ? index : 0][0];
    if (height) *height = kSizes[is_valid ? index : 0][1];
    return is_valid ? tVcResult::Ok : tVcResult::InvalidArgument;
}
