#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/log.h"
#include "codecs/codec_list.h"
#include "dsp/rate_converter.h"
#include "media/audio_data_hook.h"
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

// The encoder's settings. Only the fields named in `mask` are read or written.
struct tAudioEncoderParams {
    static constexpr uint32_t kCodecType = 0x1;
    static constexpr uint32_t kFecType = 0x2;
    static constexpr uint32_t kGrouping = 0x4;
    static constexpr uint32_t kActivityMarking = 0x8;
    static constexpr uint32_t kMute = 0x10;
    static constexpr uint32_t kWallClock = 0x40;
    static constexpr uint32_t kCodecFormat = 0x80;
    static constexpr uint32_t kSourceId = 0x400;
    static constexpr uint32_t kOutgoingQueue = 0x800;
    static constexpr uint32_t kInputRate = 0x1000;
    static constexpr uint32_t kCodecControls = 0x2000;
    static constexpr uint32_t kCodec = 0x4000;

    uint32_t mask = 0;
    uint32_t codecType = 0;
    tFecScheme fecType;
    uint32_t grouping = 0;  // codec frames per packet
    bool activityMarking = false;
    bool mute = false;
    bool wallClock = false;  // stamp packets with the time of their first sample
    uint32_t sourceId = 0;
    tiPacketSink* outgoingQueue = nullptr;  // must outlive the encoder, or be replaced
    tSoundFormat codecFormat;
    uint32_t inputRate = 0;  // of what PushSamples gets
    tZantRateParams codecControls;
    const tiSoundEncoder* codec = nullptr;  // read only; until the codec changes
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
    // Samples that nobody is to hear: only their time passes.
    void SkipSamples(size_t count);

    // SetParams answers 0, or -2 when there is no codec to take the rest of the fields. What the
    // codec refuses is left as it is: read it back.
    int32_t GetParams(tAudioEncoderParams& params) const;
    int32_t SetParams(const tAudioEncoderParams& params);

    // Without the encoder's lock.
    uint32_t GetTimestamp() const { return static_cast<uint32_t>(timestamp_); }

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
    uint32_t sourceId_ = 0;

    uint32_t codecType_ = 0;
    std::unique_ptr<tCodecInstance> instance_;
    uint32_t grouping_ = 1;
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
    std::atomic<uint64_t> wallClock_{0};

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
