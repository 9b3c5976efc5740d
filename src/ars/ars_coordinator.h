#pragma once

#include <atomic>
#include <map>
#include <memory>

#include "ars/ars_stream_binding.h"
#include "platform/lock.h"

// Rate control of all channels. A stream goes by its channel's handle, a participant by its SSRC;
// `now` is Clock::TickMs. Each call is made under that channel's session lock, and the clock is
// read under it too: time must not go back from call to call. False: unknown stream or participant,
// or refused.
class tArsCoordinator {
public:
    // `takesSize` is asked when the size of a video channel's pictures changes.
    tArsCoordinator(tLog& log, tArsChannelFinder channels, tPictureSizeCheck takesSize = nullptr);
    ~tArsCoordinator();

    bool RegisterAudioStream(uint32_t now, uint32_t stream, uint32_t profile);
    bool RegisterVideoStream(uint32_t now, uint32_t stream, uint32_t kind);
    bool UnregisterStream(uint32_t stream);

    bool SetAudioProfile(uint32_t now, uint32_t stream, uint32_t profile);
    bool SetProfileMode(uint32_t stream, uint8_t mode);  // not 0: slow video gets smaller instead
    bool SetStreamState(uint32_t stream, bool on);
    bool SetRateRange(uint32_t now, uint32_t stream, uint32_t upper, uint32_t lower);
    bool SetRate(uint32_t now, uint32_t stream, uint32_t rate);
    bool SetFrameRateRange(uint32_t now, uint32_t stream, float lowest, float highest);
    // Pictures that the client knows to be good so often at this rate. 0: he didn't say.
    bool SetGoodPoint(uint32_t now, uint32_t stream, uint32_t rate, float frameRate);
    bool SetAnalysisEnabled(uint32_t stream, bool on);  // video gets the FEC that receivers want
    void ChooseCaptureRate(uint32_t stream);            // anew, for another camera
    bool IsVideoOn() const { return videoStreamsOn_ != 0; }  // of any stream; no lock needed
    bool SetActive(uint32_t stream, bool on);                // whether reports are sent
    bool GetCollectorParams(uint32_t stream, tArsCollectorParams& params);
    bool SetCollectorParams(uint32_t stream, const tArsCollectorParams& params);

    // After a mute, a hold or a change of the encoder.
    void NoteInterruption(uint32_t now, uint32_t stream);
    void SetReportInterval(uint32_t stream);
    void ResetLossStats(uint32_t stream);
    void ResetAllParticipantStats(uint32_t stream);
    void ResetParticipantStats(uint32_t stream, uint32_t participant);
    void OnEncoderChanged(uint32_t now, uint32_t stream);

    bool AddParticipant(uint32_t now, uint32_t stream, uint32_t participant);
    bool RemoveParticipant(uint32_t now, uint32_t stream, uint32_t participant);

    // Packets name their stream and participant (streamKey, participantKey). Video is received when
    // it is used, since a mended hole is none; but its way is judged as soon as it arrives.
    void OnVideoArrived(const RTP_Packet& packet);
    void OnPacketReceived(uint32_t arrival, const RTP_Packet& packet);
    void OnPacketSent(uint32_t now, const RTP_Packet& packet);
    void OnFeedback(uint32_t now, uint32_t stream, uint32_t participant,
                    const tArsFeedbackRecord& record);
    void Process(uint32_t now, uint32_t stream);

    bool GetStatistics(uint32_t stream, uint32_t participant, uint8_t payloadType,
                       tArsStatistics& statistics);

private:
    // The stream's session lock keeps the binding alive after the map's own lock is left.
    tArsStreamBinding* Find(uint32_t stream);
    bool Register(uint32_t now, uint32_t stream, std::unique_ptr<tiArsProfile> profile);
    std::unique_ptr<tiArsProfile> CreateVideoProfile(uint32_t kind) const;
    void CountVideo(tArsStreamBinding& binding, bool on);

    tLog& log_;
    const tArsChannelFinder channels_;
    const tPictureSizeCheck takesSize_;
    tLock lock_{LockRank::ArsStreamMap, "ARS streams"};
    std::map<uint32_t, std::unique_ptr<tArsStreamBinding>> bindings_;
    std::atomic<uint32_t> videoStreamsOn_{0};
};
