#pragma once

#include <cstdint>

#include "video/video_codec.h"
#include "zelaudiolib.h"

// An encoder of a client: passes pictures to its function and takes the payloads that come back.
class tExtVideoEncoder final : public tiVideoEncoder {
public:
    static std::unique_ptr<tiVideoEncoder> Create(const tVideoCodecDescriptor& descriptor, tLog*);

    // The descriptor names the client's record.
    explicit tExtVideoEncoder(const tVideoCodecDescriptor& descriptor);
    ~tExtVideoEncoder() override;

    void Reset() override;
    const tVideoCodecDescriptor& GetInfo() const override { return descriptor_; }
    bool GetParams(tVideoCodecParams& params) override;
    bool SetParams(const tVideoCodecParams& params) override;
    Coded EncodeRTP(const tPictureView& picture, uint32_t timeMs, tiVideoPacketSink& sink,
                    bool forceKey) override;

private:
    static uint32_t OnPayload(void* cookie, const uint8_t* payload, uint32_t size, uint8_t marker);
    void CallClient(tZelVideoEncodeRequest* request);

    const tVideoCodecDescriptor descriptor_;
    const tZelVideoCodec& client_;
    const uint32_t instance_;
    tZelVideoEncodeRequest request_{};
    tZelVideoEncoder settings_{};
    tZelPicture image_{};
    tiVideoPacketSink* sink_ = nullptr;  // while the client encodes
};
