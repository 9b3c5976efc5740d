/*
 * Lets a client's functions do the decoding. DecodeRTP hands one payload to the client through
 * request_, the client leaves its picture in that same request_, and RetrieveFrame takes it from
 * there with the time of the packet. SetParams keeps the wanted picture in wanted_, from which the
 * request of each packet starts.
 */
#include "video/ext_video_decoder.h"

#include <algorithm>

#include "base/ids.h"
#include "base/owed_calls.h"
#include "video/client_video.h"

std::unique_ptr<tiVideoDecoder> tExtVideoDecoder::Create(const tVideoCodecDescriptor& descriptor,
                                                         tLog*) {
    return std::make_unique<tExtVideoDecoder>(descriptor);
}

// client_ refers to the client's own record without a copy, so the record must outlive the
// decoder, whose destructor still calls release.
tExtVideoDecoder::tExtVideoDecoder(const tVideoCodecDescriptor& descriptor)
    : descriptor_(descriptor),
      client_(*static_cast<const tZelVideoCodec*>(descriptor.client)),
      instance_(NextSourceId()) {}

tExtVideoDecoder::~tExtVideoDecoder() {
    const tClientCallScope scope(ClientCall::Data);
    if (client_.release) client_.release(client_.context, instance_, 1);
}

void tExtVideoDecoder::CallClient(tZelVideoDecodeRequest* request) {
    const tClientCallScope scope(ClientCall::Data);
    if (client_.decode) client_.decode(client_.context, instance_, request);
}

void tExtVideoDecoder::Reset() {
    CallClient(nullptr);
}

bool tExtVideoDecoder::GetParams(tVideoDecoderParams& params) {
    const tZelPicture& picture = request_.picture;
    params = {};
    params.format = {picture.width,
                     picture.height,
                     FromClientPixels(picture.pixels).value_or(kNoImageFormat),
                     {picture.strides[0], picture.strides[1], picture.strides[2]}};
    return true;
}

bool tExtVideoDecoder::SetParams(const tVideoDecoderParams& params) {
    if (!params.format) return true;
    wanted_.width = params.format->width;
    wanted_.height = params.format->height;
    // A pixel format that the client's side lacks keeps the earlier one, while size and strides
    // still change.
    wanted_.pixels = ToClientPixels(params.format->format).value_or(wanted_.pixels);
    std::copy_n(params.format->stride.begin(), 3, wanted_.strides);
    request_.picture = wanted_;
    return true;
}

bool tExtVideoDecoder::DecodeRTP(const RTP_Packet& packet) {
    timestamp_ = static_cast<uint32_t>(packet.mediaTimestamp);
    request_ = {packet.payload, packet.payloadSize, wanted_};
    CallClient(&request_);
    return true;
}

bool tExtVideoDecoder::RetrieveFrame(Picture& picture) {
    picture = {ViewClientPicture(request_.picture), timestamp_, false};
    // The planes are cleared once taken, so a second call for the same packet returns false and
    // ends the caller's loop.
    std::fill_n(request_.picture.planes, 3, nullptr);
    return picture.view.plane[0] != nullptr;
}
