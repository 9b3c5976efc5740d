#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "rtp/fec_code.h"

struct RTP_Packet;
struct tArsFeedbackRecord;

// What rate control changes of a speech encoder.
struct tArsAudioMode {
    uint32_t codecType = 0;
    uint32_t rateIndex = 0;  // in the codec's list of modes
    uint32_t grouping = 0;   // frames per packet
    tFecScheme fec;
};

// What it changes of a video encoder.
struct tArsVideoMode {
    uint32_t codecType = 0;
    uint32_t bitrate = 0;
    float frameRate = 0;
    uint32_t frameGroup = 0;
    uint32_t probe = 0;  // percent of padding, to try a higher rate
    uint8_t fecData = 0;
    uint8_t fecParity = 0;
    float areaScale = 1.0f;  // share of the picture's area that is kept

    // Only read.
    uint32_t timeStamp = 0;  // ms: when the encoder last changed
    bool busy = false;       // the encoder can't follow its rate
    uint32_t width = 0;
    uint32_t height = 0;
};

// Only the half of the stream's own kind counts.
struct tArsMode {
    tArsAudioMode audio;
    tArsVideoMode video;
};

// A channel as rate control sees it; called under the channel's session lock. False: the channel has
// no open part of that kind, or refuses.
class tiArsChannel {
public:
    virtual uint32_t GetLocalSSRC() = 0;
    // `report` has room for 3 more bytes behind its end.
    virtual bool SendArsPacket(std::span<uint8_t> report) = 0;

    virtual bool GetAudioMode(tArsAudioMode& mode) = 0;
    virtual bool SetAudioMode(const tArsAudioMode& mode) = 0;

    virtual bool GetVideoMode(tArsVideoMode&) { return false; }
    virtual bool SetVideoMode(const tArsVideoMode&) { return false; }
    virtual void OnVideoRateControl(bool) {}  // on or off
    virtual void LimitCaptureRate() {}        // to what a call needs: about 30 pictures a second
    virtual bool NeedsIntraFrame(uint32_t) { return false; }  // from the source with this SSRC
    virtual void RequestIntraFrame() {}                       // of the own encoder
    virtual void RequestIntraFrameAfterLoss() {}  // the same, unless lost packets are sent again

protected:
    ~tiArsChannel() = default;
};

// What rate control knows about one payload type of a participant.
struct tArsStatistics {
    // How many bursts of losses; then the mean, lowest and highest distance and length, in ms.
    std::array<uint32_t, 7> bursts{};
    float burstLoss = 0;  // percent
    float gapLoss = 0;
    uint32_t lossEpisodes = 0;
    uint32_t rateProblems = 0;
    uint32_t roundTrip = 0;  // ms
    uint32_t reportTrip = 0xFFFFFFFF;
};

struct tArsCollectorParams {
    uint32_t windows = 5;
    float threshold = 0.45f;
};

// Rate control as a channel sees it. A stream goes by its channel's handle, a participant by its
// SSRC; `now` is Clock::TickMs. Each call is made under that channel's session lock. False: unknown
// stream or participant, or refused.
class tiArsCoordinator {
public:
    virtual ~tiArsCoordinator() = default;

    virtual bool RegisterAudioStream(uint32_t now, uint32_t stream, uint32_t profile) = 0;
    virtual bool RegisterVideoStream(uint32_t now, uint32_t stream, uint32_t kind) = 0;
    virtual bool UnregisterStream(uint32_t now, uint32_t stream) = 0;

    virtual bool SetAudioProfile(uint32_t now, uint32_t stream, uint32_t profile) = 0;
    virtual bool SetVideoProfile(uint32_t now, uint32_t stream, uint32_t kind) = 0;
    virtual bool SetProfileMode(uint32_t now, uint32_t stream, uint8_t mode) = 0;
    virtual bool SetStreamState(uint32_t now, uint32_t stream, bool on) = 0;
    virtual bool SetRateRange(uint32_t now, uint32_t stream, uint32_t upper, uint32_t lower) = 0;
    virtual bool SetRate(uint32_t now, uint32_t stream, uint32_t rate) = 0;
    virtual bool SetFrameRateRange(uint32_t now, uint32_t stream, float lowest, float highest) = 0;
    virtual bool SetAnalysisEnabled(uint32_t now, uint32_t stream, bool on) = 0;
    virtual bool SetActive(uint32_t stream, bool on) = 0;  // whether reports are sent
    virtual bool GetCollectorParams(uint32_t stream, tArsCollectorParams& params) = 0;
    virtual bool SetCollectorParams(uint32_t stream, const tArsCollectorParams& params) = 0;

    // After a mute, a hold or a change of the encoder.
    virtual void NoteInterruption(uint32_t now, uint32_t stream) = 0;
    virtual void SetReportInterval(uint32_t stream) = 0;
    virtual void ResetLossStats(uint32_t stream) = 0;
    virtual void ResetAllParticipantStats(uint32_t stream) = 0;
    virtual void ResetParticipantStats(uint32_t stream, uint32_t participant) = 0;
    virtual void OnEncoderChanged(uint32_t now, uint32_t stream) = 0;

    virtual bool AddParticipant(uint32_t now, uint32_t stream, uint32_t participant) = 0;
    virtual bool RemoveParticipant(uint32_t now, uint32_t stream, uint32_t participant) = 0;

    // Packets name their stream and participant (streamKey, participantKey).
    virtual void OnPacketReceived(uint32_t arrival, const RTP_Packet& packet) = 0;
    virtual void OnPacketSent(uint32_t now, const RTP_Packet& packet) = 0;
    virtual void OnFeedback(uint32_t now, uint32_t stream, uint32_t participant,
                            const tArsFeedbackRecord& record) = 0;
    virtual void Process(uint32_t now, uint32_t stream) = 0;

    virtual bool GetStatistics(uint32_t stream, uint32_t participant, uint8_t payloadType,
                               tArsStatistics& statistics) = 0;
};

// For an engine without rate control: knows no stream, and says so.
class tNoArsCoordinator final : public tiArsCoordinator {
public:
    bool RegisterAudioStream(uint32_t, uint32_t, uint32_t) override { return false; }
    bool RegisterVideoStream(uint32_t, uint32_t, uint32_t) override { return false; }
    bool UnregisterStream(uint32_t, uint32_t) override { return false; }
    bool SetAudioProfile(uint32_t, uint32_t, uint32_t) override { return false; }
    bool SetVideoProfile(uint32_t, uint32_t, uint32_t) override { return false; }
    bool SetProfileMode(uint32_t, uint32_t, uint8_t) override { return false; }
    bool SetStreamState(uint32_t, uint32_t, bool) override { return false; }
    bool SetRateRange(uint32_t, uint32_t, uint32_t, uint32_t) override { return false; }
    bool SetRate(uint32_t, uint32_t, uint32_t) override { return false; }
    bool SetFrameRateRange(uint32_t, uint32_t, float, float) override { return false; }
    bool SetAnalysisEnabled(uint32_t, uint32_t, bool) override { return false; }
    bool SetActive(uint32_t, bool) override { return false; }
    bool GetCollectorParams(uint32_t, tArsCollectorParams&) override { return false; }
    bool SetCollectorParams(uint32_t, const tArsCollectorParams&) override { return false; }
    void NoteInterruption(uint32_t, uint32_t) override {}
    void SetReportInterval(uint32_t) override {}
    void ResetLossStats(uint32_t) override {}
    void ResetAllParticipantStats(uint32_t) override {}
    void ResetParticipantStats(uint32_t, uint32_t) override {}
    void OnEncoderChanged(uint32_t, uint32_t) override {}
    bool AddParticipant(uint32_t, uint32_t, uint32_t) override { return false; }
    bool RemoveParticipant(uint32_t, uint32_t, uint32_t) override { return false; }
    void OnPacketReceived(uint32_t, const RTP_Packet&) override {}
    void OnPacketSent(uint32_t, const RTP_Packet&) override {}
    void OnFeedback(uint32_t, uint32_t, uint32_t, const tArsFeedbackRecord&) override {}
    void Process(uint32_t, uint32_t) override {}
    bool GetStatistics(uint32_t, uint32_t, uint8_t, tArsStatistics&) override { return false; }
};
