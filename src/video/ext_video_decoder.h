#pragma once

#include <cstdint>

#include "video/video_codec.h"
#include "zelaudiolib.h"

// A decoder of a client: passes payloads to its function and takes the pictures that it points at.
class tExtVideoDecoder final : public tiVideoDecoder {
public:
    static std::unique_ptr<tiVideoDecoder> Create(const tVideoCodecDescriptor& descriptor, tLog*);

    // The descriptor names the client's record.
    explicit tExtVideoDecoder(const tVideoCodecDescriptor& descriptor);
    ~tExtVideoDecoder() override;

    void Reset() override;
    const tVideoCodecDescriptor& GetInfo() const override { return descriptor_; }
    bool GetParams(tVideoDecoderParams& params) override;
    bool SetParams(const tVideoDecoderParams& params) override;
    bool DecodeRTP(const RTP_Packet& packet) override;
    bool RetrieveFrame(Picture& picture) override;
    std::optional<bool> HasKeyPicture() override { return std::nullopt; }

private:
    void CallClient(tZelVideoDecodeRequest* request);

    const tVideoCodecDescriptor descriptor_;
    const tZelVideoCodec& client_;
    const uint32_t instance_;
    tZelPicture wanted_{};
    tZelVideoDecodeRequest request_{};
    uint32_t timestamp_ = 0;  // of the last packet
};
