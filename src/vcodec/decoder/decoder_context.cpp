/*
 * Turns byte stream data or RTP payloads into pictures in the caller's format. vc_dec_decode first
 * feeds what the last payload left in pending, then the new input, and has Output crop, filter and
 * convert a finished picture. The formats work as a pair: wanted keeps the caller's zeros,
 * destination is filled in anew from it for each picture. Options can be set only while the
 * decoder is closed; closing drops pending data, time and size but keeps options and formats.
 */
#include "vcodec/decoder/decoder_context.h"

#include <algorithm>
#include <new>

#include "vcodec/h264/packets/rtp_depacketizer.h"

namespace {

using tOutcome = tH264StreamDecoder::tOutcome;

// What a decoder's options are reported with; the others are the encoder's.
constexpr uint32_t kDecoderOptions = 0x200C003F;

// Fills in what the caller left open. False when no picture can have this format.
bool FollowPicture(const tVcDecoderContext& decoder, tVcImageFormat& format) {
    if (format.width == 0) format.width = decoder.width;
    if (format.height == 0) format.height = decoder.height;
    const auto usual = vc_picture_layout(format.format, format.width, format.height);
    if (!usual) return false;
    for (int i = 0; i < 3; ++i) {
        if (format.linesize[i] == 0) format.linesize[i] = usual->linesize[i];
    }
    return vc_format_valid(format);
}

// The visible part of a decoded picture.
tVcPicture Crop(const tVcFrame& frame, int32_t& width, int32_t& height) {
    int32_t left = 0, top = 0;
    // Cropping that would leave nothing is ignored in that direction. With a height of 1088 and
    // crop_bottom 8, 8 < 1088 holds and height becomes 1080.
    if (frame.crop_left + frame.crop_right < width) {
        left = frame.crop_left;
        width -= left + frame.crop_right;
    }
    if (frame.crop_top + frame.crop_bottom < height) {
        top = frame.crop_top;
        height -= top + frame.crop_bottom;
    }
    tVcPicture picture = frame;
    picture.data[0] += ptrdiff_t(top) * picture.linesize[0] + left;
    for (int i = 1; i < 3; ++i) {
        // Chroma has half the resolution, so an offset of 4 across and 2 down moves these planes
        // by 2 and 1.
        picture.data[i] += ptrdiff_t(top / 2) * picture.linesize[i] + left / 2;
    }
    return picture;
}

void TakeOutColours(tVcDecoderContext& decoder, tVcPicture& picture, int32_t width,
                    int32_t height) {
    const int32_t row = vc_chroma_size(width);
    // Both chroma planes share this buffer. resize puts 128, which is no colour, into new bytes
    // only, so nothing may write through these planes.
    decoder.grey.resize(size_t(row) * size_t(vc_chroma_size(height)), 128);
    for (int i = 1; i < 3; ++i) {
        picture.data[i] = decoder.grey.data();
        picture.linesize[i] = row;
    }
}

// Brings the stream's last picture into the caller's format.
tVcResult Output(tVcDecoderContext& decoder, tVcDecOutput& output) {
    const tVcFrame& frame = decoder.stream.Picture();
    int32_t width = decoder.stream.Width(), height = decoder.stream.Height();
    tVcPicture picture = Crop(frame, width, height);
    if (decoder.post_filters.IsOn()) {
        // The quantisers cover the uncropped picture, so their row length comes from the stream's
        // width: 1288 gives 81.
        const int32_t macroblocks = (decoder.stream.Width() + 15) / 16;
        picture = decoder.post_filters.Run(picture, width, height, decoder.stream.Quantisers(),
                                           macroblocks);
    }
    if (decoder.options & kVcOptionLumaOnly) TakeOutColours(decoder, picture, width, height);

    const int half = decoder.options & kVcOptionHalfSize ? 1 : 0;
    // Rounds up, so that 1279 becomes 640 and a side of 1 doesn't vanish. An open size follows
    // these values; a size the caller gave isn't halved.
    decoder.width = (width + half) >> half;
    decoder.height = (height + half) >> half;
    tVcImageFormat& format = decoder.destination;
    format = decoder.wanted;
    if (!FollowPicture(decoder, format)) {
        // Drops the format that can't be met, so that it doesn't fail the next picture too.
        decoder.wanted = format = {};
        return tVcResult::BadPicture;
    }
    if (!decoder.converter.Init({format.format, format.width, format.height},
                                {tVcPixelFormat::Yuv420p, width, height}, &format.linesize)) {
        return tVcResult::OutOfMemory;
    }
    const tVcPicture* converted = decoder.converter.Run(picture);
    if (!converted) return tVcResult::Failed;
    for (int i = 0; i < 3; ++i) {
        format.linesize[i] = converted->linesize[i];
        // The caller gets the address of the first plane alone and finds the others by these
        // distances; a plane that is missing has 0.
        format.offset[i] =
            converted->data[i] ? uint32_t(converted->data[i] - converted->data[0]) : 0;
    }

    // A picture without a time has the last one's.
    if (frame.input_time != kVcNoTime) decoder.time_ms = uint32_t(frame.input_time / 1000);
    decoder.after_loss = frame.after_loss;
    output.picture = converted->data[0];
    output.time_ms = decoder.time_ms;
    output.is_key = frame.key_frame;
    return tVcResult::Ok;
}

std::span<const uint8_t> Unpack(tVcDecoderContext& decoder, std::span<const uint8_t> payload) {
    // The buffer only grows. pending points into it, which is why vc_dec_decode spends pending
    // before it unpacks again.
    decoder.unpacked.resize(std::max(decoder.unpacked.size(), h264_rtp_unpack_size(payload)));
    return std::span(decoder.unpacked).first(h264_rtp_unpack(decoder.unpacked, payload));
}

tH264StreamDecoder::tResult Feed(tVcDecoderContext& decoder, const tVcDecInput& input) {
    const int64_t time = input.time_ms ? int64_t(*input.time_ms) * 1000 : kVcNoTime;
    return decoder.stream.Decode({input.data, time, input.after_loss, input.ends_picture});
}

// What the last call left over. Whether it gave a picture.
bool DecodePending(tVcDecoderContext& decoder, tVcDecOutput& output) {
    if (decoder.pending.data.empty()) return false;
    const auto result = Feed(decoder, decoder.pending);
    decoder.pending.data = decoder.pending.data.subspan(result.consumed);
    output.has_errors = result.has_errors;
    return result.outcome == tOutcome::Picture;
}

}  // namespace

std::unique_ptr<tVcDecoderContext> vc_dec_create() {
    return std::unique_ptr<tVcDecoderContext>(new (std::nothrow) tVcDecoderContext);
}

tVcResult vc_dec_set_settings(tVcDecoderContext& decoder, uint32_t options) {
    constexpr uint32_t kBothInputs = kVcOptionWholePictures | kVcOptionRtpPayloads;
    if (decoder.is_open) return tVcResult::WrongState;
    if (options & ~kVcOptionsAllowed) return tVcResult::InvalidOptions;
    if ((options & kBothInputs) == kBothInputs) return tVcResult::InvalidOptions;
    decoder.options = options & kDecoderOptions;
    return tVcResult::Ok;
}

tVcResult vc_dec_set_dest_format(tVcDecoderContext& decoder, const tVcImageFormat& format) {
    decoder.wanted = decoder.destination = format;
    tVcImageFormat followed = format;
    // When this fails with a width of 0, there is no size to follow yet. The format is kept and
    // Output tries it with the first picture.
    if (FollowPicture(decoder, followed)) {
        decoder.destination = followed;
    } else if (followed.width != 0) {
        decoder.wanted = decoder.destination = {};
        return tVcResult::BadPicture;
    }
    return tVcResult::Ok;
}

tVcResult vc_dec_open(tVcDecoderContext& decoder) {
    vc_dec_close(decoder);
    decoder.stream.ExportQuantisers(decoder.post_filters.NeedsQuantisers());
    decoder.is_open = decoder.stream.Open();
    return decoder.is_open ? tVcResult::Ok : tVcResult::Failed;
}

void vc_dec_close(tVcDecoderContext& decoder) {
    decoder.stream.Close();
    decoder.pending = {};
    decoder.time_ms = 0;
    decoder.width = decoder.height = 0;
    decoder.is_open = false;
}

tVcResult vc_dec_decode(tVcDecoderContext& decoder, const tVcDecInput& input,
                        tVcDecOutput& output) {
    output = {};
    if (!decoder.is_open) return tVcResult::WrongState;
    // consumed stays 0 here, since the new input wasn't touched, and the caller has to bring it
    // again.
    if (DecodePending(decoder, output)) return Output(decoder, output);

    const bool has_payloads = decoder.options & kVcOptionRtpPayloads;
    tVcDecInput stream = input;
    if (has_payloads) stream.data = Unpack(decoder, input.data);
    // An empty input is how a caller gets the last picture out: with no more data to come, it has
    // to be ended here.
    if (input.data.empty() || decoder.options & kVcOptionWholePictures) stream.ends_picture = true;
    const auto result = Feed(decoder, stream);

    output.consumed = result.consumed;
    output.has_errors |= result.has_errors;
    if (has_payloads) {
        // A payload of the next picture comes again as it is; half a payload can't.
        const auto rest = stream.data.subspan(result.consumed);
        // If 600 of 900 unpacked bytes were consumed, the payload counts as used and 300 bytes go
        // to pending. Its loss was reported with the first part, so pending carries none.
        const bool comes_again = result.consumed == 0 && !rest.empty();
        output.consumed = comes_again ? 0 : input.data.size();
        if (!comes_again) decoder.pending = {rest, input.time_ms, false, input.ends_picture};
    }
    switch (result.outcome) {
        case tOutcome::Picture:
            return Output(decoder, output);
        case tOutcome::Failed:
            return tVcResult::Failed;
        default:
            return tVcResult::NoPicture;
    }
}
