#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/channel_audio.h"
#include "engine/channel_payloads.h"
#include "engine/channel_ports.h"
#include "engine/channel_rtp.h"
#include "engine/channel_video.h"
#include "platform/thread.h"
#include "rtp/newcomers.h"
#include "rtp/outgoing_queue.h"
#include "rtp/session.h"
#include "zelaudiolib.h"

class tMediaEngine;

enum tMediaKind : uint32_t { kAudioKind = 1, kVideoKind = 2 };

enum class tChannelState {
    Closed,  // before Open and from Close on
    Stopped,
    Started,  // it has a transport, and its threads run
};

// One leg of a call: its life, the queue of outgoing packets and the threads that move them. What
// the packets hold is the business of its part, Audio() or Video(); how they travel, that of
// Ports(), Rtp() and Payloads().
//
// Called under the API lock unless a comment says otherwise. Answers are result codes.
class tMediaChannel final : private tiSessionListener, private tiTransportOwner {
public:
    // Close it before the last reference goes.
    tMediaChannel(tMediaEngine& engine, uint32_t handle, tMediaKind kind);
    ~tMediaChannel();
    tMediaChannel(const tMediaChannel&) = delete;
    tMediaChannel& operator=(const tMediaChannel&) = delete;

    uint32_t GetHandle() const { return handle_; }
    tChannelAudio* Audio() { return audio_.get(); }  // null in a video channel
    tChannelVideo* Video() { return video_.get(); }  // null in an audio channel
    tChannelPart& Part() { return part_; }
    tChannelPorts& Ports() { return ports_; }
    tChannelRtp& Rtp() { return rtp_; }
    tChannelPayloads& Payloads() { return payloads_; }

    uint32_t Open();
    void Close();  // harmless twice, and when it never opened
    uint32_t SetLogLevel(uint32_t level);
    uint32_t SetSampleTrace(bool on);

    // The record holds what the start records of both kinds have in common.
    uint32_t Start(const tZelAudioStart& start, bool hostsKnown);
    void Stop();
    // Without the API lock, at any time: ZEL_NO_CHANNEL for a closed channel.
    uint32_t PushMediaPacket(uint32_t kind, std::span<const uint8_t> packet);
    uint32_t SetDumpFile(const char* fileName);

    uint32_t SetMute(bool mute);
    uint32_t GetMute(uint8_t* mute);  // null is fine, also for GetHold
    uint32_t SetHold(bool hold);
    uint32_t GetHold(uint8_t* hold);

    uint32_t GetParticipantCount(uint32_t& count);
    uint32_t EnumParticipants(uint32_t& count, uint32_t* ids, uint32_t start);
    uint32_t FindParticipant(uint32_t participant);  // 0 or ZEL_NO_PARTICIPANT
    uint32_t ResetStatistics(uint32_t participant);
    uint32_t GetParticipantCallback(tZelParticipantCallback& callback);
    uint32_t SetParticipantCallback(const tZelParticipantCallback& callback);

    uint32_t GetCollectorParams(tZelBandwidthInfo& info);
    uint32_t SetCollectorParams(const tZelBandwidthInfo& info);

    // What the part uses. Any thread may call these, but for HasDestination, IsStarted and
    // GetStateWord, which need the API or the channel lock.
    tMediaEngine& GetEngine() { return engine_; }
    const char* GetName() const override { return name_.c_str(); }
    tLog* GetLog() override { return &log_; }
    tLock& GetLock() { return lock_; }
    tSession& GetSession() { return session_; }
    tOutgoingQueue& GetQueue() { return queue_; }
    bool IsMuted() const { return muted_; }
    bool IsHeld() const { return held_; }
    bool IsLive() const { return !muted_ && !held_; }
    bool HasDestination() const { return hasDestination_; }
    bool IsStarted() const { return state_ == tChannelState::Started; }
    bool IsRtcpDisabled() const override { return noRtcp_; }
    uint32_t GetStateWord() const;  // all of them in one number, for the log
    // Logs an error "NAME: tMediaChannel::..." and answers the result.
    uint32_t Fail(uint32_t result, const char* format, ...) __attribute__((format(printf, 3, 4)));

    bool SendArsPacket(std::span<uint8_t> report);  // under the session lock

private:
    // What the client wants to hear, read when an owed call runs.
    struct tClientCallback {
        tLock lock{LockRank::CallbackReference, "participant callback"};
        tZelParticipantCallback participant{};
    };

    // tiSessionListener
    void OnPeer(uint32_t peer, bool added) override;
    void OnMediaPacket(RTP_Packet& packet) override;
    void OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) override;
    void OnRetransmit(uint32_t peer, uint32_t length, uint16_t sequence) override;
    void OnIntraRequest() override { part_.RequestIntraFrame(); }
    void OnPictureLoss() override {
        if (video_) video_->OweIntraFrame();
    }

    // tiTransportOwner
    bool IsVideo() const override { return kind_ == kVideoKind; }
    bool OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data,
                     uint32_t waitedMs) override;
    bool OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) override;
    void OweEvent(std::function<void()> call) override;

    const char* KindName() const { return IsVideo() ? "video" : "audio"; }  // for the log

    void EncodeThreadProc(Event& stop);
    void SendThreadProc(Event& stop);
    int32_t SendQueuedPacket();  // a result of the outgoing queue

    uint32_t StartCommon(const tZelAudioStart& start, bool hostsKnown);
    uint32_t StartThreads();
    void TakeMediaPacket(RTP_Packet& packet);

    tMediaEngine& engine_;
    tLog& log_;
    const uint32_t handle_;
    const tMediaKind kind_;
    const std::string name_;

    tLock lock_{LockRank::Channel, "channel"};
    tChannelState state_ = tChannelState::Closed;  // changed under the API and the channel lock
    std::atomic<bool> muted_{false};
    std::atomic<bool> held_{false};
    bool firstParticipantSeen_ = false;
    tNewcomers newcomers_;  // under the session lock

    tOutgoingQueue queue_;
    const std::unique_ptr<tChannelAudio> audio_;
    const std::unique_ptr<tChannelVideo> video_;
    tChannelPart& part_;  // the one of them that there is
    tSession session_;
    const std::shared_ptr<tClientCallback> callback_ = std::make_shared<tClientCallback>();

    bool hasDestination_ = false;
    bool reportsRates_ = true;
    bool reportsInRtcp_ = true;
    std::atomic<bool> noRtcp_{false};
    uint32_t keepAliveMs_ = 0;
    tChannelPorts ports_;
    tChannelRtp rtp_;
    tChannelPayloads payloads_;
    std::vector<uint8_t> pushed_;  // keeps its room between packets
    uint32_t outdated_ = 0;        // packets to send in a row; of the send thread

    tFunctionThread encodeThread_;
    tFunctionThread sendThread_;
};
