/*
 * Connects the codec library's interface to the H.264 coder. Opening and changing settings both
 * translate the whole of tH264Encoder into coder parameters, so the two can't drift apart. For
 * each picture the time is checked and settled, the coder fills its list of NAL units, and these
 * are written out as a byte stream. The time of the last picture written successfully is the base
 * for the next.
 */
#include "vcodec/h264/encoder.h"

#include <algorithm>
#include <new>

#include "vcodec/h264/picture_driver.h"

namespace {

constexpr int64_t kMicrosecondsPerSecond = 1000000;

h264e_rc_mode RcMode(tVcRcMode mode) {
    switch (mode) {
        case tVcRcMode::Picture:
            return h264e_rc_mode::Picture;
        case tVcRcMode::Buffer:
        case tVcRcMode::Buffer2:
            return h264e_rc_mode::Buffer;
        // Any mode not named above ends up here, including one added to the enum later.
        default:
            return h264e_rc_mode::BufferAlt;
    }
}

h264e_params Params(const tH264Encoder& encoder) {
    const tVcEncParams& from = encoder.params;
    const tVcSliceGroups& groups = encoder.slice_groups;
    const uint32_t options = encoder.settings.options;
    h264e_params params;
    params.width = encoder.settings.width;
    params.height = encoder.settings.height;
    params.reference_frames = encoder.settings.reference_frames;
    params.deblocking = options & kVcOptionDeblocking;
    params.intra4x4_enabled = options & kVcOptionIntra4x4;
    params.partitions_enabled = options & kVcOptionPartitions;
    params.subpel_enabled = options & kVcOptionSubpel;
    params.grey_chroma = options & kVcOptionLumaOnly;

    // The time base is seconds for each picture, so its parts change places: 1001/30000 becomes
    // 30000/1001 pictures a second.
    params.fps_num = encoder.time_base.den;
    params.fps_den = encoder.time_base.num;
    params.idr_interval = from.key_interval;
    params.rc_mode = RcMode(from.rc_mode);
    // Whole kilobits only: 1999 bits become 1, and less than 1000 become 0.
    params.bitrate_kbps = from.bit_rate / 1000;
    params.rc_buffer_size = from.rc_buffer_size;
    params.min_qp = from.qp_min;
    params.max_qp = from.qp_max;
    params.overflow_skip = from.overflow_skip;
    params.underflow_fill = from.underflow_fill;
    // Speed 0 gives the most effort, 1, and speed 3 or more the least, -2. Speeds outside the
    // table are clamped to its ends.
    constexpr int32_t kEffort[4] = {1, 0, -1, -2};
    params.neighbour_candidates = from.speed_level < 3;
    params.search_effort = kEffort[std::clamp(from.speed_level, 0, 3)];

    // Zero groups mean one. Too many become one above the limit, so they still look like too many,
    // and a huge count can't turn negative in the cast.
    params.slice_groups = int32_t(std::clamp(groups.count, 1u, kMaxSliceGroups + 1u));
    params.slice_group_map_type = h264e_map_type(groups.map);
    params.run_length = groups.run_length;
    params.mb_qp_offset_cb = encoder.mb_callback;
    params.mb_qp_offset_user = encoder.mb_callback_user;
    return params;
}

// The picture's own time, or one picture after the last.
int64_t PictureTime(const tH264Encoder& encoder, const tVcFrame& frame) {
    if (frame.pts != kVcNoTime) return frame.pts;
    if (encoder.last_timestamp == kVcNoTime) return 0;
    // A denominator of zero or less counts as 1, which keeps the division below defined. Adding
    // half of it rounds to the nearest: 1001/30000 advances the time by 33367 microseconds.
    const int64_t den = std::max(encoder.time_base.den, 1);
    return encoder.last_timestamp +
           (encoder.time_base.num * kMicrosecondsPerSecond + den / 2) / den;
}

// The NAL units as a byte stream; -1 when they don't fit.
int WriteUnits(tH264Encoder& encoder, std::span<uint8_t> out) {
    std::vector<size_t>& sizes = encoder.unit_sizes;
    sizes.clear();
    size_t total = 0;
    for (const h264e_nal& nal : encoder.coder->nals) {
        // Each unit goes right behind the one before, into what is left of the output. A size of 0
        // means failure and ends the whole picture.
        const size_t size = h264e_write_nal(out.subspan(total), true, nal);
        if (size == 0) return -1;
        sizes.push_back(size);
        total += size;
    }
    if (!encoder.unit_callback) return int(total);

    // Only now: a picture goes out whole or not at all.
    size_t start = 0;
    for (size_t i = 0; i < sizes.size(); ++i) {
        encoder.unit_callback(encoder.unit_user, out.subspan(start, sizes[i]),
                              i + 1 == sizes.size());
        start += sizes[i];
    }
    return int(total);
}

}  // namespace

bool h264_accepts(const tVcSliceGroups& groups) {
    tH264Encoder encoder;
    encoder.slice_groups = groups;
    // That is 1024 x 1024 macroblocks, so a small picture is no reason to refuse the groups.
    // Everything else keeps its defaults.
    encoder.settings.width = encoder.settings.height = 1 << 14;
    return Params(encoder).IsValid();
}

bool h264_encode_init(tH264Encoder& encoder) {
    encoder.last_timestamp = kVcNoTime;
    try {
        encoder.coder = h264e_create(Params(encoder), encoder.cpu_features);
        if (encoder.coder) encoder.unit_sizes.reserve(encoder.coder->nals.capacity());
    } catch (const std::bad_alloc&) {
        // Memory can also run out in the reserve, when the coder already exists. Dropping it
        // leaves the encoder closed and not half open.
        encoder.coder.reset();
    }
    return encoder.coder != nullptr;
}

bool h264_set_params(tH264Encoder& encoder) {
    return !encoder.coder || h264e_reconfigure(Params(encoder), *encoder.coder);
}

int h264_encode(tH264Encoder& encoder, std::span<uint8_t> out, const tVcFrame& picture) {
    if (!encoder.coder || !picture.plane[0]) return -1;
    // Times must strictly increase. A picture without one passes, as PictureTime puts it behind
    // the last.
    if (encoder.last_timestamp != kVcNoTime && picture.pts != kVcNoTime &&
        picture.pts <= encoder.last_timestamp) {
        return -1;
    }
    h264e_frame frame;
    std::ranges::copy(picture.plane, frame.planes);
    std::ranges::copy(picture.stride, frame.strides);
    // The key flag counts only together with the Intra type; a reference index of -1 is enough by
    // itself.
    frame.is_key = (picture.key_frame && picture.pict_type == tVcPictureType::Intra) ||
                   picture.reference_index == -1;
    const int64_t time = PictureTime(encoder, picture);

    h264e_context& ctx = *encoder.coder;
    if (!h264e_encode_picture(ctx, frame, picture.reference_index, picture.store_index, time)) {
        return -1;
    }
    tVcFrame& coded = encoder.coded_frame;
    coded.pts = time;
    // Taken from the slice and not from the request, since the coder may have a key picture due
    // for its own reasons, such as changed parameter sets.
    coded.key_frame = ctx.slice.is_idr;
    coded.pict_type = ctx.slice.is_idr ? tVcPictureType::Intra : tVcPictureType::Predicted;
    // On failure the last time stays as it was, so the next picture may carry the same time again.
    const int size = WriteUnits(encoder, out);
    // When it doesn't fit, the receiver never sees this picture, so nothing may build on it.
    if (size < 0)
        ctx.needs_idr = true;
    else
        encoder.last_timestamp = time;
    return size;
}
