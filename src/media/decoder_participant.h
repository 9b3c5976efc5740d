#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "base/log.h"
#include "base/pool.h"
#include "codecs/codec_list.h"
#include "media/audio_data_hook.h"
#include "media/callback_ref.h"
#include "media/decoder.h"
#include "media/extended_io.h"
#include "media/in_band_dtmf_detector.h"
#include "media/participant_playout.h"
#include "media/participant_records.h"
#include "media/telephone_event_receiver.h"
#include "platform/clock.h"
#include "platform/lock.h"

// What a decoder's participants share. The audio thread reads it without the decoder's lock.
struct tDecoderContext {
    tDecoderContext(tLog& log, const Clock& clock, tiExtendedIO* io, tiAfterFecProcessor* afterFec)
        : log(log), clock(clock), io(io), afterFec(afterFec) {}

    tLog& log;
    const Clock& clock;
    tiExtendedIO* const io;
    tiAfterFecProcessor* const afterFec;
    tBlockPool packets{4000, 16};
    tDecoderCodecList codecs;
    tAudioDataHook hook{ZEL_HOOK_RECEIVED};
    std::atomic<tiDTMFListener*> dtmfListener{nullptr};
    std::atomic<bool> detectInBand{false};
    std::atomic<bool> suppressInBand{false};
};

// The receiving end of one remote source: takes its packets, and gives its sound to the mixer.
// The decoder calls with its own lock held, the mixer with none of ours.
class tDecoderParticipant final : private tiAudioSampleReader {
public:
    tDecoderParticipant(tDecoderContext& context, uint32_t id, const tParticipantParams& params,
                        std::shared_ptr<const tRxStat> statistics);
    ~tDecoderParticipant() override;

    bool PushPacket(const RTP_Packet& packet);

    void SetParams(const tParticipantParams& params);
    void GetInfo(tParticipantInfo& info) const;
    void GetLastPacketInfo(tLastPacketInfo& info) const;
    std::shared_ptr<const tCallbackRef> GetClockRef() const { return clockRef_; }
    void GetStatistics(tParticipantStatistics& statistics) const;
    void GetJitterStatistics(tJitterStatistics& statistics) const;
    void ResetStatistics();

    void ResetPlayout();
    void DropCodec(uint32_t codecType);

    void CheckDTMFTimeout();
    void ResetInBandDetector();
    void SetInBandSuppress(bool on);
    // Returns when no call to a DTMF listener from before is running.
    void WaitForCallbacks() { tLockGuard guard(lock_); }

private:
    void ApplyToPlayout();
    void OpenOutput();
    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override;
    void OnOutputDeleted() override { output_ = nullptr; }

    tPooledPacket CompleteRebuilt(const RTP_Packet& packet);
    void Report(uint32_t event, uint32_t state);

    tDecoderContext& context_;
    const uint32_t id_;
    const std::shared_ptr<const tRxStat> statistics_;
    mutable tLock lock_{LockRank::Participant, "decoder participant"};
    tParticipantPlayout playout_;
    tTelephoneEventReceiver keys_;
    std::optional<tInBandDtmfDetector> tones_;  // from the first packet on
    tParticipantParams params_;
    const std::shared_ptr<tCallbackRef> clockRef_;
    bool heard_ = false;  // under the decoder's lock
    std::atomic<tiExtendedOutput*> output_{nullptr};
};
