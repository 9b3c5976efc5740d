#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "vcodec/lib/decoder_interface.h"
#include "video/video_codec.h"

// The decoder of the built-in codec: tells the codec library where packets are missing and where
// pictures end.
class tDecoder final : public tiVideoDecoder {
public:
    static std::unique_ptr<tiVideoDecoder> Create(const tVideoCodecDescriptor& descriptor,
                                                  tLog* log);

    void Reset() override;
    const tVideoCodecDescriptor& GetInfo() const override { return descriptor_; }
    bool GetParams(tVideoDecoderParams& params) override;
    bool SetParams(const tVideoDecoderParams& params) override;
    void UseBudget(const std::shared_ptr<tPictureBudget>& budget) override {
        VcDecUseBudget(handle_.get(), budget);
    }
    bool DecodeRTP(const RTP_Packet& packet) override;
    bool RetrieveFrame(Picture& picture) override;
    std::optional<bool> HasKeyPicture() override { return hasKeyPicture_; }

private:
    struct Destroy {
        void operator()(tVcDecoderHandle* handle) const { VcDecDestroy(&handle); }
    };

    tDecoder(const tVideoCodecDescriptor& descriptor, tLog* log);
    bool Open(const char* caller);
    bool SetPostfilter(const tVideoDecoderParams& params);
    // Writes the result down when it is a failure.
    bool Check(tVcResult result, const char* what) const;

    const tVideoCodecDescriptor descriptor_;
    tLog* const log_;
    std::unique_ptr<tVcDecoderHandle, Destroy> handle_;
    bool keepState_ = false;
    bool hasKeyPicture_ = false;  // and nothing was lost or wrong since

    const RTP_Packet* packet_ = nullptr;  // until the library has consumed it
    size_t consumed_ = 0;
    bool afterLoss_ = false;

    // Of the last packet; none at the start.
    struct Position {
        uint64_t timestamp;
        uint16_t sequence;
        bool endsPicture;
    };
    std::optional<Position> last_;
};
