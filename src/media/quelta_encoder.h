#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/log.h"
#include "base/rate_codes.h"
#include "codecs/codec_list.h"
#include "dsp/rate_converter.h"
#include "media/audio_data_hook.h"
#include "media/callback_ref.h"
#include "media/codec_instance.h"
#include "media/frame_classifier.h"
#include "media/level_activity_detector.h"
#include "media/telephone_event_sender.h"
#include "media/tone_generator.h"
#include "platform/clock.h"
#include "platform/lock.h"
#include "rtp/fec_code.h"
#include "rtp/packet_fec.h"
#include "rtp/packet_sink.h"
#include "rtp/session_services.h"

// What is there is set; the rest stays as it is.
struct tAudioEncoderParams {
    std::optional<uint32_t> codecType{};
    std::optional<tFecScheme> fec{};
    std::optional<uint32_t> grouping{};  // codec frames per packet
    std::optional<bool> activityMarking{};
    std::optional<bool> mute{};       // keys and time go on
    std::optional<bool> wallClock{};  // stamp packets with the time of their first sample
    std::optional<tiPacketSink*> outgoingQueue{};  // must outlive the encoder, or be replaced
    std::optional<uint32_t> inputRate{};           // of what PushSamples gets
    std::optional<tSoundFormat> codecFormat{};
};

struct tAudioEncoderState {
    uint32_t codecType = 0;
    tFecScheme fec{};
    uint32_t grouping = 0;
    bool activityMarking = false;
    uint32_t inputRate = kRateNone;
    tSoundFormat codecFormat{};
    const tiSoundEncoder* codec = nullptr;  // until it changes
};

// The sending side of one audio channel: PCM in, RTP packets into the outgoing queue. Media time
// counts 1/8000 s. Any thread may call; only the channel's encode thread pushes samples.
class tQueltaEncoder final : public tiEncoderCodecRegistry,
                             private tiTelephoneEventOutput,
                             private tiPacketSink {
public:
    // Starts with the ZANT codec, or with none when there is no such codec. `beforeFec` prepares
    // packets for packet FEC; it may be null and outlives the encoder.
    tQueltaEncoder(uint32_t channelHandle, tiBeforeFecPreparer* beforeFec,
                   const Clock& clock = Clock::System());
    ~tQueltaEncoder();
    tQueltaEncoder(const tQueltaEncoder&) = delete;
    tQueltaEncoder& operator=(const tQueltaEncoder&) = delete;

    // Begins a new stretch of speech; keys being sent are dropped.
    void Reset(bool keepFec, uint32_t timestamp, uint16_t sequence, bool timestampOnly);
    void SetTimestamp(uint32_t timestamp);

    // Blocks of any length.
    void PushSamples(std::span<const int16_t> samples);
    // Samples that never came: only their time passes.
    void SkipSamples(size_t count);

    // SetParams answers 0, or -2: the codec can't be used, and all is as it was, or there is none
    // to take the rest of the fields. What the codec refuses is left as it is: read it back.
    int32_t SetParams(const tAudioEncoderParams& params);
    tAudioEncoderState GetState() const;

    // Packets carry copies of those before them, where the codec can, as this loss calls for. They
    // add `extraBitRate` at most.
    void ProtectAgainst(uint32_t lossPercent, uint32_t extraBitRate);

    std::shared_ptr<const tCallbackRef> GetClockRef() const { return clockRef_; }

    const tEncoderCodecList& GetCodecList() const override { return codecs_; }
    // Refuse with the log's last error -2 (class or type) or -29 (the list refused).
    bool RegisterCodec(const tiSoundEncoderClass* codecClass, uint32_t codecType) override;
    bool UnregisterCodec(uint32_t codecType) override;

    // Keys by event number (dtmf_events.h): 0, or -41 when too many wait.
    int32_t PushDTMF(uint32_t event, uint32_t durationMs);
    int32_t StartDTMF(uint32_t event);  // until StopDTMF
    int32_t StopDTMF();
    bool IsRedundantDTMFEnabled() const;
    void SetRedundantDTMFEnabled(bool enabled);
    bool IsInBandDTMFEnabled() const;
    void SetInBandDTMFEnabled(bool enabled);  // tones in the voice in place of packets

    tAudioDataHook& GetAudioDataHook() { return hook_; }  // what is encoded

    const char* GetName() const { return "Quelta Encoder (beta)"; }
    uint32_t GetLogLevel() const { return log_.GetLevel(); }
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }
    int32_t GetError() const { return log_.GetError(); }

private:
    struct tSpeech {
        uint16_t codecFlag = 1;
        uint8_t marking = 0;
    };

    void OnEventState(bool started) override;
    void SendEventPacket(uint32_t timestamp, std::span<const uint8_t> payload,
                         bool marker) override;
    bool PushMediaPacket(RTP_Packet& packet) override;  // parity packets

    void PlaceTimestamp(uint32_t timestamp);
    tClockInfo GetClockInfo() const;  // without the lock
    void HandleFrame(std::span<int16_t> samples, uint32_t duration);
    void EncodeFrame(std::span<const int16_t> samples);
    bool CodecWantsActivity() const;
    tSpeech Classify(std::span<const int16_t> samples);
    void ShowToHook(std::span<const int16_t> samples, const tSpeech& speech);
    void SendVoice(std::span<uint8_t> payload, uint8_t marking);
    void Send(RTP_Packet& packet);
    int32_t Queue(uint32_t event, uint32_t duration);
    void StopKey();

    bool SetCurrCodec(uint32_t codecType);
    void PrepareBuffers();
    bool SetCurrCodecParams(const tSoundFormat& format);
    void SetGrouping(uint32_t frames);
    void SetFECType(const tFecScheme& scheme);
    bool SetInputRate(uint32_t rateCode);

    mutable tLog log_;
    mutable tLock lock_{LockRank::Encoder, "encoder"};
    const Clock& clock_;
    tiBeforeFecPreparer* const beforeFec_;
    tEncoderCodecList codecs_;
    tiPacketSink* outgoing_ = nullptr;

    uint32_t codecType_ = 0;
    std::unique_ptr<tCodecInstance> instance_;
    uint32_t grouping_ = 1;
    uint32_t loss_ = 0;  // percent, on the way to the other end
    uint32_t extraBitRate_ = 0;
    uint32_t inputRate_;
    std::vector<int16_t> frame_;  // one packet's samples, as far as they have come
    size_t filled_ = 0;
    std::vector<uint8_t> payload_;

    bool activityMarking_ = true;
    bool mute_ = false;
    bool markerPending_ = true;
    std::atomic<bool> stampWallClock_{false};
    uint16_t sequence_ = 0;
    std::atomic<uint64_t> timestamp_{0};
    uint64_t nextTimestamp_ = 0;
    uint32_t framedMs_ = 0;
    std::atomic<uint64_t> wallClock_{0};
    const std::shared_ptr<tCallbackRef> clockRef_;

    tRateConverter to8k_;
    std::vector<int16_t> narrow_;
    tFrameClassifier classifier_;
    tLevelActivityDetector activity_;

    tTelephoneEventSender keys_{*this};
    tToneGenerator tones_;
    bool inBand_ = false;
    bool redundantKeys_ = false;  // kept for the client; keys are repeated anyway

    std::unique_ptr<tRSEncoder> fec_;
    tAudioDataHook hook_{ZEL_HOOK_SENT};
};
