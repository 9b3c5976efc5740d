#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "codecs/ext_audio_codec.h"
#include "engine/channel_audio.h"
#include "engine/packet_cipher_adapter.h"
#include "platform/thread.h"
#include "rtp/session.h"
#include "rtp/transport.h"
#include "zelaudiolib.h"

class tAudioDataHook;
class tMediaEngine;

// One leg of a call: a session with its transport, the sound between it and the mixer, and the
// threads that carry both. Called under the API lock unless a comment says otherwise. Answers are
// result codes.
class tMediaChannel final : public tiArsChannel,
                            private tiSessionListener,
                            private tiCodecClockInfo,
                            private tiPlayoutInfo,
                            private tiTransportOwner,
                            private tiTransportErrorListener,
                            private tiDTMFListener {
public:
    // Close it before the last reference goes.
    tMediaChannel(tMediaEngine& engine, uint32_t handle);
    ~tMediaChannel();
    tMediaChannel(const tMediaChannel&) = delete;
    tMediaChannel& operator=(const tMediaChannel&) = delete;

    uint32_t GetHandle() const { return handle_; }
    bool IsAudio() const { return (kinds_ & kAudioKind) != 0; }
    bool IsVideo() const override { return (kinds_ & kVideoKind) != 0; }

    uint32_t Open(uint32_t kind);  // tMediaEngine::kAudio or kVideo
    void Close();                  // harmless twice, and when it never opened
    uint32_t SetLogLevel(uint32_t level);
    uint32_t SetSampleTrace(bool on);

    uint32_t Start(const tZelAudioStart& start, bool hostsKnown);
    void Stop();
    // Without the API lock, at any time: ZEL_NO_CHANNEL after Close has begun.
    uint32_t PushMediaPacket(uint32_t kind, std::span<const uint8_t> packet);
    // Without any lock: returns when the application transport has taken all packets sent so far.
    void FinishPackets();
    uint32_t SetDumpFile(const char* fileName);

    uint32_t SetMute(bool mute);
    uint32_t GetMute(uint8_t* mute);  // null is fine, also for GetHold
    uint32_t SetHold(bool hold);
    uint32_t GetHold(uint8_t* hold);

    uint32_t GetParticipantCount(uint32_t& count);
    uint32_t EnumParticipants(uint32_t& count, uint32_t* ids, uint32_t start);
    uint32_t FindParticipant(uint32_t participant);  // 0 or ZEL_NO_PARTICIPANT
    uint32_t GetStatistics(uint32_t participant, tZelAudioStatistics& statistics);
    uint32_t ResetStatistics(uint32_t participant);
    uint32_t GetAudioPlayoutPosition(uint32_t participant, uint32_t& rtpTime, uint32_t& clockRate,
                                     uint32_t* ntpSeconds, uint32_t* ntpFraction);
    uint32_t GetParticipantCallback(tZelParticipantCallback& callback);
    uint32_t SetParticipantCallback(const tZelParticipantCallback& callback);

    uint32_t GetEncoder(tZelAudioEncoder& encoder);
    uint32_t SetEncoder(const tZelAudioEncoder& encoder);
    uint32_t GetDecoderPayload(const char* codec, uint8_t& payloadType);
    uint32_t SetDecoderPayload(const char* codec, uint8_t payloadType);
    uint32_t RegisterCodec(const tExtAudioCodecDesc& codec, void* context);
    uint32_t UnregisterCodec(const tExtAudioCodecDesc& codec, void* context);
    uint32_t SetPayloadTypes(std::span<const tZelPayloadType> receive,
                             std::span<const tZelPayloadType> send, uint32_t keep);
    uint32_t GetPayloadNames(tZelPayloadType* receive, uint32_t* receiveCount,
                             tZelPayloadType* send, uint32_t* sendCount);
    uint32_t SetRtpTimestamp(uint32_t timestamp);
    uint32_t GetAudioParams(tZelChannelAudio& params);
    uint32_t SetAudioParams(tZelChannelAudio& params);
    uint32_t GetARSParams(tZelAudioArs& params);
    uint32_t SetARSParams(const tZelAudioArs& params);
    uint32_t GetCollectorParams(tZelBandwidthInfo& info);
    uint32_t SetCollectorParams(const tZelBandwidthInfo& info);
    uint32_t GetHookPoint(uint32_t id, tAudioDataHook*& hook);

    // tiArsChannel
    uint32_t GetLocalSSRC() override { return session_.GetSSRC(); }
    bool SendArsPacket(std::span<uint8_t> report) override;
    bool GetAudioMode(tArsAudioMode& mode) override;
    bool SetAudioMode(const tArsAudioMode& mode) override;

    uint32_t AllocUDPReceiver(const char* localAddress, uint16_t port, bool noRtcp, bool owned,
                              bool ipv6);
    uint32_t ReleaseUDPReceiver();
    uint32_t GetUDPReceiver(uint16_t* rtpPort, uint16_t* rtcpPort);  // null is fine
    uint32_t SetTOS(uint32_t tos);
    uint32_t GetTOS(uint32_t& tos);
    uint32_t SetEncryption(bool on);
    uint32_t GetEncryption(uint8_t& on);
    uint32_t GetAliveTimeouts(tZelAliveTimeouts& timeouts);
    uint32_t SetAliveTimeouts(const tZelAliveTimeouts& timeouts);

    uint32_t RTP_GetChannelInfo(tZelSdesInfo& info);
    uint32_t RTP_SetChannelInfo(tZelSdesInfo& info);
    uint32_t RTP_GetParticipantInfo(uint32_t participant, tZelSdesInfo& info);
    uint32_t RTCP_GetChannelReport(tZelSenderReport& report);
    // Each pointer may be null.
    uint32_t RTCP_GetParticipantReports(uint32_t participant, tZelReceiverReport* aboutParticipant,
                                        tZelSenderReport* sent, tZelReceiverReport* aboutChannel);

    uint32_t PushDTMFString(const char* keys, uint32_t duration);
    uint32_t PushDTMFEvent(uint32_t key, uint32_t duration);
    uint32_t StartDTMFEvent(uint32_t key);
    uint32_t StopDTMFEvent();
    uint32_t GetDTMFParams(tZelDtmfParams& params);
    uint32_t SetDTMFParams(const tZelDtmfParams& params);

    uint32_t App_AddPayloadHandler(uint32_t payloadType, tZelAppRtpCallback callback,
                                   void* context);
    uint32_t App_RemovePayloadHandler(uint32_t payloadType);
    uint32_t App_RTPSend(const tZelAppRtp& packet);
    uint32_t App_RTCPSetHandler(tZelAppRtcpCallback callback, void* context);
    uint32_t App_RTCPSend(const tZelAppRtcp& packet);

private:
    static constexpr uint32_t kAudioKind = 1;
    static constexpr uint32_t kVideoKind = 2;

    // Of the state word.
    static constexpr uint32_t kAudioStarted = 0x1;
    static constexpr uint32_t kVideoStarted = 0x2;
    static constexpr uint32_t kMuted = 0x4000;
    static constexpr uint32_t kHeld = 0x8000;

    // What the client wants to hear, read when an owed call runs.
    struct tClientCallbacks {
        tLock lock{LockRank::CallbackReference, "channel callbacks"};
        tZelParticipantCallback participant{};
        tZelKeyCallback key = nullptr;
        void* keyContext = nullptr;
    };

    // tiSessionListener
    void OnPeer(uint32_t peer, bool added) override;
    void OnSSRCChanged(uint32_t) override {}
    void OnMediaPacket(RTP_Packet& packet) override;
    void OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) override;
    void OnPayloadMap(const tPayloadMap&, bool) override {}
    void OnRetransmit(uint32_t peer, uint32_t length, uint16_t sequence) override;
    void OnIntraRequest() override {}

    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                           uint32_t* flags) override;
    bool GetPlayoutInfo(uint32_t peer, std::array<uint32_t, 4>& values) override;

    // tiTransportOwner
    const char* GetName() const override { return name_.c_str(); }
    tLog* GetLog() override { return &log_; }
    bool IsRtcpDisabled() const override { return noRtcp_; }
    bool OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data) override;
    bool OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) override;
    void OweEvent(std::function<void()> call) override;

    // tiTransportErrorListener
    void OnSendError(uint32_t code) override;
    void OnReceiveError(uint32_t code) override;

    // tiDTMFListener
    void OnDTMF(uint32_t participant, uint32_t event, uint32_t state) override;

    void EncodeThreadProc(Event& stop);
    void SendThreadProc(Event& stop);
    int32_t SendQueuedPacket();  // a result of the outgoing queue

    bool IsStarted() const { return (state_ & (kAudioStarted | kVideoStarted)) != 0; }
    bool IsLive() const { return (state_ & (kMuted | kHeld)) == 0; }
    uint32_t StartCommon(const tZelAudioStart& start, bool hostsKnown);
    uint32_t OpenTransport(const tZelTransport& params, bool hostsKnown);
    uint32_t StartAudio();
    void CloseTransport();
    void PostAlarm(uint32_t code, std::atomic<uint32_t>& lastPost);
    void ResumeTimestamp();
    void ForgetLosses();  // of a pause that this end made

    void FillRateStatistics(uint32_t participant, uint32_t payloadType, tZelAudioStatistics& out);

    uint32_t FindEncoderCodec(const char* name);  // 0: none
    uint32_t FindCodecByName(const char* name, uint32_t payloadType, uint32_t& codecType);
    const char* GetPayloadName(uint32_t codecType);  // null: none
    uint32_t ResolveNames(std::span<const tZelPayloadType> names,
                          std::vector<tPayloadTypeItem>& items);
    // The steps of SetEncoder: each checks one part of the record and adds it to the parameters.
    uint32_t ChooseCodec(const tZelAudioEncoder& encoder, uint32_t& codecType,
                         tAudioEncoderParams& params);
    uint32_t ChooseGrouping(uint32_t duration, uint32_t codecType, tAudioEncoderParams& params);
    uint32_t ChooseFec(const tZelAudioEncoder& encoder, tAudioEncoderParams& params);
    bool AssignPayloadType(uint32_t codecType, uint32_t payloadType);

    struct tPayloadLists {
        std::array<tPayloadTypeItem, 128> peer, own;
        uint32_t peerCount = 128, ownCount = 128;

        std::span<const tPayloadTypeItem> Peer() const { return {peer.data(), peerCount}; }
        std::span<const tPayloadTypeItem> Own() const { return {own.data(), ownCount}; }
    };
    bool GetPayloadLists(tPayloadLists& lists);
    uint32_t GetClockRate(uint32_t payloadType);  // by the peer map; 0: none
    uint32_t GetEncoderClockRate();               // the same for the current codec
    uint32_t FindKeyEvent(uint32_t key, const char* method, uint32_t& event);

    tMediaEngine& engine_;
    tLog& log_;
    const uint32_t handle_;
    std::string name_;

    tLock lock_{LockRank::Channel, "channel"};
    uint32_t kinds_ = 0;  // 0 while closed
    std::atomic<uint32_t> state_{0};
    bool firstParticipantSeen_ = false;

    tSession session_;
    tChannelAudio audio_;
    const std::shared_ptr<tClientCallbacks> callbacks_ = std::make_shared<tClientCallbacks>();
    std::vector<std::unique_ptr<tExtAudioCodec>> clientCodecs_;
    uint32_t lastCodecType_ = CT_USER - 1;

    // Across a hold the timestamps go on as if nothing had happened, unless the encoder changed.
    bool encoderChanged_ = true;
    uint32_t heldTimestamp_ = 0;
    uint32_t heldSince_ = 0;  // 0: unknown

    std::shared_ptr<tTransport> transport_;
    std::unique_ptr<tPreUdpTransport> receiver_;  // ports reserved before the start
    bool receiverOwned_ = false;                  // released by Stop
    uint32_t tos_ = 0;
    bool hasDestination_ = false;
    bool reportsRates_ = true;
    bool reportsInRtcp_ = true;
    std::atomic<bool> noRtcp_{false};
    uint32_t keepAliveMs_ = 0;
    uint32_t secureMode_ = ZEL_SECURE_NONE;
    tPacketCipherAdapter cipher_;
    std::atomic<uint32_t> lastSendAlarm_{0};
    std::atomic<uint32_t> lastReceiveAlarm_{0};
    std::vector<uint8_t> pushed_;  // keeps its room between packets

    tFunctionThread encodeThread_;
    tFunctionThread sendThread_;
};
