/*
 * Offers one decoder through handles and result codes. VcDecDecode calls DecodeOne until a picture
 * can be shown, something fails or the input is used up; DecodeOne feeds pending data and new
 * input to the stream and lets Output crop, filter and convert; Deliver then shows the picture,
 * holds it back or, in conversion mode, takes it apart with band. The flag is_damaged links the
 * calls: a loss sets it and a whole key picture clears it. Options need a closed decoder, while
 * formats and filters may change at any time.
 */
#include <algorithm>
#include <memory>
#include <new>
#include <vector>

#include "vcodec/decoder/band_output.h"
#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/filter/post_filter_chain.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/lib/converter.h"
#include "vcodec/lib/decoder_interface.h"

// One decoder of the codec library, with all that stands between a payload and a caller's picture.
struct tVcDecoderHandle {
    uint32_t options = kVcOptionLowDelay;
    bool is_open = false;

    tH264StreamDecoder stream;
    std::vector<uint8_t> unpacked;  // what the last payload held, as a byte stream
    // Its data point into unpacked, so they must be used up before the next payload is unpacked.
    tVcDecInput pending;            // its rest, when it held two pictures

    tPostFilterChain post_filters;
    std::vector<uint8_t> grey;  // a chroma plane, for pictures without colours

    tImageFormat wanted = kVcAnySize;       // as the caller gave it; what is 0 follows the picture
    tImageFormat destination = kVcAnySize;  // as the last picture has it
    int32_t width = 0, height = 0;          // of the last picture before the converter
    tVcConverter converter;

    uint32_t time_ms = 0;     // of the last picture
    bool after_loss = false;  // the last picture may have damage

    bool converts = false;  // see kVcOptionConversion
    tBandOutput band;
    bool is_damaged = false;  // since something was lost, until a whole key picture
};

namespace {

using tOutcome = tH264StreamDecoder::tOutcome;

// What a decoder's options are reported with; the others are the encoder's.
constexpr uint32_t kDecoderOptions = 0x200C003F;

// Fills in what the caller left open. False when no picture can have this format.
bool FollowPicture(const tVcDecoderHandle& decoder, tImageFormat& format) {
    if (format.width == 0) format.width = uint32_t(decoder.width);
    if (format.height == 0) format.height = uint32_t(decoder.height);
    const auto usual = vc_picture_layout({format.width, format.height, format.format, {}});
    if (!usual) return false;
    for (size_t i = 0; i < 3; ++i) {
        if (format.stride[i] == 0) format.stride[i] = usual->stride[i];
    }
    return vc_picture_layout(format).has_value();
}

// The visible part of a decoded picture.
tPictureView Crop(const tVcFrame& frame) {
    const auto cut = [](int32_t before, int32_t after, uint32_t size) {
        // Without this check the unsigned size below would wrap round. 0 before and 8 after leave
        // 1080 of 1088; 600 and 600 leave nothing of 1088, so that side stays uncropped.
        const bool is_possible = before + after < int32_t(size);
        return is_possible ? std::pair(uint32_t(before), size - uint32_t(before + after))
                           : std::pair(0u, size);
    };
    const auto [left, width] = cut(frame.crop_left, frame.crop_right, frame.width);
    const auto [top, height] = cut(frame.crop_top, frame.crop_bottom, frame.height);
    return CropPicture(frame, left, top, width, height);
}

void TakeOutColours(tVcDecoderHandle& decoder, tPictureView& picture) {
    const uint32_t row = GetPlaneRowBytes(kI420, 1, picture.width);
    // One plane of 128, the value without colour, serves as both chroma planes. resize fills new
    // bytes only, so the content must stay untouched.
    decoder.grey.resize(size_t{row} * GetPlaneRows(kI420, 1, picture.height), 128);
    for (size_t i = 1; i < 3; ++i) {
        picture.plane[i] = decoder.grey.data();
        picture.stride[i] = row;
    }
}

// Brings the stream's last picture into the caller's format.
tVcResult Output(tVcDecoderHandle& decoder, tVcDecOutput& output) {
    const tVcFrame& frame = decoder.stream.Picture();
    tPictureView picture = Crop(frame);
    if (decoder.post_filters.IsOn()) {
        // Taken from the whole frame and not from the cropped picture, as the quantisers are
        // stored in rows of the frame's macroblocks.
        const auto macroblocks = int32_t(frame.width + 15) / 16;
        picture = decoder.post_filters.Run(picture, decoder.stream.Quantisers(), macroblocks);
    }
    if (decoder.options & kVcOptionLumaOnly) TakeOutColours(decoder, picture);

    const int half = decoder.options & kVcOptionHalfSize ? 1 : 0;
    // With half size on, 1279 x 719 becomes 640 x 360. These are the sizes that an open format
    // takes; the converter gets the full picture.
    decoder.width = int32_t(picture.width + half) >> half;
    decoder.height = int32_t(picture.height + half) >> half;
    // Starts from wanted again, so that sides left open follow a stream that changes its size.
    decoder.destination = decoder.wanted;
    if (!FollowPicture(decoder, decoder.destination)) {
        decoder.wanted = decoder.destination = kVcAnySize;
        return tVcResult::BadPicture;
    }
    if (!decoder.converter.Init(decoder.destination, picture)) return tVcResult::OutOfMemory;
    const auto converted = decoder.converter.Run(picture);
    if (!converted) return tVcResult::Failed;

    // A picture without a time has the last one's.
    if (frame.input_time != kVcNoTime) decoder.time_ms = uint32_t(frame.input_time / 1000);
    decoder.after_loss = frame.after_loss;
    output.picture = *converted;
    output.time_ms = decoder.time_ms;
    output.is_key = frame.key_frame;
    return tVcResult::Ok;
}

std::span<const uint8_t> Unpack(tVcDecoderHandle& decoder, std::span<const uint8_t> payload) {
    decoder.unpacked.resize(std::max(decoder.unpacked.size(), h264_rtp_unpack_size(payload)));
    return std::span(decoder.unpacked).first(h264_rtp_unpack(decoder.unpacked, payload));
}

tH264StreamDecoder::tResult Feed(tVcDecoderHandle& decoder, const tVcDecInput& input) {
    const int64_t time = input.time_ms ? int64_t(*input.time_ms) * 1000 : kVcNoTime;
    return decoder.stream.Decode({input.data, time, input.after_loss, input.ends_picture});
}

// What the last call left over. Whether it gave a picture.
bool DecodePending(tVcDecoderHandle& decoder, tVcDecOutput& output) {
    if (decoder.pending.data.empty()) return false;
    const auto result = Feed(decoder, decoder.pending);
    decoder.pending.data = decoder.pending.data.subspan(result.consumed);
    output.has_errors = result.has_errors;
    return result.outcome == tOutcome::Picture;
}

tVcResult FollowFormat(tVcDecoderHandle& decoder, const tImageFormat& format) {
    decoder.wanted = decoder.destination = format;
    tImageFormat followed = format;
    // Without a picture so far, a followed width of 0 is no error: wanted waits for the first
    // picture. With a width given, failure means that the format is refused and reset.
    if (FollowPicture(decoder, followed)) {
        decoder.destination = followed;
    } else if (followed.width != 0) {
        decoder.wanted = decoder.destination = kVcAnySize;
        return tVcResult::BadPicture;
    }
    return tVcResult::Ok;
}

tVcResult DecodeOne(tVcDecoderHandle& decoder, const tVcDecInput& input, tVcDecOutput& output) {
    output = {};
    if (!decoder.is_open) return tVcResult::WrongState;
    // Errors of the pending data are kept in output and joined below with those of the new input;
    // if a picture comes first, consumed is 0 and the input is still to be used.
    if (DecodePending(decoder, output)) return Output(decoder, output);

    const bool has_payloads = decoder.options & kVcOptionRtpPayloads;
    tVcDecInput stream = input;
    if (has_payloads) stream.data = Unpack(decoder, input.data);
    if (input.data.empty() || decoder.options & kVcOptionWholePictures) stream.ends_picture = true;
    const auto result = Feed(decoder, stream);

    output.consumed = result.consumed;
    output.has_errors |= result.has_errors;
    if (has_payloads) {
        // A payload of the next picture comes again as it is; half a payload can't.
        const auto rest = stream.data.subspan(result.consumed);
        // Nothing consumed means that the payload merely ended the picture before it, so it is
        // brought again. Otherwise the caller counts it as used up, and what lies behind the
        // finished picture waits in pending, without the loss, which belonged to the first part.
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

// Decides what the caller sees of a decoded picture.
tVcResult Deliver(tVcDecoderHandle& handle, tVcDecOutput& output) {
    const bool has_damage = handle.after_loss;
    // A key picture clears old damage before its own is looked at, so one that is damaged itself
    // leaves the flag set.
    if (output.is_key) handle.is_damaged = false;
    if (has_damage) handle.is_damaged = true;
    // After a loss followed by two predicted pictures and a whole key picture, the first has the
    // damage and is held back. The second is held back too, or gives the small copy in conversion
    // mode, and the key picture is shown in full.
    if (has_damage || (handle.is_damaged && !handle.converts)) return tVcResult::NoPicture;
    if (!handle.converts) return tVcResult::Ok;

    const auto picture = handle.band.Convert(output.picture, handle.is_damaged);
    output.picture = picture.value_or(tPictureView{});
    return picture ? tVcResult::Ok : tVcResult::BadPicture;
}

}  // namespace

tVcResult VcDecCreate(tVcDecoderHandle** handle, tVcCodecType type) {
    if (!handle) return tVcResult::NoHandle;
    *handle = nullptr;
    if (type != tVcCodecType::H264) return tVcResult::Failed;
    *handle = new (std::nothrow) tVcDecoderHandle;
    return *handle ? tVcResult::Ok : tVcResult::OutOfMemory;
}

tVcResult VcDecDestroy(tVcDecoderHandle** handle) {
    if (!handle || !*handle) return tVcResult::NoHandle;
    delete *handle;
    *handle = nullptr;
    return tVcResult::Ok;
}

tVcResult VcDecGetSettings(tVcDecoderHandle* handle, uint32_t* options) {
    if (!handle || !options) return tVcResult::NoHandle;
    *options = handle->options | (handle->converts ? kVcOptionConversion : 0);
    return tVcResult::Ok;
}

tVcResult VcDecSetSettings(tVcDecoderHandle* handle, const uint32_t* wanted) {
    constexpr uint32_t kBothInputs = kVcOptionWholePictures | kVcOptionRtpPayloads;
    if (!handle || !wanted) return tVcResult::NoHandle;
    if (handle->is_open) return tVcResult::WrongState;
    // The conversion bit lives in converts and not in options, so it is taken out before the
    // checks and VcDecGetSettings puts it back.
    const uint32_t options = *wanted & ~kVcOptionConversion;
    if (options & ~kVcOptionsAllowed) return tVcResult::InvalidOptions;
    if ((options & kBothInputs) == kBothInputs) return tVcResult::InvalidOptions;
    handle->options = options & kDecoderOptions;
    handle->converts = *wanted & kVcOptionConversion;
    // The band can only be taken from the picture as it was decoded.
    if (handle->converts) FollowFormat(*handle, kVcAnySize);
    return tVcResult::Ok;
}

tVcResult VcDecGetDestFormat(tVcDecoderHandle* handle, tImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    *format = handle->converts ? handle->band.Format() : handle->destination;
    return tVcResult::Ok;
}

tVcResult VcDecSetDestFormat(tVcDecoderHandle* handle, const tImageFormat* format) {
    if (!handle) return tVcResult::NoHandle;
    if (!format) return tVcResult::InvalidArgument;
    // In conversion mode the caller's format goes to the band, because Output has to go on
    // following the decoded picture.
    return handle->converts ? handle->band.SetFormat(*format) : FollowFormat(*handle, *format);
}

tVcResult VcDecGetPostfilter(tVcDecoderHandle* handle, tVcPostfilterSettings* settings) {
    if (!handle || !settings) return tVcResult::NoHandle;
    *settings = handle->post_filters.Settings();
    return tVcResult::Ok;
}

tVcResult VcDecSetPostfilter(tVcDecoderHandle* handle, const tVcPostfilterSettings* settings) {
    if (!handle || !settings) return tVcResult::NoHandle;
    tPostFilterChain& filters = handle->post_filters;
    filters.Set(*settings);
    // The filters may change while the decoder is open, so the stream hears at once whether it
    // must collect quantisers.
    handle->stream.ExportQuantisers(filters.NeedsQuantisers());
    return tVcResult::Ok;
}

tVcResult VcDecUseBudget(tVcDecoderHandle* handle, std::shared_ptr<tPictureBudget> budget) {
    if (!handle) return tVcResult::NoHandle;
    handle->stream.UseBudget(std::move(budget));
    return tVcResult::Ok;
}

tVcResult VcDecOpen(tVcDecoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    // Opening an open decoder starts it afresh; options, formats and filters stay.
    VcDecClose(handle);
    handle->stream.ExportQuantisers(handle->post_filters.NeedsQuantisers());
    handle->is_open = handle->stream.Open();
    return handle->is_open ? tVcResult::Ok : tVcResult::Failed;
}

tVcResult VcDecClose(tVcDecoderHandle* handle) {
    if (!handle) return tVcResult::NoHandle;
    handle->stream.Close();
    handle->pending = {};
    handle->time_ms = 0;
    handle->width = handle->height = 0;
    // is_damaged stays as it is: the first picture after reopening is a key picture, which clears
    // the flag if it is whole.
    handle->is_open = false;
    return tVcResult::Ok;
}

tVcResult VcDecDecode(tVcDecoderHandle* handle, const tVcDecInput& input, tVcDecOutput& output) {
    output = {};
    if (!handle) return tVcResult::NoHandle;
    // Remembered even if this call gives no picture, so that a later one without a loss of its own
    // is still judged by it.
    if (input.after_loss) handle->is_damaged = true;

    tVcDecInput rest = input;
    size_t consumed = 0;
    bool has_errors = false;
    tVcResult result;
    // A picture held back must not cost the data that ended it.
    do {
        // If a held-back picture was ended by 1000 bytes of which none were consumed, the next
        // round offers all 1000 again. With empty input the loop still runs once, to end the
        // picture.
        rest.data = input.data.subspan(consumed);
        result = DecodeOne(*handle, rest, output);
        consumed += output.consumed;
        has_errors |= output.has_errors;
        if (result == tVcResult::Ok) {
            result = Deliver(*handle, output);
            // The loss lies behind a picture that these data only ended.
            if (input.after_loss && consumed == 0) handle->is_damaged = true;
        }
    } while (result == tVcResult::NoPicture && consumed < input.data.size());

    // Clears the picture and time of one held back, but the caller still learns how far to advance
    // and whether errors occurred.
    if (result != tVcResult::Ok) output = {};
    output.consumed = consumed;
    output.has_errors = has_errors;
    return result;
}
