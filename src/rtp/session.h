#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/codec_types.h"
#include "base/log.h"
#include "base/pool.h"
#include "platform/lock.h"
#include "rtp/destination.h"
#include "rtp/sent_packets.h"
#include "rtp/sent_reports.h"
#include "rtp/session_cipher.h"
#include "rtp/session_dump.h"
#include "rtp/session_library.h"
#include "rtp/session_peers.h"
#include "rtp/session_services.h"
#include "zelaudiolib.h"

class tTransport;

// What a session tells its channel. Called under the session lock, and under the channel lock where
// the caller of the session holds it. RTP hooks (session_services.h) may be called from inside.
class tiSessionListener {
public:
    // Else removed: the session still knows its SSRC.
    virtual void OnPeer(uint32_t peer, bool added) = 0;
    virtual void OnMediaPacket(RTP_Packet& packet) = 0;
    virtual void OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) = 0;
    virtual void OnRetransmit(uint32_t peer, uint32_t length, uint16_t sequence) = 0;
    virtual void OnIntraRequest() = 0;
    virtual void OnPictureLoss() { OnIntraRequest(); }  // the same, of an end that asks only once
    // A channel needs neither.
    virtual void OnSSRCChanged(uint32_t /*ssrc*/) {}
    virtual void OnPayloadMap(const tPayloadMap& /*map*/, bool /*isPeerMap*/) {}

protected:
    ~tiSessionListener() = default;
};

// Clock rates and payload-map flags of a codec; false for an unknown one.
class tiCodecClockInfo {
public:
    virtual bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                                   uint32_t* flags) = 0;

protected:
    ~tiCodecClockInfo() = default;
};

struct tPayloadTypeItem {
    uint32_t codecType;
    uint8_t payloadType;  // 128 and above: take the codec out of the map
    uint32_t clockRate;   // 0: the codec's own
};

// The RTP side of one media channel: sends its packets and reports, and sorts what comes by who
// sent it and who has to know.
//
// It has no thread. Any thread may call, holding at most the channel lock and those before it; the
// two FEC hooks may be called under any lock but leaves.
// Results are the client's codes (ZEL_OK and so on); ZEL_NOT_STARTED when the session isn't open.
class tSession final : public tiAfterFecProcessor,
                       public tiBeforeFecPreparer,
                       public tiRtcpFeedbackSender,
                       private RTP_Callbacks {
public:
    // `playout` and `notifier` may be null.
    tSession(uint32_t channelId, tRawPool& pool, tiCodecClockInfo& codecs, tiPlayoutInfo* playout,
             tiNotificationPost* notifier, const Clock& clock = Clock::System());
    ~tSession();

    bool Open(bool audio, bool video);
    void Close();
    void Reset();  // forgets the peers and what was sent

    void SetListener(tiSessionListener* listener);
    void SetTransport(tTransport* transport, bool rtcpEnabled);  // an open one, or null
    void SetEncryption(tPacketCipher* cipher);
    tPacketCipher* GetEncryption();
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }

    // For work that must not overlap with the session's, such as the channel's ARS stream.
    tLock& GetLock() { return lock_; }

    uint32_t GetSSRC() { return library_.GetSSRC(); }
    uint32_t GetPeerCount();
    uint32_t GetPeers(uint32_t maxCount, uint32_t* ids, uint32_t skip);  // ascending
    bool IsPeerRegistered(uint32_t peer);
    uint32_t GetPeerSSRC(uint32_t peer);
    uint32_t FindPeerBySSRC(uint32_t ssrc);

    // A datagram from the network. True when a known peer sent it and it was handled.
    bool ReceiveRtp(const RTP_Address& sender, std::span<uint8_t> data, uint32_t waitedMs = 0);
    bool ReceiveRtcp(const RTP_Address& sender, std::span<uint8_t> data);
    // This source's report of rates, which only the channel reads, is about what this end sends.
    void OnReportOnUs(uint32_t ssrc);

    // Keep-alive packets continue from this one, if it is media.
    bool SendPacket(const RTP_Packet& packet);
    void SendKeepAlive();
    uint32_t AppRtpSend(const tZelAppRtp& packet);
    uint32_t AppRtcpSend(const tZelAppRtcp& packet);
    bool SendRtcpApp(const RTCP_Packet& app);
    uint32_t SendBye();
    // For a key picture: a request that all who hear it answer, and one to each of these peers that
    // today's ends understand.
    uint32_t SendIntraRequest(std::span<const uint32_t> peers = {});
    void SetRetransmitWindow(uint32_t ms);
    void SetAdaptedRate(uint32_t rate);  // bit/s; 0: none. At low ones less is sent again
    bool IsRetransmitOff();              // no retransmission can be asked for

    bool SendRtcpFeedback(uint32_t peer, const RTCP_Packet& feedback) override;
    bool PrepareBeforeFEC(RTP_Packet& packet) override { return library_.PrepareBeforeFEC(packet); }
    bool ProcessAfterFEC(RTP_Packet& packet) override { return library_.ProcessAfterFEC(packet); }

    // To be called about every ms. True when a step was made, each 500 ms: reports and alarms.
    bool Process();

    void SetAlarmThresholds(const tPeerAlarmThresholds& thresholds);
    tPeerAlarmThresholds GetAlarmThresholds();
    uint32_t GetLastSenderReport(tZelSenderReport& out);
    // What this end last reported about the peer, the peer's own report, and what the peer reported
    // about this end. Each may be null.
    uint32_t GetPeerReports(uint32_t peer, tZelReceiverReport* aboutPeer, tZelSenderReport* ofPeer,
                            tZelReceiverReport* byPeer);
    // The worst that a peer lately reported of what this end sends, in percent.
    uint32_t GetReportedLoss();
    // The peer that is the same participant as one of another session: by CNAME, else by the time
    // of its reports. 0: none.
    uint32_t FindMatchingPeer(const tZelSdesInfo& identity, const tZelSenderReport& timing);

    // Items with the capacity of their array in, the number written out; without an array the
    // number of used entries. The peer map reads received packets, the own map is for sending.
    bool GetPayloadTypes(tPayloadTypeItem* peerItems, uint32_t* peerCount,
                         tPayloadTypeItem* ownItems, uint32_t* ownCount);
    enum KeepMaps : uint32_t { kKeepPeerMap = 1, kKeepOwnMap = 2 };  // else a map starts empty
    bool SetPayloadTypes(std::span<const tPayloadTypeItem> peerItems,
                         std::span<const tPayloadTypeItem> ownItems, uint32_t keep);
    uint32_t GetChannelInfo(tZelSdesInfo& info);
    uint32_t SetChannelInfo(tZelSdesInfo& info);
    uint32_t GetPeerInfo(uint32_t peer, tZelSdesInfo& info);
    uint32_t RegisterAppPayload(uint32_t payloadType, tZelAppRtpCallback callback, void* context);
    uint32_t UnregisterAppPayload(uint32_t payloadType);
    void SetAppRtcpHandler(tZelAppRtcpCallback callback, void* context);

    void EnableDump(bool on);            // input and output files in the log folder
    bool SetDumpFile(const char* name);  // all packets into one file; null ends it

private:
    struct AppPayload {
        uint8_t payloadType;
        tZelAppRtpCallback callback;
        void* context;
    };
    struct SourceEvent {
        uint32_t peer;  // 0: the own SSRC changed
        uint32_t oldSsrc;
        uint32_t ssrc;
    };

    // RTP_Callbacks, under both locks: they only note what the listener will hear.
    uint32_t OnNewSource(RTP_Channel& channel, const RTP_SourceInfo& source) override;
    void OnSsrcCollision(RTP_Channel& channel, uint32_t oldSsrc, uint32_t newSsrc) override;
    bool CountsInStatistics(const RTP_Packet& packet) override;

    // A call of the library. Tells the listener of new sources and logs an error.
    template <typename Call, typename... Args>
    bool CallLibrary(const char* name, Call call, Args&&... args) {
        const RTP_Error error = library_.Run(call, std::forward<Args>(args)...);
        DeliverSourceEvents();
        return library_.Check(name, error);
    }
    void DeliverSourceEvents();

    void RemoveAllPeers();
    void RemovePeer(uint32_t id);
    void KeepPeer(tSessionPeer peer, const RTP_SourceInfo& source);

    bool LooksLikeRtcp(std::span<const uint8_t> packet) const;
    // The sender of a packet that is worth handling.
    tSessionPeer* Unpack(RTP_Packet& packet, const RTP_Address& sender, tSessionCipher::Mark mark,
                         uint32_t now);
    bool HandleRepeated(uint32_t source, tSessionCipher::Mark mark, uint32_t now);
    std::optional<tSourceTrack::Number> ReadNumber(std::span<const uint8_t> packet) const;
    bool FollowSource(const RTP_Packet& packet, const RTP_Address& sender, uint32_t now);
    void FollowPartner(std::span<const uint8_t> packet, const RTP_Address& sender, uint32_t now);
    void Redirect();
    bool IsFormerPartner(RTP_Address sender, bool rtcp) const;
    void Dispatch(RTP_Packet& packet);
    void TakeArsFeedback(const tSessionPeer& peer, std::span<const uint8_t> data);
    void HandleRtcp(const RTCP_Packet& record, const RTP_Address& sender, uint32_t now);
    void HandleReportBlocks(tSessionPeer& peer, const RTCP_Packet& record, uint32_t now);
    void HandleSdes(const RTCP_Packet& record, uint32_t now);
    void HandleBye(const RTCP_Packet& record);
    void HandleApp(const RTCP_Packet& record, uint32_t now);

    bool PackAndSend(const RTP_Packet& packet, bool keep, bool remember = false);
    bool SendWire(std::span<uint8_t> wire, const RTP_Packet& packet, bool keep, bool remember);
    void Retransmit(uint32_t peer, std::span<const RTCP_Nack> nacks, const RTP_Address& sender);
    bool SendRtcp(std::span<uint8_t> compound);
    bool PackAndSendRtcp(std::span<const RTCP_Packet> records);
    RTCP_Packet& StartReceiverReport();  // the first of outRecords_; returns the second
    // Into outRecords_ and `out`. The bytes written, 0 after an error.
    uint32_t PackReadyPackets(std::span<uint8_t> out, uint32_t& count);

    void SendDueReport(uint32_t now);
    void RecordSentReport(const RTCP_Packet& report, uint32_t now);
    bool RemoveSilentPeers(uint32_t now);  // false: there are more
    void MakeRoom(uint32_t now);           // for new peers

    bool ApplyItems(std::span<const tPayloadTypeItem> items, tPayloadMap& map, bool sends);
    void DropRemappedAppPayloads();
    void TellPayloadMaps();
    AppPayload* FindAppPayload(uint32_t payloadType);

    const uint32_t channelId_;
    tiCodecClockInfo& codecs_;
    const Clock& clock_;
    tLog log_;

    tLock lock_{LockRank::Session, "session"};
    tiSessionListener* listener_ = nullptr;
    tTransport* transport_ = nullptr;
    bool video_ = false;
    std::atomic<bool> rtcpEnabled_{false};

    tSessionLibrary library_;
    tSessionPeers peers_;
    tDestination destination_;
    RTP_Address named_;   // by the client, for this call or else the last one
    RTP_Address former_;  // for the call before, where somebody may still be sending
    tSessionCipher cipher_;
    tSentPackets sent_;
    tSentReports sentReports_;
    tSessionDump dump_;

    std::vector<SourceEvent> sourceEvents_;

    uint32_t processTick_;
    uint32_t reportStepTick_;
    uint32_t timeoutStepTick_;

    // Where keep-alives go on, as it went out.
    uint16_t lastSequence_ = 0;
    uint32_t lastTimestamp_ = 0;

    std::vector<AppPayload> appPayloads_;
    tZelAppRtcpCallback appRtcpCallback_ = nullptr;
    void* appRtcpContext_ = nullptr;

    // Room that is used again, so that packets cost no allocation.
    std::vector<uint8_t> wire_;
    std::vector<RTCP_Packet> inRecords_;
    std::vector<RTCP_Packet> outRecords_;
};
