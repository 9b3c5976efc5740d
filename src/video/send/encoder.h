/*
 * Declares a video encoder that codes pictures through an encoder handle of the vcodec library and
 * passes the packets to a sink. The settings are held as one complete set in params_. The handle
 * lives in a unique_ptr, so replacing it or destroying the encoder gives the old one back to the
 * library. Nothing here locks, so calls have to come one at a time.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "vcodec/lib/encoder_interface.h"
#include "video/video_codec.h"

// The built-in H.264 encoder.
class tEncoder final : public tiVideoEncoder {
public:
    // Null when the library has no encoder to give.
    static std::unique_ptr<tiVideoEncoder> Create(const tVideoCodecDescriptor& descriptor,
                                                  tLog* log);

    void Reset() override;
    const tVideoCodecDescriptor& GetInfo() const override { return descriptor_; }
    bool GetParams(tVideoCodecParams& params) override;
    bool SetParams(const tVideoCodecParams& params) override;
    Coded EncodeRTP(const tPictureView& picture, uint32_t timeMs, tiVideoPacketSink& sink,
                    bool forceKey) override;

private:
    struct Destroyer {
        // VcEncDestroy gets the address of this parameter, a copy, so what it writes there doesn't
        // reach the unique_ptr. A null handle doesn't come here.
        void operator()(tVcEncoderHandle* handle) const { VcEncDestroy(&handle); }
    };
    using Handle = std::unique_ptr<tVcEncoderHandle, Destroyer>;
    struct References {
        int32_t from, to;  // slots: to predict from, and to store in
    };

    tEncoder(const tVideoCodecDescriptor& descriptor, tLog* log);

    Handle Open(const tVideoCodecParams& params);
    // Writes the result down when it is a failure.
    bool Check(tVcResult result, const char* caller, const char* problem) const;
    // handle_ is still empty while the constructor opens the first one, and that tells the two
    // callers apart.
    const char* Caller() const { return handle_ ? "tEncoder::SetParams" : "tEncoder::tEncoder"; }
    void LogParams(const tVideoCodecParams& params, const tVcEncParams& coding) const;
    void LogSettings(const tVideoCodecParams& params, const tVcEncSettings& settings) const;
    tVideoCodecParams Complete(const tVideoCodecParams& changes) const;
    bool NeedsNewHandle(tVideoCodecParams next) const;
    int32_t ChooseBufferSize(const tVideoCodecParams& params) const;
    bool IsKeyDue(uint32_t timeMs) const;
    References ChooseReferences(bool isKey);
    void WatchActivity(bool moves);
    void OnPacket(const tVcPacket& packet);

    const tVideoCodecDescriptor descriptor_;
    tLog* const log_;
    tVideoCodecParams params_;  // complete
    Handle handle_;
    int32_t bufferSize_ = 0;  // of the rate control, bits
    std::vector<uint8_t> coded_;
    tiVideoPacketSink* sink_ = nullptr;  // while a picture is coded

    // Starts true: the first picture has no earlier one to be predicted from.
    bool keyWanted_ = true;
    uint32_t lastTimeMs_ = 0;
    // Empty, not 0, before the first key picture, as 0 is a valid time.
    std::optional<uint32_t> lastKeyTimeMs_;
    uint32_t sinceKey_ = 0;  // pictures
    int32_t lastStored_ = -1;
    uint32_t stillPictures_ = 0;
};
