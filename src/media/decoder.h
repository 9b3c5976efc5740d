#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "base/log.h"
#include "codecs/codec_list.h"
#include "media/extended_io.h"
#include "media/participant_records.h"
#include "platform/clock.h"
#include "platform/lock.h"
#include "rtp/rtp_packet.h"
#include "rtp/session_services.h"

class tAudioDataHook;
class tCallbackRef;
class tDecoderParticipant;
class tRxStat;
struct tDecoderContext;

// Hears the keys that remote people press. Called with a participant's lock held, on the transport,
// audio or encode thread: take only leaf locks, and queue what the client is to be told.
class tiDTMFListener {
public:
    // Events are numbered as in media/dtmf_events.h. States: 1 began, 2 ended, 3 both at once;
    // 17 and 18 are the same for tones found in the sound.
    virtual void OnDTMF(uint32_t participantId, uint32_t event, uint32_t state) = 0;

protected:
    ~tiDTMFListener() = default;
};

namespace Quelta {

// The receiving side of one audio channel: a participant, with a jitter buffer of its own, for each
// remote source. The mixer pulls their sound; the decoder has no thread.
// Any thread may call.
class tDecoder final : public tiDecoderCodecRegistry {
public:
    // `io` plays the participants, `afterFec` completes packets rebuilt from parity packets. Either
    // may be null; both outlive the decoder.
    tDecoder(uint32_t channelHandle, tiExtendedIO* io, tiAfterFecProcessor* afterFec,
             const Clock& clock = Clock::System());
    ~tDecoder();
    tDecoder(const tDecoder&) = delete;
    tDecoder& operator=(const tDecoder&) = delete;

    // Begins anew, without participants.
    void Start();
    void ResetAllJitterBuffers();

    // Packets of unknown sources are dropped.
    void PushPacket(const RTP_Packet& packet);

    // `delayAdvisor`: the source's receive statistics. Null: the delay stays at its minimum.
    // A participant that exists stays as it is.
    void CreateParticipant(uint32_t id, std::shared_ptr<const tRxStat> delayAdvisor);
    void DeleteParticipant(uint32_t id);
    // Ids in ascending order; their number when `out` is null or `max` is 0.
    uint32_t EnumParticipants(uint32_t* out, uint32_t max) const;

    // Of all present and future participants.
    tParticipantParams GetParams() const;
    void SetParams(const tParticipantParams& params);

    // The timestamp of what was decoded last; null for an unknown participant.
    std::shared_ptr<const tCallbackRef> GetClockRef(uint32_t id) const;

    // False for an unknown participant.
    bool GetParticipantInfo(uint32_t id, tParticipantInfo& info) const;
    bool GetLastPacketInfo(uint32_t id, tLastPacketInfo& info) const;
    bool GetStatistics(uint32_t id, tParticipantStatistics& statistics) const;
    bool ResetStatistics(uint32_t id);
    bool GetJitterStatistics(uint32_t id, tJitterStatistics& statistics) const;

    const tDecoderCodecList& GetCodecList() const override;
    // Refuse with the log's last error -2 (type) or -29 (the list refused).
    bool RegisterCodec(const tiSoundDecoderClass* codecClass, uint32_t codecType) override;
    bool UnregisterCodec(uint32_t codecType) override;

    // Ends keys whose last packets were lost; to be called every 100 ms.
    void CheckDTMFTimeouts();
    // When it returns, the old listener is no longer in use.
    void SetDTMFListener(tiDTMFListener* listener);
    bool IsInBandDetectionEnabled() const;
    void SetInBandDetectionEnabled(bool enabled);
    bool IsInBandSuppressionEnabled() const;
    void SetInBandSuppressEnabled(bool enabled);

    // Every participant's sound as it is played.
    tAudioDataHook& GetAudioDataHook();

    uint32_t GetLogLevel() const { return log_.GetLevel(); }
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }
    int32_t GetError() const { return log_.GetError(); }

private:
    tDecoderParticipant* Find(uint32_t id) const;
    void Clear();

    mutable tLog log_;
    mutable tLock lock_{LockRank::Decoder, "decoder"};
    std::unique_ptr<tDecoderContext> context_;
    std::map<uint32_t, std::unique_ptr<tDecoderParticipant>> participants_;
    tParticipantParams params_;
};

}  // namespace Quelta
