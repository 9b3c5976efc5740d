#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/log.h"
#include "codecs/codec_list.h"
#include "media/frame_decoder.h"
#include "media/jitter_buffer.h"
#include "media/level_activity_detector.h"
#include "media/participant_records.h"
#include "media/playout_delay.h"
#include "media/playout_rate_adapter.h"
#include "platform/clock.h"

// Turns one source's packets into steady sound: decides when playing starts, which packet comes
// next and when to make up for a missing one, and keeps the delay near its target by playing a
// little faster or slower. Times are in ticks of 1/8000 s and wrap.
// The participant's lock guards it; once warm it allocates nothing.
class tParticipantPlayout {
public:
    tParticipantPlayout(uint32_t participantId, tLog* log, const Clock& clock,
                        const tDecoderCodecList& codecs, std::shared_ptr<const tRxStat> arrivals,
                        tJitterBuffer::Completer complete);

    bool PushPacket(tPooledPacket packet);
    void NoteKey(uint16_t sequence) { jitter_.NoteKey(sequence); }

    // The samples written, fewer than asked for when there is nothing to play. They are at the rate
    // that RateCode named before the call: another one begins with the next block.
    size_t Playout(std::span<int16_t> out);
    uint32_t RateCode() const;  // 16 kHz before the first packet

    void Reset(bool resetDecoder);
    // Forgets the decoder when it is of this type.
    void DropCodec(uint32_t codecType);

    void SetMinimumDelay(uint32_t ticks) { delay_.SetMinimum(ticks); }
    void SetAdaptivePlayout(bool on);
    void SetLossConcealment(bool on);

    void GetInfo(tParticipantInfo& info) const;
    // 0 before the first decode. Any thread.
    uint32_t DecodedTimestamp() const { return decodedTimestamp_; }
    const tLastPacketInfo& LastPacket() const { return lastPacket_; }
    void CountPlayed(size_t samples);

    const tPacketCounters& Counters() const { return jitter_.Counters(); }
    void GetJitterStatistics(tJitterStatistics& statistics) const;
    void ResetStatistics();

private:
    uint32_t Now() const { return clock_.TickMs() * 8; }
    uint32_t Ticks(size_t samples) const;
    uint32_t BufferedTicks() const;

    void StartAgain();
    void ForgetPlaying(bool resetDecoder);
    void AdaptRate(size_t wanted);

    bool NextFrame();
    bool MayStart() const;
    void SkipOldPackets();
    void CountOutage(const RTP_Packet& next);
    bool Conceal();
    bool RebuildFromFuture(const RTP_Packet& next, uint32_t ticksMissing);
    void CountGap(const RTP_Packet& next);
    bool DecodeNext();
    void SelectCodec(const RTP_Packet& packet);
    void StoreFrame(size_t samples);

    const uint32_t participantId_;
    tLog* const log_;
    const Clock& clock_;
    const tDecoderCodecList& codecs_;
    tJitterBuffer jitter_;
    tPlayoutDelay delay_;

    std::unique_ptr<tFrameDecoder> decoder_;
    uint32_t codecType_ = 0;
    uint8_t payloadType_ = 255;
    bool lossConcealment_ = true;

    uint32_t now_ = 0;
    uint32_t playTimestamp_ = 0;  // of the next sample
    uint32_t frameTicks_ = 0;     // of the frame being played

    uint32_t concealedFrames_ = 0;  // since the last packet

    std::vector<int16_t> decoded_;
    std::vector<int16_t> output_;
    size_t outputPosition_ = 0;
    size_t outputCount_ = 0;
    std::unique_ptr<tPlayoutRateAdapter> adapter_;  // large, and many sources never play

    bool adaptive_ = true;
    uint32_t codecFecCountdown_ = 0;  // calls of Playout
    uint32_t rebuiltInGap_ = 0;       // packets, from copies
    bool copiesCame_ = false;         // along with later packets, and made up for a loss
    bool waitedForCopies_ = false;
    std::optional<uint32_t> gapSince_;
    uint32_t reserve_ = 0;                 // what is kept waiting for parity packets
    std::optional<uint16_t> outageSince_;  // the last packet played or skipped before a new start
    std::optional<uint32_t> tooLongSince_;
    std::optional<uint32_t> surplusSince_;  // at every frame more waited than the delay needs
    tLevelActivityDetector activity_;
    bool speaks_ = false;

    uint32_t lastPushMs_;
    std::atomic<uint32_t> decodedTimestamp_{0};
    tLastPacketInfo lastPacket_;
    uint32_t collapseCount_ = 0;
    uint32_t collapsedFrames_ = 0;
};
