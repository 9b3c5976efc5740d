#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "ars/ars.h"
#include "ars/ars_interface.h"
#include "ars/ars_stream_profile.h"
#include "ars/loss_stat_collector.h"
#include "ars/stream_stat_collector.h"

// Null when there is no such channel, or no longer.
using tArsChannelFinder = std::function<std::shared_ptr<tiArsChannel>(uint32_t handle)>;

// Between a channel and its rate control: measures what the channel sends and receives, and turns
// decisions into settings of its encoder. The channel's session lock guards it.
class tArsStreamBinding final : private tiArsStreamControl {
public:
    tArsStreamBinding(uint32_t now, uint32_t handle, const tArsChannelFinder& channels, tLog* log,
                      std::unique_ptr<tiArsProfile> profile);

    tArs& Manager() { return ars_; }
    std::shared_ptr<tiArsChannel> FindChannel() const { return channels_(handle_); }

    bool IsVideo() const;
    bool IsOn() const { return ars_.GetStream().on; }
    void SetOn(bool on) { ars_.SetState(on); }
    // Of the same kind as before.
    void SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile);
    tiArsProfile& Profile() const { return *ars_.GetStream().profile; }
    tArsStreamProfile* VideoProfile() const;  // null for sound

    void SetActive(bool active) { active_ = active; }  // whether reports are sent
    tArsCollectorParams GetCollectorParams() const { return collectorParams_; }
    void SetCollectorParams(const tArsCollectorParams& params);

    bool AddParticipant(uint32_t now, uint32_t ssrc);
    bool RemoveParticipant(uint32_t now, uint32_t ssrc);
    void ResetParticipantStats(uint32_t ssrc);
    void ResetAllParticipantStats();
    void ResetLossStats() { sent_.Clear(); }

    void OnVideoArrived(const RTP_Packet& packet);
    void OnPacketReceived(uint32_t arrival, const RTP_Packet& packet);
    void OnPacketSent(uint32_t now, const RTP_Packet& packet);
    void OnFeedback(uint32_t now, uint32_t ssrc, const tArsFeedbackRecord& record);
    bool GetStatistics(uint32_t ssrc, uint8_t payloadType, tArsStatistics& statistics) const;

private:
    struct Participant {
        uint32_t ssrc;
        uint32_t id;
        std::unique_ptr<tStreamStatCollector> received;
    };
    struct SentType {
        uint8_t payloadType = 0xFF;
        bool measured = false;  // whether feedback about it tells of the way
    };

    // tiArsStreamControl
    bool ApplyMode(const tArsMode& mode) override;
    bool GetCurrentMode(tArsMode& mode) override;
    bool GetLossReport(const tArsFeedbackRecord& record, tLossStatCollector::Match& match) override;
    void RequestRefresh() override;
    void OnReportDue(uint32_t now, uint32_t participant) override;

    const Participant* Find(uint32_t ssrc) const;
    const SentType* FindSentType(uint8_t payloadType) const;

    const uint32_t handle_;
    const tArsChannelFinder& channels_;
    tArs ars_;
    tLossStatCollector sent_;
    std::vector<Participant> participants_;
    bool active_ = true;
    tArsCollectorParams collectorParams_;

    std::array<SentType, 4> sentTypes_;  // of late
    uint32_t lastSentType_ = 3;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};
