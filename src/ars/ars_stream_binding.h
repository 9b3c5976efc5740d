#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "ars/ars.h"
#include "ars/ars_interface.h"
#include "ars/ars_stream_profile.h"
#include "ars/loss_stat_collector.h"
#include "ars/stream_stat_collector.h"

// Between a channel and its rate control: measures what the channel sends and receives, and turns
// decisions into settings of its encoder. A participant goes by its SSRC; `now` is Clock::TickMs.
// Each call is made under the channel's session lock, and the clock is read under it too: time must
// not go back from call to call. False: unknown participant, or refused.
class tArsStreamBinding final : private tiArsStreamControl {
public:
    // `videosOn` is shared by all channels: how many have their video adapted.
    tArsStreamBinding(uint32_t now, tiArsChannel& channel, std::atomic<uint32_t>& videosOn,
                      tLog* log, std::unique_ptr<tiArsProfile> profile);
    ~tArsStreamBinding();

    void SetOn(bool on);
    void SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile);  // of the same kind
    void SetRateRange(uint32_t now, uint32_t upper, uint32_t lower);
    void SetRate(uint32_t now, uint32_t rate);
    void Process(uint32_t now) { ars_.Process(now); }

    // The next five are for video only.

    // Whether pictures may get smaller; else there are only fewer of them.
    void SetScalingEnabled(bool on) { VideoProfile()->SetScalingEnabled(on); }
    void SetFrameRateRange(uint32_t now, float lowest, float highest);
    // Pictures that the client knows to be good so often at this rate. 0: he didn't say.
    void SetGoodPoint(uint32_t now, uint32_t rate, float frameRate);
    // Whether parity packets follow what the receivers want.
    void SetAnalysisEnabled(bool on) { ars_.SetAnalysisEnabled(on); }
    void ChooseCaptureRate();  // anew, for another camera

    void SetActive(bool active) { active_ = active; }  // whether reports are sent
    tArsCollectorParams GetCollectorParams() const { return collectorParams_; }
    void SetCollectorParams(const tArsCollectorParams& params);

    // After a mute, a hold or a change of the encoder.
    void NoteInterruption(uint32_t now) { ars_.NoteInterruption(now); }
    void DelayReports();
    void OnEncoderChanged(uint32_t now);

    bool AddParticipant(uint32_t now, uint32_t ssrc);
    bool RemoveParticipant(uint32_t now, uint32_t ssrc);
    void ResetParticipantStats(uint32_t ssrc);
    void ResetAllParticipantStats();
    void ResetLossStats() { sent_.Clear(); }

    // Whether a long queue stands on the way to somebody, also while the rate doesn't adapt.
    bool IsLineFull() const;
    // The same on a line that is too narrow for pictures: the sound waits for every request.
    bool IsCrowdedBySound(uint32_t now) const;

    // Packets name their participant (participantKey). Video is received when it is used, since a
    // mended hole is none; but its way is judged as soon as it arrives.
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
    void RequestKeyPicture() override { channel_.RequestIntraFrame(); }
    void OnReportDue(uint32_t now, uint32_t participant) override;

    bool IsVideo() const { return Profile().IsVideo(); }
    tiArsProfile& Profile() const { return *ars_.GetStream().profile; }
    tArsStreamProfile* VideoProfile() const;  // null for sound
    const Participant* Find(uint32_t ssrc) const;
    const SentType* FindSentType(uint8_t payloadType) const;

    tiArsChannel& channel_;
    std::atomic<uint32_t>& videosOn_;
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
