/*
 * Lets a client's function encode pictures. EncodeRTP passes request_ to the client, which gives
 * payloads back through OnPayload with the cookie, and that pushes them into the sink of the
 * present call. settings_ and image_ keep the current values, while the pointers to them in
 * request_ are set just when the client has yet to hear of them.
 */
#include "video/ext_video_encoder.h"

#include <algorithm>

#include "base/ids.h"
#include "base/owed_calls.h"
#include "video/client_video.h"

namespace {

constexpr uint32_t kMaxPayload = 1400;

}  // namespace

std::unique_ptr<tiVideoEncoder> tExtVideoEncoder::Create(const tVideoCodecDescriptor& descriptor,
                                                         tLog*) {
    return std::make_unique<tExtVideoEncoder>(descriptor);
}

tExtVideoEncoder::tExtVideoEncoder(const tVideoCodecDescriptor& descriptor)
    : descriptor_(descriptor),
      client_(*static_cast<const tZelVideoCodec*>(descriptor.client)),
      instance_(NextSourceId()) {
    image_.width = 352;
    image_.height = 288;
    // The request points at this object and its members, so the encoder must stay at one address.
    request_.packet = OnPayload;
    request_.cookie = this;
    request_.maximum_size = kSafePayload;
    request_.settings = &settings_;
    request_.image = &image_;
}

tExtVideoEncoder::~tExtVideoEncoder() {
    const tClientCallScope scope(ClientCall::Data);
    if (client_.release) client_.release(client_.context, instance_, 0);
}

void tExtVideoEncoder::CallClient(tZelVideoEncodeRequest* request) {
    const tClientCallScope scope(ClientCall::Data);
    if (client_.encode) client_.encode(client_.context, instance_, request);
}

void tExtVideoEncoder::Reset() {
    CallClient(nullptr);
}

bool tExtVideoEncoder::GetParams(tVideoCodecParams& params) {
    params = VideoParamsToMasked(settings_);
    params.payloadSize = request_.maximum_size;
    // With no size set, sourceFormat is left as VideoParamsToMasked gave it.
    if (image_.width != 0 && image_.height != 0) {
        params.sourceFormat = {image_.width,
                               image_.height,
                               *FromClientPixels(image_.pixels),
                               {image_.strides[0], image_.strides[1], image_.strides[2]}};
    }
    return true;
}

bool tExtVideoEncoder::SetParams(const tVideoCodecParams& params) {
    if (VideoParamsFromMasked(params, settings_)) request_.settings = &settings_;
    if (params.payloadSize) request_.maximum_size = *params.payloadSize;
    if (params.sourceFormat) {
        image_.width = params.sourceFormat->width;
        image_.height = params.sourceFormat->height;
        image_.pixels = ToClientPixels(params.sourceFormat->format).value_or(image_.pixels);
        std::copy_n(params.sourceFormat->stride.begin(), 3, image_.strides);
        request_.image = &image_;
    }
    return true;
}

tiVideoEncoder::Coded tExtVideoEncoder::EncodeRTP(const tPictureView& picture, uint32_t timeMs,
                                                  tiVideoPacketSink& sink, bool) {
    sink_ = &sink;
    image_.time = timeMs;
    request_.picture = picture.plane[0];
    CallClient(&request_);
    // The client has now been given settings and image, so both stay null for the following
    // pictures until SetParams points at them again.
    request_.settings = nullptr;
    request_.image = nullptr;
    sink_ = nullptr;
    return Coded::Picture;
}

uint32_t tExtVideoEncoder::OnPayload(void* cookie, const uint8_t* payload, uint32_t size,
                                     uint8_t marker) {
    const auto& encoder = *static_cast<tExtVideoEncoder*>(cookie);
    // Outside EncodeRTP there is no sink to push to, so such a payload is dropped with 0 as the
    // answer.
    if (!encoder.sink_) return 0;
    // The sink gets a null packet in place of a payload that is too long: 1400 bytes still pass,
    // 1401 do not.
    if (size > kMaxPayload) return encoder.sink_->PushPacket(nullptr);
    RTP_Packet packet;
    // The packet points at the client's own bytes, which are passed on without a copy here.
    packet.payload = const_cast<uint8_t*>(payload);
    packet.payloadSize = size;
    packet.marker = marker;
    return encoder.sink_->PushPacket(&packet);
}
