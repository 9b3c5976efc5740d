#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/log.h"
#include "rtp/peer_alarms.h"
#include "rtp/rtcp_packet.h"
#include "rtp/rtp_packet.h"
#include "rtp/session_cipher.h"
#include "rtp/source_track.h"
#include "zelaudiolib.h"

// A source in a session, and what is known of it.
struct tSessionPeer {
    uint32_t id = 0;
    uint32_t ssrc = 0;
    uint32_t lastActivity = 0;
    uint32_t mask = ZEL_INFO_SSRC;  // what is known of it, but for the mixer
    uint32_t mixer = 0;             // through which alone it is heard; read it with MixerOf
    tSourceTrack track;
    tSessionCipher::Mark newest = 0;  // of an encrypted call
    bool present = false;             // it has sent media or a report of RTCP
    std::vector<std::string> texts;   // in the library's order; empty until the first item arrives

    // Their ages hold the tick, until somebody asks.
    tZelReceiverReport aboutPeer{};
    tZelSenderReport ofPeer{};
    tZelReceiverReport byPeer{};
    tPeerAlarms::Peer alarm;

    void OnPacket(const RTP_Address& sender, uint32_t now);
    void SetText(const RTCP_SdesItem& item);
};

// Who takes part in a session, who speaks for whom, and who has fallen silent. Its owner's lock
// guards it.
class tSessionPeers {
public:
    tSessionPeers(tLog& log, const tPeerAlarms& alarms) : log_(log), alarms_(alarms) {}

    uint32_t Count() const { return static_cast<uint32_t>(peers_.size()); }
    uint32_t List(uint32_t maxCount, uint32_t* ids, uint32_t skip) const;  // ascending
    tSessionPeer* Find(uint32_t id);
    tSessionPeer* FindBySsrc(uint32_t ssrc);
    // The peer that is the same participant as one of another session: by CNAME, else by the time
    // of its reports. 0: none.
    uint32_t FindMatching(const tZelSdesInfo& identity, const tZelSenderReport& timing,
                          uint32_t now) const;

    void Add(tSessionPeer peer);  // when it throws, Remove takes away what is there
    void Remove(uint32_t id);

    void OnHeard(tSessionPeer& peer, uint32_t now);
    void NoteMixing(tSessionPeer& peer, const RTP_Packet& packet, uint32_t now);
    uint32_t MixerOf(const tSessionPeer& peer) const;  // 0: heard directly, or the mixer is gone
    // The worst that a peer lately reported of what this end sends, in percent.
    uint32_t GetReportedLoss(uint32_t now) const;

    const tPeerAlarmThresholds& GetAlarmThresholds() const { return alarms_.GetThresholds(); }
    void SetAlarmThresholds(const tPeerAlarmThresholds& thresholds);
    void CheckAlarms(uint32_t now);
    // This process stood still, and heard nobody.
    void ForgiveSilence(uint32_t now, uint32_t pause);
    // Who has been silent for too long, and who has been silent longest.
    std::vector<uint32_t> ListTimedOut(size_t most, uint32_t now) const;
    std::vector<uint32_t> ListMostSilent(size_t most, uint32_t now) const;

private:
    tLog& log_;
    std::map<uint32_t, tSessionPeer> peers_;
    std::map<uint32_t, uint32_t> bySsrc_;
    tPeerAlarms alarms_;
    uint32_t timeoutMs_ = 30000;
};
