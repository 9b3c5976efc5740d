#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "ars/ars_interface.h"
#include "codecs/ext_audio_codec.h"
#include "engine/channel_keys.h"
#include "engine/channel_part.h"
#include "engine/encoder_feed.h"
#include "media/decoder.h"
#include "media/extended_io.h"
#include "media/quelta_encoder.h"
#include "rtp/rx_stat.h"
#include "zelaudiolib.h"

class tAudioDataHook;
class tMediaEngine;

// The sound of a channel: from the mixer through the encoder into the channel's queue, and from
// received packets through the decoder back to the mixer. What clients ask of it is called under
// the API lock and answers result codes.
class tChannelAudio final : public tChannelPart {
public:
    explicit tChannelAudio(tMediaChannel& channel);
    ~tChannelAudio() override;

    tChannelKeys& Keys() { return *keys_; }  // while open

    uint32_t GetEncoder(tZelAudioEncoder& encoder);
    uint32_t SetEncoder(const tZelAudioEncoder& encoder);
    uint32_t RegisterCodec(const tExtAudioCodecDesc& codec, void* context);
    uint32_t UnregisterCodec(const tExtAudioCodecDesc& codec, void* context);
    uint32_t SetRtpTimestamp(uint32_t timestamp);
    // The fields of the client's record, by its mask, which becomes what was handled.
    uint32_t GetAudioParams(tZelChannelAudio& params);
    uint32_t SetAudioParams(tZelChannelAudio& params);
    uint32_t GetARSParams(tZelAudioArs& params);
    uint32_t SetARSParams(const tZelAudioArs& params);
    uint32_t GetStatistics(uint32_t participant, tZelAudioStatistics& statistics);
    uint32_t GetAudioPlayoutPosition(uint32_t participant, uint32_t& rtpTime, uint32_t& clockRate,
                                     uint32_t* ntpSeconds, uint32_t* ntpFraction);
    uint32_t GetHookPoint(uint32_t id, tAudioDataHook*& hook);

    // tChannelPart
    uint32_t Open() override;
    void Close() override;
    void SetLogLevel(uint32_t level) override;
    uint32_t Start() override;
    void Stop() override;
    void Reset() override;
    uint32_t SetMute(bool mute) override;
    uint32_t SetHold(bool hold) override;
    Event& GetEncodeEvent() override { return input_->GetReadEvent(); }
    void EncodeStep(bool signalled) override;
    bool IsOutdated(const RTP_Packet& packet) const override;
    void AddParticipant(uint32_t id) override;
    void RemoveParticipant(uint32_t id) override;
    void SetAside(uint32_t id) override;
    void PushReceivedPacket(const RTP_Packet& packet) override;
    void ResetStatistics(uint32_t participant) override;
    uint32_t FindCodecByName(const char* name, uint32_t& codecType) override;
    const char* GetCodecName(uint32_t codecType) override;
    bool GetTimestamp(uint32_t& timestamp) override;
    bool GetParticipantTimestamp(uint32_t participant, uint32_t& timestamp) override;

    bool GetAudioMode(tArsAudioMode& mode) override;
    bool SetAudioMode(const tArsAudioMode& mode) override;
    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                           uint32_t* flags) override;
    bool GetPlayoutInfo(uint32_t peer, tPlayoutInfo& info) override;

private:
    // How one packet of a codec looks.
    struct tCodecInfo {
        uint32_t duration = 0;  // in 1/8000 s
        uint32_t pcmBytes = 0;
        uint32_t rateCode = 0;
    };

    bool OpenInput(tiExtendedIO& io);
    uint32_t ChooseMixTag(bool hook, uint32_t group) const;
    void RegisterStream();
    void FollowLoss();

    // Another sample rate of the codec takes the mixer input with it.
    bool SetEncoderParams(const tAudioEncoderParams& params);
    // With codec type 0 the current codec, with 0 frames its current grouping.
    bool GetCodecInfo(uint32_t codecType, uint32_t frames, tCodecInfo& info) const;
    uint32_t GetEncoderRate() const;

    uint32_t FindEncoderCodec(const char* name);  // CT_NONE: none
    const tExtAudioCodec* FindClientCodec(const char* name) const;
    // The steps of SetEncoder: each checks one part of the record and adds it to the parameters.
    uint32_t ChooseCodec(const tZelAudioEncoder& encoder, uint32_t& codecType,
                         tAudioEncoderParams& params);
    uint32_t ChooseGrouping(uint32_t duration, uint32_t codecType, tAudioEncoderParams& params);
    uint32_t ChooseFec(const tZelAudioEncoder& encoder, tAudioEncoderParams& params);

    void ResumeTimestamp();
    void ForgetLosses();  // of a pause that this end made
    void FillRateStatistics(uint32_t participant, uint32_t payloadType, tZelAudioStatistics& out);

    tMediaEngine& engine_;
    tLog& log_;
    const uint32_t handle_;
    tSession& session_;

    // There while the part is open. They lock themselves.
    std::unique_ptr<tQueltaEncoder> encoder_;
    tExtendedInput* input_ = nullptr;  // the mixer's; released by Close
    std::unique_ptr<tEncoderFeed> feed_;
    tRxStatRegistry receiveStatistics_;
    std::unique_ptr<Quelta::tDecoder> decoder_;
    std::unique_ptr<tChannelKeys> keys_;

    std::vector<std::unique_ptr<tExtAudioCodec>> clientCodecs_;
    uint32_t lastCodecType_ = CT_USER - 1;

    // Of the encode thread.
    uint32_t lastKeyCheck_ = 0;
    uint32_t lastLossCheck_ = 0;
    uint32_t loss_ = 0;      // percent of what is sent
    uint32_t lineFull_ = 0;  // checks until losses have nothing to do with a line that was full

    tExtendedIOChannelParams inputParams_;
    bool hook_ = false;  // as the client set it
    tZelAudioArs ars_{0, 0, 60000, 2000, 34200};

    // Across a hold the timestamps go on as if nothing had happened, unless the codec changed
    // meanwhile.
    bool encoderChanged_ = false;
    tClockInfo held_;
    uint32_t heldSince_ = 0;  // 0: unknown
};
