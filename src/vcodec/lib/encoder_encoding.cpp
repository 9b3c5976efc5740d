/*
 * Takes a caller's picture to coded bytes and RTP packets, and measures the stream on the way. A
 * picture is composed with its band if the handle has a conversion, then converted, filtered and
 * coded; the units of the coded picture reach the packer through the callback, which sends
 * finished packets to the caller. The time base is settled before coding from the durations of
 * earlier pictures, and the new picture is counted after it, so last_time still means the previous
 * picture until then. The statistics are read from the same averages.
 */
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "vcodec/lib/encoder_handle.h"

namespace {

constexpr int64_t kSecond = 1000000;
constexpr int64_t kRateTolerance = 3;  // pictures a second
constexpr uint64_t kRateScale = 30;    // for a finer mean

// Rounds halves up; `by` must not be 0. 1000000000 by 33367 is 29969.73 and gives 29970.
constexpr uint64_t DivideRounded(uint64_t value, uint64_t by) {
    return (value + by / 2) / by;
}

// The coder plans with the rate at which pictures really come.
void FollowFrameRate(tVcEncoderHandle& encoder) {
    const uint64_t duration = vc_avg_get(*encoder.averages.duration);
    // The counter isn't reset when the rate is left alone, so after the tenth picture the check
    // runs at each further one until a change is made.
    if (++encoder.pictures_since_rate_check < kVcRateCheckInterval || duration == 0) return;

    const auto measured = int64_t(DivideRounded(1000 * kSecond, duration));  // in 1000 s
    const tVcRational& set = encoder.codec.time_base;
    // Cross-multiplied to stay in integers: the set rate is den / num. With 1001/30000 s set and
    // 40000 us measured, 25000 * 1001 - 1000 * 30000 is -4975000, beyond the 3003000 allowed, so
    // the time base becomes 1000/25000.
    if (std::abs(measured * set.num - 1000 * int64_t(set.den)) <=
        1000 * int64_t(set.num) * kRateTolerance) {
        return;
    }
    vc_enc_set_time_base(encoder, {1000, int32_t(std::min(measured, kSecond))});
    encoder.pictures_since_rate_check = 0;
}

void ReturnToAskedFrameRate(tVcEncoderHandle& encoder) {
    const tVcRational& asked = encoder.codec.params.frame_rate;
    const tVcRational seconds{asked.den, asked.num};
    if (encoder.codec.time_base == seconds) return;
    vc_enc_set_time_base(encoder, seconds);
    // A full counter lets the next timed picture that isn't a slide be checked at once, without a
    // wait for ten more.
    encoder.pictures_since_rate_check = kVcRateCheckInterval;
}

// The first pictures after a change to slides still come as fast as before.
bool IsSlide(const tVcEncoderHandle& encoder, int64_t time) {
    // The first picture after opening has no predecessor and is no slide; neither is one that
    // comes exactly half a second after the last.
    return vc_enc_are_slides(encoder.codec.params) && encoder.last_time != kVcNoTime &&
           time - encoder.last_time > kSecond / 2;
}

void CountKeyPicture(tVcEncoderHandle& encoder, std::optional<uint32_t> time_ms) {
    if (!encoder.codec.coded_frame.key_frame) {
        ++encoder.pictures_since_key;
        return;
    }
    // 0 means that nothing was coded since opening, so the first key picture closes no interval.
    if (encoder.pictures_since_key != 0) {
        vc_avg_add(*encoder.averages.key_interval, encoder.pictures_since_key);
    }
    // The key picture counts itself: with 49 others after it, the next key picture finds 50.
    encoder.pictures_since_key = 1;
    encoder.last_key_time_ms = time_ms;
}

void CountRate(tVcEncoderHandle& encoder, int64_t time, uint64_t bytes) {
    const tVcRational& picture = encoder.codec.time_base;
    const int64_t duration =
        encoder.last_time != kVcNoTime
            ? time - encoder.last_time
            : int64_t(DivideRounded(uint64_t(picture.num) * kSecond, uint64_t(picture.den)));
    // Set before the return below, so that a pause spoils one duration and the next one is
    // measured from its end.
    encoder.last_time = time;
    // After a pause the pictures come as before it. If it counted, each of the next ones would get
    // the bits of several.
    if (duration <= 0 || duration >= kSecond) return;
    // 2000 bytes in 40000 us are 400000 bit/s, stored as 12000000. A duration of 0 would divide by
    // zero here.
    vc_avg_add(*encoder.averages.rate,
               DivideRounded(bytes * 8 * kRateScale * kSecond, uint64_t(duration)));
    vc_avg_add(*encoder.averages.duration, uint64_t(duration));
}

// The caller's picture as the coder takes it, or why there is none.
tVcResult Prepare(tVcEncoderHandle& encoder, const tPictureView& source, tVcFrame& frame) {
    const auto picture = encoder.converter.Run(source);
    if (!picture) return tVcResult::Failed;
    const auto clean = vc_prefilter_apply(encoder.prefilter, *picture);
    if (!clean) return tVcResult::Failed;
    // Assigns the picture part of the frame alone; Encode fills in time, type and slots
    // afterwards.
    static_cast<tPictureView&>(frame) = *clean;
    return tVcResult::Ok;
}

void SendPackets(tVcEncoderHandle& encoder, uint32_t time_ms, bool ends_picture) {
    const tVcEncSettings& settings = encoder.codec.settings;
    while (const uint32_t next = h264_rtp_pack_next_size(*encoder.packer)) {
        if (next > encoder.packet.size()) encoder.packet.resize(next);
        // Asked while the packet is still in the packer. Packets sent to make room for a unit
        // don't end the picture, whatever the packer says.
        const bool is_last = ends_picture && h264_rtp_pack_is_last(*encoder.packer);
        const uint32_t size = h264_rtp_pack_get(*encoder.packer, encoder.packet);
        if (size == 0) return;
        // The payload points into encoder.packet, which the next packet overwrites, so a callback
        // has to copy what it wants to keep.
        settings.packet_callback(
            {{encoder.packet.data(), size}, time_ms, encoder.packet_number++, is_last},
            settings.packet_context);
        vc_avg_add(*encoder.averages.size, size);
    }
}

tVcResult Encode(tVcEncoderHandle& encoder, std::span<uint8_t> out, size_t& written,
                 const tVcEncInput& input) {
    tH264Encoder& codec = encoder.codec;
    if (!codec.coder) return tVcResult::WrongState;
    if (out.empty()) return tVcResult::InvalidArgument;
    if (!input.picture.plane[0]) return tVcResult::Ok;  // the coder holds nothing back

    tVcFrame frame;
    if (const tVcResult result = Prepare(encoder, input.picture, frame); result != tVcResult::Ok) {
        return result;
    }
    if (input.time_ms) {
        frame.pts = int64_t(*input.time_ms) * 1000;
        if (encoder.last_time != kVcNoTime && frame.pts <= encoder.last_time) {
            // The refused time becomes the new reference, so a clock that was set back costs one
            // picture. After 5000 ms, a picture at 2000 ms is refused, but one at 2033 ms passes.
            encoder.last_time = codec.last_timestamp = frame.pts;
            return tVcResult::TimeNotLater;
        }
        if (IsSlide(encoder, frame.pts)) {
            ReturnToAskedFrameRate(encoder);
        } else {
            FollowFrameRate(encoder);
        }
    } else {
        ReturnToAskedFrameRate(encoder);
    }
    // A wish only: CountKeyPicture looks at the coded frame to see what the picture became.
    frame.key_frame = input.reference_index == -1;
    frame.pict_type = frame.key_frame ? tVcPictureType::Intra : tVcPictureType::None;
    frame.reference_index = input.reference_index;
    frame.store_index = input.store_index;

    const int size = h264_encode(codec, out, frame);
    if (size <= 0) return tVcResult::Failed;
    written = size_t(size);
    // With a packer, SendPackets has already added the packet sizes to this average; adding the
    // picture too would mix the two.
    if (!encoder.packer) vc_avg_add(*encoder.averages.size, written);
    CountKeyPicture(encoder, input.time_ms);
    // The coder's timestamp is used because a picture without time_ms brings none.
    CountRate(encoder, codec.last_timestamp, written);
    return tVcResult::Ok;
}

}  // namespace

void vc_enc_set_time_base(tVcEncoderHandle& encoder, tVcRational seconds) {
    // Keeps a picture from lasting more than a second: 5/1 becomes 5/5.
    seconds.den = std::max(seconds.den, seconds.num);
    encoder.codec.time_base = seconds;
    h264_set_params(encoder.codec);
}

bool vc_enc_are_slides(const tVcEncParams& asked) {
    // At less, they are single pictures on a line that is too narrow: larger ones, fewer of them.
    constexpr int32_t kScantRate = 16'000;
    return asked.frame_rate.num <= asked.frame_rate.den && asked.bit_rate > kScantRate;
}

void vc_enc_packet_callback(void* handle, std::span<const uint8_t> unit, bool is_last) {
    auto& encoder = *static_cast<tVcEncoderHandle*>(handle);
    if (!encoder.packer) return;
    const auto time_ms = uint32_t(encoder.codec.coded_frame.pts / 1000);

    auto added = h264_rtp_pack_add(*encoder.packer, unit, time_ms);
    // Pending means that the packer must be emptied before it takes the unit, so the same unit is
    // offered again after each round of sending.
    while (added == h264_rtp_pack_result::Pending) {
        SendPackets(encoder, time_ms, false);
        added = h264_rtp_pack_add(*encoder.packer, unit, time_ms);
    }
    // A unit that is neither Ready nor the last stays in the packer for now. The last one forces
    // everything out, so nothing waits for the next picture.
    if (added == h264_rtp_pack_result::Ready || is_last) SendPackets(encoder, time_ms, is_last);
}

tVcResult VcEncEncode(tVcEncoderHandle* handle, std::span<uint8_t> out, size_t* written,
                      const tVcEncInput& input) {
    size_t bytes = 0;
    size_t& count = written ? *written : bytes;
    // Cleared before the first check, so that a failed call reports 0 bytes.
    count = 0;
    if (!handle) return tVcResult::NoHandle;
    if (!handle->conversion) return Encode(*handle, out, count, input);

    if (!input.picture.plane[0]) return tVcResult::InvalidArgument;
    const auto composed = handle->conversion->Compose(input.picture);
    if (!composed) return tVcResult::BadPicture;
    // The slots and the time carry over; the copy differs in its picture alone.
    tVcEncInput with_band = input;
    with_band.picture = *composed;
    return Encode(*handle, out, count, with_band);
}

tVcResult VcEncGetStatistics(tVcEncoderHandle* handle, tVcEncStatistics* result) {
    if (!handle || !result) return tVcResult::NoHandle;
    tVcEncStatistics& statistics = *result = {};
    const tVcEncoderAverages& averages = handle->averages;
    statistics.bit_rate = uint32_t(DivideRounded(vc_avg_get(*averages.rate), kRateScale));
    statistics.coded_size = uint32_t(vc_avg_get(*averages.size));
    statistics.key_interval = uint32_t(vc_avg_get(*averages.key_interval));
    statistics.last_key_time_ms = handle->last_key_time_ms;
    const auto& coder = handle->codec.coder;
    // The coder is gone after closing, so this turns false, while the averages can still be read
    // until the next opening.
    statistics.motion_detected = coder && coder->motion_detected;

    // Cameras run at whole rates or at those of television, 1000/1001 of them.
    if (const auto duration = int64_t(vc_avg_get(*averages.duration))) {
        const int64_t whole = 10000 * kSecond, television = 10010 * kSecond;
        const auto a = int64_t(DivideRounded(uint64_t(whole), uint64_t(duration)));
        const auto b = int64_t(DivideRounded(uint64_t(television), uint64_t(duration)));
        // Takes the reading with the smaller rounding error. For 33367 us, a = 299697 is off by
        // 10201 and b = 299997 by 101, which gives 30000/1001. For 40000 us both are exact and b =
        // 250250 is taken, but 25025/1001 reduces to 25/1.
        const bool is_whole = std::abs(duration * b - television) > std::abs(duration * a - whole);
        const auto rate = int32_t(((is_whole ? a : b) + 5) / 10), scale = is_whole ? 1000 : 1001;
        const int32_t divisor = std::gcd(rate, scale);
        statistics.frame_rate = {rate / divisor, scale / divisor};
    }
    return tVcResult::Ok;
}
