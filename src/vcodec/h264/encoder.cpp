#include "vcodec/h264/encoder.h"

#include <algorithm>
#include <new>

#include "vcodec/h264/picture_driver.h"

namespace {

constexpr int64_t kMicrosecondsPerSecond = 1000000;

tH264Encoder* Encoder(const tVcCodecContext& context) {
    return static_cast<tH264Encoder*>(context.priv_data.get());
}

// Changes the parameters, unless the open encoder refuses them.
template <class Change>
int Configure(tVcCodecContext& context, Change change) {
    tH264Encoder* encoder = Encoder(context);
    if (!encoder) return -1;
    h264e_params params = encoder->params;
    change(params);
    if (encoder->context && !h264e_reconfigure(params, *encoder->context)) return -1;
    encoder->params = params;
    return 0;
}

h264e_rc_mode RcMode(tVcRcMode mode) {
    switch (mode) {
        case tVcRcMode::Picture:
            return h264e_rc_mode::Picture;
        case tVcRcMode::Buffer:
        case tVcRcMode::Buffer2:
            return h264e_rc_mode::Buffer;
        default:
            return h264e_rc_mode::BufferAlt;
    }
}

int h264_encode_init(tVcCodecContext& context) {
    auto owner = std::make_unique<tH264Encoder>();
    tH264Encoder& encoder = *owner;
    encoder.params.width = context.settings.width;
    encoder.params.height = context.settings.height;
    context.priv_data = std::move(owner);
    context.last_timestamp = kVcNoTime;

    if (h264_set_slice_groups(context) != 0) return -1;
    h264_set_coder_flags_and_speed(context);
    h264_set_mb_callback(context);
    h264_set_gop(context);
    h264_set_ratecontrol(context);
    h264_set_framerate(context);
    h264_set_rc_options(context);

    try {
        encoder.context = h264e_create(encoder.params, context.cpu_features);
        if (!encoder.context) return -1;
        encoder.unit_sizes.reserve(encoder.context->nals.capacity());
    } catch (const std::bad_alloc&) {
        return -1;
    }
    context.coded_frame = &encoder.coded_picture;
    return 0;
}

// The picture's own time, or one picture after the last.
int64_t PictureTime(const tVcCodecContext& context, const tVcFrame& frame) {
    if (frame.pts != kVcNoTime) return frame.pts;
    if (context.last_timestamp == kVcNoTime) return 0;
    const int64_t den = std::max(context.time_base.den, 1);
    return context.last_timestamp +
           (context.time_base.num * kMicrosecondsPerSecond + den / 2) / den;
}

// The NAL units as a byte stream; -1 when they don't fit.
int WriteUnits(tVcCodecContext& context, tH264Encoder& encoder, std::span<uint8_t> out) {
    std::vector<size_t>& sizes = encoder.unit_sizes;
    sizes.clear();
    size_t total = 0;
    for (const h264e_nal& nal : encoder.context->nals) {
        const size_t size = h264e_write_nal(out.subspan(total), true, nal);
        if (size == 0) return -1;
        sizes.push_back(size);
        total += size;
    }
    if (!context.unit_callback) return int(total);

    // Only now: a picture goes out whole or not at all.
    size_t start = 0;
    for (size_t i = 0; i < sizes.size(); ++i) {
        context.unit_callback(context, out.subspan(start, sizes[i]), i + 1 == sizes.size());
        start += sizes[i];
    }
    return int(total);
}

int h264_encode(tVcCodecContext& context, std::span<uint8_t> out, const tVcFrame& picture) {
    tH264Encoder* encoder = Encoder(context);
    if (!encoder || !encoder->context || !picture.data[0]) return -1;
    if (context.last_timestamp != kVcNoTime && picture.pts != kVcNoTime &&
        picture.pts <= context.last_timestamp) {
        return -1;
    }
    h264e_frame frame;
    std::copy_n(picture.data, 3, frame.planes);
    std::copy_n(picture.linesize, 3, frame.strides);
    frame.is_key = (picture.key_frame && picture.pict_type == tVcPictureType::Intra) ||
                   picture.reference_index == -1;
    const int64_t time = PictureTime(context, picture);

    h264e_context& ctx = *encoder->context;
    if (!h264e_encode_picture(ctx, frame, picture.reference_index, picture.store_index, time)) {
        return -1;
    }
    tVcFrame& coded = encoder->coded_picture;
    coded.pts = time;
    coded.key_frame = ctx.slice.is_idr;
    coded.pict_type = ctx.slice.is_idr ? tVcPictureType::Intra : tVcPictureType::Predicted;
    const int size = WriteUnits(context, *encoder, out);
    // When it doesn't fit, the receiver never sees this picture, so nothing may build on it.
    if (size < 0)
        ctx.needs_idr = true;
    else
        context.last_timestamp = time;
    return size;
}

int h264_encode_close(tVcCodecContext& context) {
    if (tH264Encoder* encoder = Encoder(context)) encoder->context.reset();
    return 0;
}

}  // namespace

const tVcCodecDescriptor h264_encoder_descriptor = {
    h264_encode_init,
    h264_encode,
    h264_encode_close,
};

const h264e_context* h264_get_context(const tVcCodecContext& context) {
    const tH264Encoder* encoder = Encoder(context);
    return encoder ? encoder->context.get() : nullptr;
}

int h264_set_ratecontrol(tVcCodecContext& context) {
    return Configure(context, [&](h264e_params& params) {
        params.rc_mode = RcMode(context.params.rc_mode);
        params.bitrate_kbps = context.params.bit_rate / 1000;
        params.rc_buffer_size = context.params.rc_buffer_size;
        params.min_qp = context.params.qp_min;
        params.max_qp = context.params.qp_max;
    });
}

int h264_set_framerate(tVcCodecContext& context) {
    return Configure(context, [&](h264e_params& params) {
        params.fps_num = context.time_base.den;
        params.fps_den = context.time_base.num;
    });
}

int h264_set_gop(tVcCodecContext& context) {
    return Configure(context, [&](h264e_params& params) {
        params.idr_interval = context.params.key_interval;
        params.reference_frames = context.settings.reference_frames;
    });
}

int h264_set_slice_groups(tVcCodecContext& context) {
    const tVcSliceGroups& groups = context.slice_groups;
    h264e_params checked;
    checked.width = checked.height = 1 << 14;
    const auto change = [&](h264e_params& params) {
        params.slice_groups = int32_t(std::clamp(groups.count, 1u, kMaxSliceGroups + 1u));
        params.slice_group_map_type = h264e_map_type(groups.map);
        params.run_length = groups.run_length;
        params.max_slice_bytes = 0;
    };
    change(checked);
    if (!checked.IsValid()) return -1;
    return context.priv_data ? Configure(context, change) : 0;
}

int h264_set_coder_flags_and_speed(tVcCodecContext& context) {
    if (!context.priv_data) return 0;
    return Configure(context, [&](h264e_params& params) {
        const uint32_t options = context.settings.options;
        params.deblocking = options & kVcOptionDeblocking;
        params.intra4x4_enabled = options & kVcOptionIntra4x4;
        params.partitions_enabled = options & kVcOptionPartitions;
        params.subpel_enabled = options & kVcOptionSubpel;
        params.grey_chroma = options & kVcOptionLumaOnly;
        constexpr int32_t kEffort[4] = {1, 0, -1, -2};
        if (context.params.speed_level < 0 || context.params.speed_level > 3) return;
        params.neighbour_candidates = context.params.speed_level < 3;
        params.search_effort = kEffort[context.params.speed_level];
    });
}

int h264_set_mb_callback(tVcCodecContext& context) {
    return Configure(context, [&](h264e_params& params) {
        params.mb_qp_offset_cb = context.mb_callback;
        params.mb_qp_offset_user = context.mb_callback_user;
    });
}

int h264_set_rc_options(tVcCodecContext& context) {
    return Configure(context, [&](h264e_params& params) {
        params.overflow_skip = context.params.overflow_skip;
        params.underflow_fill = context.params.underflow_fill;
    });
}
