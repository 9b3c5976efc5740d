/*
 * Drives the codec library for one stream of packets. DecodeRTP compares a packet with last_ to
 * find losses and unfinished pictures and keeps a pointer to it; RetrieveFrame then feeds its
 * payload to the library, at each call from where the last one stopped, until it returns false.
 * hasKeyPicture_ turns false on a loss, an error or a reopening, and true with the next key
 * picture. Open, needed at creation, also gives the library a new start in the middle of a stream.
 */
#include "video/receive/decoder.h"

#include <span>
#include <utility>

#include "base/log.h"

std::unique_ptr<tiVideoDecoder> tDecoder::Create(const tVideoCodecDescriptor& descriptor,
                                                 tLog* log) {
    std::unique_ptr<tDecoder> decoder(new tDecoder(descriptor, log));
    // The constructor leaves handle_ empty when the library fails, so this is tested before Open
    // uses it. Either failure destroys the decoder and gives null.
    return decoder->handle_ && decoder->Open("tDecoder::tDecoder") ? std::move(decoder) : nullptr;
}

tDecoder::tDecoder(const tVideoCodecDescriptor& descriptor, tLog* log)
    : descriptor_(descriptor), log_(log) {
    tVcDecoderHandle* handle = nullptr;
    const tVcResult result = VcDecCreate(&handle, tVcCodecType::H264);
    if (result != tVcResult::Ok) {
        LogPrintfSafe(log_, kLogErrors,
                      "TvVDec [%p]: tDecoder::tDecoder: Can't create decoder (codec type - %X), "
                      "err = %X",
                      static_cast<void*>(this), static_cast<uint32_t>(tVcCodecType::H264),
                      static_cast<uint32_t>(result));
        return;
    }
    handle_.reset(handle);
    const uint32_t options = kVcOptionRtpPayloads | kVcOptionLowDelay;
    // A failure here is logged and no more: handle_ is set, so Create goes on.
    Check(VcDecSetSettings(handle, &options), " tDecoder::tDecoder: Can't set decoder settings");
}

bool tDecoder::Check(tVcResult result, const char* what) const {
    if (result == tVcResult::Ok) return true;
    LogPrintfSafe(log_, kLogErrors, "TvVDec [%p]: %s, err = %X", static_cast<const void*>(this),
                  what, static_cast<uint32_t>(result));
    return false;
}

bool tDecoder::Open(const char* caller) {
    hasKeyPicture_ = false;
    const tVcResult result = VcDecOpen(handle_.get());
    if (result == tVcResult::Ok) return true;
    LogPrintfSafe(log_, kLogErrors, "TvVDec [%p]: %s: Can't open decoder, err = %X",
                  static_cast<void*>(this), caller, static_cast<uint32_t>(result));
    return false;
}

void tDecoder::Reset() {
    LogPrintfSafe(log_, kLogWarnings, "TvVDec [%p]: Reset decoder", static_cast<void*>(this));
    packet_ = nullptr;
    // With no last packet the next one counts as following, whatever its number.
    last_.reset();
    Open("tDecoder::Reset");
}

bool tDecoder::GetParams(tVideoDecoderParams& params) {
    tImageFormat format;
    tVcPostfilterSettings filters;
    if (!Check(VcDecGetDestFormat(handle_.get(), &format),
               "tDecoder::GetParams: Can't get dest image format") ||
        !Check(VcDecGetPostfilter(handle_.get(), &filters),
               "tDecoder::GetParams: Can't get decoder flags")) {
        return false;
    }
    params = {.format = format,
              .deblock = filters.deblocking,
              .dering = filters.deringing,
              .keepState = keepState_};
    return true;
}

bool tDecoder::SetParams(const tVideoDecoderParams& params) {
    if (params.format) {
        tImageFormat format = *params.format;
        if (format.format > kGrey8) format.format = kI420;
        if (!Check(VcDecSetDestFormat(handle_.get(), &format),
                   "tDecoder::SetParams: Can't set dest image format"))
            return false;
        LogPrintfSafe(log_, kLogWarnings,
                      "TvVDec [%p]: tDecoder::SetParams: dest image format changed to dst=%u,%u",
                      static_cast<void*>(this), params.format->width, params.format->height);
    }
    // By now a new format is in force, and it stays so if the filters fail.
    if ((params.deblock || params.dering) && !SetPostfilter(params)) return false;
    keepState_ = params.keepState.value_or(keepState_);
    return true;
}

bool tDecoder::SetPostfilter(const tVideoDecoderParams& params) {
    // The present settings are read first, so a filter that params doesn't name keeps its state.
    tVcPostfilterSettings filters;
    if (!Check(VcDecGetPostfilter(handle_.get(), &filters),
               "tDecoder::SetParams: Can't get postfilter settings"))
        return false;
    filters.deblocking = params.deblock.value_or(filters.deblocking);
    filters.deringing = params.dering.value_or(filters.deringing);
    if (!Check(VcDecSetPostfilter(handle_.get(), &filters),
               "tDecoder::SetParams: Can't set postfilter settings"))
        return false;
    // opt has deblocking as 1 and deringing as 2, so both together give 3.
    LogPrintfSafe(log_, kLogWarnings,
                  "TvVDec [%p]: tDecoder::SetParams: postfilter flags changed to opt=%X",
                  static_cast<void*>(this), filters.deblocking + 2u * filters.deringing);
    return true;
}

bool tDecoder::DecodeRTP(const RTP_Packet& packet) {
    // The cast lets the number wrap: after 65535 comes 0. With keepState_ set, a gap doesn't count
    // as a loss.
    const bool follows =
        !last_ || keepState_ || packet.sequence == static_cast<uint16_t>(last_->sequence + 1);
    // Example: after number 10 an empty 11 moves last_ on and 12 follows; an empty 12 leaves it at
    // 10, and 13 shows as a loss.
    if (packet.payloadSize == 0) {
        // Belongs to no picture. A loss before it shows at the next packet.
        if (last_ && follows) last_->sequence = packet.sequence;
        return false;
    }
    afterLoss_ = !follows;
    if (afterLoss_) hasKeyPicture_ = false;
    // Without a loss only the marker is missing: some senders set none.
    if (afterLoss_ && packet.rtpTimestamp != last_->timestamp && !last_->endsPicture) {
        // The last picture lost its end and this packet belongs to another one, so the library
        // starts anew rather than go on with half a picture. last_ has a value here, since without
        // one follows is true.
        LogPrintfSafe(log_, kLogWarnings, "TvVDec [%p]: tDecoder::RetrieveFrame: Reset decoder",
                      static_cast<void*>(this));
        // On failure last_ stays as it was, so the next packet is measured against the same
        // position.
        if (!Open("tDecoder::tDecoder::RetrieveFrame")) return false;
    }
    last_ = Position{packet.rtpTimestamp, packet.sequence, packet.marker != 0};
    // Just the pointer is kept: the caller leaves the packet and its payload in place until
    // RetrieveFrame returns false.
    packet_ = &packet;
    consumed_ = 0;
    return true;
}

bool tDecoder::RetrieveFrame(Picture& picture) {
    if (!packet_) return false;
    const std::span<const uint8_t> payload(packet_->payload, packet_->payloadSize);
    // Example: if 600 of 1000 bytes were consumed with a picture, the next call passes the last
    // 400.
    const tVcDecInput input{.data = payload.subspan(consumed_),
                            .time_ms = static_cast<uint32_t>(packet_->mediaTimestamp),
                            // What is left of a payload has nothing missing before it.
                            .after_loss = afterLoss_ && consumed_ == 0,
                            .ends_picture = packet_->marker != 0};
    tVcDecOutput output;
    const tVcResult result = VcDecDecode(handle_.get(), input, output);
    consumed_ += output.consumed;
    if (output.has_errors) hasKeyPicture_ = false;
    // A failed payload is dropped with its rest; after Ok the packet stays while bytes are left,
    // as they may hold another picture.
    if (result != tVcResult::Ok || consumed_ >= payload.size()) packet_ = nullptr;
    if (result != tVcResult::Ok) {
        // NoPicture also ends the caller's loop but isn't logged as a failure, as a payload
        // needn't complete a picture.
        if (result != tVcResult::NoPicture) {
            LogPrintfSafe(log_, kLogErrors,
                          "TvVDec [%p]: tDecoder::RetrieveFrame: Can't decode bitstream,%s%s "
                          "err = %X; SN=%u; RTS=%lu",
                          static_cast<void*>(this),
                          output.picture.plane[0] ? " destination image is set," : "",
                          consumed_ < payload.size() ? " size is modified," : "",
                          static_cast<uint32_t>(result), last_->sequence,
                          static_cast<unsigned long>(last_->timestamp));
        }
        return false;
    }
    if (output.is_key) {
        LogPrintfSafe(log_, kLogErrors,
                      "TvVDec [%p]: tDecoder::RetrieveFrame: key frame is received, intra Time=%u; "
                      "SN=%u; RTS=%lu",
                      static_cast<void*>(this), output.time_ms, last_->sequence,
                      static_cast<unsigned long>(last_->timestamp));
    }

    picture = {output.picture, output.time_ms, output.is_key};
    hasKeyPicture_ |= output.is_key;
    return true;
}
