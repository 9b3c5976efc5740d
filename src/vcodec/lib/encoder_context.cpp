/*
 * Creates, configures, opens and closes an encoder, and keeps its settings, parameters, source
 * format and packetizer in step with one another. Settings can change only while it is closed,
 * parameters and source format also while it is open. Whatever touches the coded size or the
 * source goes through UseSource, which derives the layout, the converter and the prefilter from
 * both. Opening applies UseSource once more, then starts the codec, the statistics and the
 * packetizer afresh.
 */
#include "vcodec/lib/encoder_context.h"

#include <algorithm>
#include <new>
#include <numeric>
#include <utility>

#include "vcodec/h264/coder/mbfunc_table.h"
#include "vcodec/h264/encoder.h"

namespace {

constexpr int32_t kDefaultPacketSize = 300;
constexpr size_t kPacketBuffer = 65536;

// Sets up all that depends on the source format and the coded size.
tVcResult UseSource(tVcEncoderContext& encoder) {
    const tVcEncSettings& coded = encoder.codec.settings;
    encoder.source = encoder.wanted_source;
    if (encoder.source.width == 0 && encoder.source.height == 0) {
        // Only source gets the coded size. wanted_source keeps its zeros, so the source follows
        // again when the coded size changes later.
        encoder.source = {encoder.source.format, coded.width, coded.height, {}, {}};
    }
    tVcImageFormat& source = encoder.source;
    const auto layout = vc_format_layout(source);
    if (!layout) {
        encoder.wanted_source = encoder.source = {};
        return tVcResult::BadPicture;
    }
    encoder.source_layout = *layout;
    std::copy_n(layout->linesize, 3, source.linesize);
    if (!encoder.converter.Init({tVcPixelFormat::Yuv420p, coded.width, coded.height},
                                {source.format, source.width, source.height})) {
        encoder.wanted_source = encoder.source = {};
        return tVcResult::OutOfMemory;
    }
    vc_prefilter_resize(encoder.prefilter, coded.width, coded.height);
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
    // 64000 gives 64 * 2048 = 131072, cut to 131000. The product needs 64 bits, as it passes
    // INT32_MAX at rates a little above 1000000000.
    return int32_t(std::min<int64_t>(int64_t(bit_rate / 1000) * 2048 / 1000 * 1000, INT32_MAX));
}

// Between 1 and 1000 pictures a second, in lowest terms.
tVcRational UsableFrameRate(tVcRational rate) {
    if (rate.num <= 0) return {1, 1};
    if (rate.num > int64_t(rate.den) * 1000) return {1000, 1};
    // Raises rates below one picture a second to exactly 1: 50/100 becomes 100/100 and then 1/1.
    // The denominator has to be positive, which vc_enc_set_params checks first.
    rate.num = std::max(rate.num, rate.den);
    const int32_t divisor = std::gcd(rate.num, rate.den);
    return {rate.num / divisor, rate.den / divisor};
}

// Brings the values into their ranges. False when one has none that comes near.
bool TakeParams(tVcEncParams& to, const tVcEncParams& from, const tVcEncSettings& settings) {
    // Saved before the copy below, since a payload size of 0 or less and a speed outside 0 to 3
    // fall back to what was set before.
    const int32_t old_payload = to.payload_size;
    const int32_t old_speed = to.speed_level;
    to = from;
    to.slice_groups.reset();
    if (to.rc_buffer_size <= 0) to.rc_buffer_size = UsualBufferSize(to.bit_rate);
    to.frame_rate = UsableFrameRate(to.frame_rate);
    to.qp_min = std::clamp(to.qp_min, 0, 51);
    // Uses the clamped qp_min as its floor, so a request for 40 to 30 becomes 40 to 40.
    to.qp_max = std::clamp(to.qp_max, to.qp_min, 51);
    to.payload_size =
        from.payload_size > 0 ? std::min(from.payload_size, settings.max_packet_size) : old_payload;
    to.extra_rate = std::min(to.extra_rate, 100);
    if (to.rc_mode > tVcRcMode::Buffer3) to.rc_mode = tVcRcMode::Picture;
    const bool is_speed_valid = to.speed_level >= 0 && to.speed_level <= 3;
    // Only the speed can make this function return false, and even then the other values stay in
    // force.
    if (!is_speed_valid) to.speed_level = old_speed;
    return is_speed_valid;
}

void MakePacketizer(tVcEncoderContext& encoder) {
    const tVcEncSettings& settings = encoder.codec.settings;
    if (!settings.packet_callback) return;
    const uint32_t flags =
        (settings.options & kVcOptionAggregate ? kRtpPackAggregate : 0) |
        (settings.options & kVcOptionOversize ? kRtpPackOversize : kRtpPackFragment);
    // The packetizer is made for max_packet_size, which can't change while the encoder is open;
    // payload_size can, through vc_enc_set_params.
    encoder.packer = h264_rtp_pack_create(uint32_t(settings.max_packet_size), 0, flags);
    const int32_t payload = encoder.codec.params.payload_size;
    if (encoder.packer && payload > 0) {
        h264_rtp_pack_set_max_size(*encoder.packer, uint32_t(payload));
    }
    encoder.packet.resize(kPacketBuffer);
}

void ForgetPictures(tVcEncoderContext& encoder) {
    encoder.last_time = kVcNoTime;
    // Starts at the full interval, as if that many pictures had gone by since the last check, not
    // at 0 like the counters below.
    encoder.pictures_since_rate_check = kVcRateCheckInterval;
    encoder.pictures_since_key = 0;
    encoder.last_key_time_ms.reset();
    encoder.packet_number = 0;
    for (auto* average : {&encoder.averages.rate, &encoder.averages.size,
                          &encoder.averages.duration, &encoder.averages.key_interval}) {
        vc_avg_reset(**average);
    }
}

}  // namespace

bool vc_check_size(int32_t width, int32_t height) {
    if (width < 1 || height < 1) return false;
    constexpr int64_t kMaxMacroblocks = 36864;
    // Counts whole macroblocks only. 4096x2304 gives 256 * 144 = 36864 and just fits. The squares
    // limit each side to 543 macroblocks, since 543 * 543 = 294849 is within 8 * 36864 = 294912.
    const int64_t columns = width / 16, rows = height / 16;
    return columns * rows <= kMaxMacroblocks && columns * columns <= 8 * kMaxMacroblocks &&
           rows * rows <= 8 * kMaxMacroblocks;
}

std::unique_ptr<tVcEncoderContext> vc_enc_create() {
    try {
        auto encoder = std::make_unique<tVcEncoderContext>();
        encoder->codec.cpu_features = kCpuSse2;  // every x86-64 has it
        encoder->codec.unit_callback = vc_enc_packet_callback;
        // The callback gets this address, so the context has to stay where make_unique put it;
        // handing over the unique_ptr doesn't move it.
        encoder->codec.unit_opaque = encoder.get();
        return UseSource(*encoder) == tVcResult::Ok ? std::move(encoder) : nullptr;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

tVcResult vc_enc_set_settings(tVcEncoderContext& encoder, const tVcEncSettings& settings) {
    if (encoder.is_open) return tVcResult::WrongState;
    if (!vc_check_size(settings.width, settings.height)) return tVcResult::InvalidArgument;
    if (settings.options & ~kVcOptionsAllowed) return tVcResult::InvalidOptions;

    tVcEncSettings& ours = encoder.codec.settings;
    int32_t& payload_size = encoder.codec.params.payload_size;
    ours = settings;
    ours.options = CompleteOptions(settings.options);
    // Has to come before the defaults: with a callback, a maximum of 0 and a payload of 1000, this
    // gives 0, then the maximum becomes 300 and the payload 300 too.
    payload_size = std::min(payload_size, ours.max_packet_size);
    if (ours.packet_callback) {
        if (ours.max_packet_size <= 0) ours.max_packet_size = kDefaultPacketSize;
        if (payload_size <= 0) payload_size = ours.max_packet_size;
    }
    return UseSource(encoder);
}

tVcResult vc_enc_set_params(tVcEncoderContext& encoder, const tVcEncParams& params) {
    tVcCodecContext& codec = encoder.codec;
    bool is_valid = true;
    if (params.slice_groups) {
        const tVcSliceGroups old = std::exchange(codec.slice_groups, *params.slice_groups);
        is_valid = h264_set_slice_groups(codec) == 0;
        if (!is_valid) codec.slice_groups = old;
    }
    if (params.bit_rate <= 0 || params.frame_rate.den <= 0) return tVcResult::InvalidArgument;

    is_valid &= TakeParams(codec.params, params, codec.settings);
    if (!encoder.is_open) {
        // The time base is the duration of one picture, the frame rate upside down: 30/1 becomes
        // 1/30.
        vc_enc_set_time_base(encoder, {codec.params.frame_rate.den, codec.params.frame_rate.num});
        return is_valid ? tVcResult::Ok : tVcResult::InvalidArgument;
    }
    // An open encoder's frame rate follows its pictures.
    h264_set_coder_flags_and_speed(codec);
    h264_set_rc_options(codec);
    h264_set_gop(codec);
    h264_set_ratecontrol(codec);
    if (encoder.packer && codec.params.payload_size > 0) {
        h264_rtp_pack_set_max_size(*encoder.packer, uint32_t(codec.params.payload_size));
    }
    return is_valid ? tVcResult::Ok : tVcResult::InvalidArgument;
}

tVcResult vc_enc_set_source_format(tVcEncoderContext& encoder, const tVcImageFormat& format) {
    encoder.wanted_source = format;
    return UseSource(encoder);
}

tVcResult vc_enc_open(tVcEncoderContext& encoder) {
    vc_enc_close(encoder);
    if (UseSource(encoder) != tVcResult::Ok) return tVcResult::Failed;
    tVcEncParams& params = encoder.codec.params;
    if (params.rc_buffer_size == 0) params.rc_buffer_size = UsualBufferSize(params.bit_rate);
    if (vc_codec_open(encoder.codec, h264_encoder_descriptor) != 0) return tVcResult::Failed;
    ForgetPictures(encoder);
    MakePacketizer(encoder);
    // Set last, so that a failed attempt leaves the encoder marked as closed.
    encoder.is_open = true;
    return tVcResult::Ok;
}

void vc_enc_close(tVcEncoderContext& encoder) {
    if (!encoder.is_open) return;
    vc_codec_close(encoder.codec);
    // The next opening makes a new one with the limits set by then; settings and parameters aren't
    // reset here.
    encoder.packer.reset();
    encoder.is_open = false;
}
