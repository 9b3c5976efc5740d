#pragma once

#include <array>
#include <cstdint>

#include "base/notification_control.h"

struct tPlayoutInfo {
    uint32_t received = 0;  // packets
    uint32_t lost = 0;
    uint32_t waitingMs = 0;  // media that wait to be played
};

// How a peer is played, for the alarms; false when that isn't known.
class tiPlayoutInfo {
public:
    virtual bool GetPlayoutInfo(uint32_t peer, tPlayoutInfo& info) = 0;

protected:
    ~tiPlayoutInfo() = default;
};

// When a peer becomes worth a notification; 0xFFFFFFFF is never.
struct tPeerAlarmThresholds {
    static constexpr uint32_t kOff = 0xFFFFFFFF;
    uint32_t silenceMs = kOff;
    uint32_t lossPerMille = kOff;
    uint32_t waitingMs = kOff;
};

// Tells the client of peers that are silent, or of whom much is lost or waits. Its owner's lock
// guards it.
class tPeerAlarms {
public:
    // What is remembered of one peer.
    class Peer {
        friend tPeerAlarms;
        struct Sample {
            uint32_t all;
            uint32_t lost;
        };
        double PushSample(Sample sample);

        bool silent_ = false;              // its alarm was raised
        std::array<Sample, 5> samples_{};  // the newest first
        size_t count_ = 0;
    };

    // `playout` and `notifier` may be null.
    tPeerAlarms(uint32_t channelId, tiPlayoutInfo* playout, tiNotificationPost* notifier)
        : channelId_(channelId), playout_(playout), notifier_(notifier) {}

    void SetThresholds(const tPeerAlarmThresholds& thresholds) { thresholds_ = thresholds; }
    const tPeerAlarmThresholds& GetThresholds() const { return thresholds_; }

    void OnHeard(uint32_t id, Peer& peer);
    void CheckSilence(uint32_t id, Peer& peer, uint32_t silenceMs);
    bool IsPlayoutDue(uint32_t now);  // then it is to be checked for all peers
    void CheckPlayout(uint32_t id, Peer& peer);

private:
    void Post(uint32_t code, uint32_t id) {
        if (notifier_) notifier_->PostChannelEvent(code, channelId_, id);
    }

    const uint32_t channelId_;
    tiPlayoutInfo* const playout_;
    tiNotificationPost* const notifier_;
    tPeerAlarmThresholds thresholds_;
    uint32_t playoutTick_ = 0;
};
