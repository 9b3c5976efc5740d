#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/channel_part.h"
#include "engine/channel_views.h"
#include "engine/lip_sync.h"
#include "platform/thread.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/send/ql_encoder.h"
#include "zelaudiolib.h"

class tMediaEngine;

// The pictures of a channel: from the camera through the encoder into the channel's queue, and from
// received packets through the decoder to those who watch. What clients ask of it is called under
// the API lock and answers result codes.
class tChannelVideo final : public tChannelPart, private tiVideoArrivalListener {
public:
    explicit tChannelVideo(tMediaChannel& channel);
    ~tChannelVideo() override;

    // Starts the channel.
    uint32_t StartCall(const tZelVideoStart& start, bool hostsKnown);

    uint32_t GetEncoder(tZelVideoEncoder& encoder);
    uint32_t SetEncoder(const tZelVideoEncoder& encoder);
    uint32_t RegisterCodec(const tZelVideoCodec& codec);
    uint32_t UnregisterCodec(const char* name, tZelVideoCodec* codec);  // which may be null
    uint32_t GetARSParams(tZelVideoArs& params);
    uint32_t SetARSParams(const tZelVideoArs& params);
    uint32_t GetStatistics(uint32_t participant, tZelVideoStatistics& statistics);
    // Participant 0: for those that come later.
    uint32_t GetDecodeSettings(uint32_t participant, tZelDecodeSettings& settings);
    uint32_t SetDecodeSettings(uint32_t participant, const tZelDecodeSettings& settings);
    tLipSync& LipSync() { return lipSync_; }
    tChannelViews& Views() { return views_; }
    // These two need the API or the channel lock. Null for an unknown one.
    std::shared_ptr<tParticipantSink> GetParticipant(uint32_t id);
    std::vector<uint32_t> GetParticipantList();

    // The camera's side.
    void RaiseWantedSize(tZelSize& size);  // to what this channel was told to send
    void OnVideoSourceChanged(const tZelSize& size);
    void OnCameraOpened();
    bool HadCamera() const { return hadCamera_; }  // since the last start, muted or not

    // tChannelPart
    uint32_t Open() override;
    void Close() override;
    void SetLogLevel(uint32_t) override {}  // the engine's video part has the one log
    uint32_t Start() override;
    void Stop() override;
    void Reset() override;
    uint32_t SetMute(bool mute) override;
    uint32_t SetHold(bool hold) override;
    Event& GetEncodeEvent() override { return encoder_->GetFrameEvent(); }
    void EncodeStep(bool signalled) override;
    void AddParticipant(uint32_t id) override;
    void RemoveParticipant(uint32_t id) override;
    void PushReceivedPacket(const RTP_Packet& packet) override;
    void ResetStatistics(uint32_t participant) override;
    void RequestKeyPictures() override;
    uint32_t FindCodecByName(const char* name, uint32_t& codecType) override;
    const char* GetCodecName(uint32_t codecType) override;
    bool GetTimestamp(uint32_t& timestamp) override;
    bool GetParticipantTimestamp(uint32_t participant, uint32_t& timestamp) override;

    bool GetAudioMode(tArsAudioMode&) override { return false; }
    bool SetAudioMode(const tArsAudioMode&) override { return false; }
    bool GetVideoMode(tArsVideoMode& mode) override;
    bool SetVideoMode(const tArsVideoMode& mode) override;
    void OnVideoRateControl(bool on) override;
    bool NeedsIntraFrame(uint32_t ssrc) override;
    void RequestIntraFrame() override;
    void RequestIntraFrameAfterLoss() override;
    void OweIntraFrame();
    uint32_t GetCaptureRates(std::span<float> rates) override;
    void SetCaptureRate(float rate) override { wantedCaptureRate_ = rate; }
    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                           uint32_t* flags) override;
    bool GetPlayoutInfo(uint32_t peer, tPlayoutInfo& info) override;

private:
    // A codec of the client, under the type that this channel knows it by.
    struct tClientCodec {
        std::string name;
        const char* clientName = nullptr;  // as it was registered
        tZelVideoCodec record{};
        uint32_t codecType = 0;
    };

    // tiVideoArrivalListener
    void OnPacketsTaken(std::span<const RTP_Packet> packets) override;
    void OnStreamRestarted(uint32_t stream, uint32_t participant) override;

    void RegisterStream();
    void TellRateRanges(uint32_t now);
    void TakeARSParams(const tZelVideoArs& params);
    // What the channel wants of the camera's pictures per second. Without its lock.
    void ApplyCaptureRate();
    uint32_t StartSending();  // unless there is nobody to send to
    uint32_t SendAgain();     // after a pause that this end made
    void StopSending();
    void ForgetLosses();  // of a pause that this end made

    void DecodeThreadProc(Event& stop);
    bool RequestMissingKeyPictures();  // false: none is missing
    void GiveUnaskedKeyPicture(uint32_t now);
    void ForgetParticipant(uint32_t id);

    void ApplyDecodeSettings(tParticipantSink& participant, const tZelDecodeSettings& settings);
    uint32_t ChooseCodec(const tZelVideoEncoder& encoder, tQLEncoderParams& params);
    bool RemoveClientCodec(const char* name, tZelVideoCodec* record);

    tMediaEngine& engine_;
    tLog& log_;
    const uint32_t handle_;
    tSession& session_;

    // There while the part is open. They lock themselves.
    std::unique_ptr<tQLEncoderImpl> encoder_;
    std::unique_ptr<tQLDecoderImpl> decoder_;
    std::atomic<bool> formatChanged_{false};  // of somebody's pictures
    std::atomic<uint32_t> newcomerAt_{0};     // the last who came or came back; 0: he has a picture
    tLipSync lipSync_;
    tChannelViews views_;

    std::list<tClientCodec> clientCodecs_;  // the registries point at them
    uint32_t registrations_ = 0;

    // Of the start record.
    bool exclusive_ = false;
    uint32_t retransmitDelay_ = 0;

    bool sending_ = false;  // the camera runs for this channel
    bool hadCamera_ = false;
    tZelSize configured_{};      // 0: the camera's
    float chosenFrameRate_ = 0;  // the client's; 0: none
    tZelDecodeSettings decodeSettings_{};
    // Rate control asks for these below the session's lock, where nobody may wait for a camera.
    std::vector<float> captureRates_;
    std::optional<float> wantedCaptureRate_;  // until the camera has it
    tZelVideoArs ars_{0, 0, 3, 200000, 2000000, 50000, 30, 5, 0};

    tFunctionThread decodeThread_{"decode", LockRank::Channel,
                                  [this](Event& stop) { DecodeThreadProc(stop); }};
};
