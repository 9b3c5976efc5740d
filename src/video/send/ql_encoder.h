#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/log.h"
#include "perf/perf_records.h"
#include "platform/clock.h"
#include "platform/event.h"
#include "platform/lock.h"
#include "rtp/packet_fec.h"
#include "rtp/session_services.h"
#include "video/fps_meter.h"
#include "video/frame_rate_control.h"
#include "video/frame_source.h"
#include "video/send/key_requests.h"
#include "video/send/picture_exchange.h"
#include "video/video_codec_manager.h"

// The settings of a channel's encoder. What isn't there stays as it is.
struct tQLEncoderParams {
    // 0: none. A client's codec starts without settings, the built-in one with those it had.
    std::optional<uint32_t> codecType{};
    tVideoCodecParams codec{};
    std::optional<uint32_t> pixelPercent{};  // of the picture's area; only for H.264
    std::optional<tFecScheme> fec{};

    uint32_t lastKeyTickMs = 0;  // only read

    bool operator==(const tQLEncoderParams&) const = default;
};

// The sending side of one video channel: pictures of a frame source in, RTP packets into the
// outgoing queue. The channel's encode thread waits for the frame event and calls EncodeStep.
//
// Any thread may call the rest. What says that it doesn't wait may be called under the session's
// lock, on the thread that receives packets: it never waits for a picture that is being coded.
class tQLEncoderImpl final : public tiEncoderPerfControl,
                             private tiFrameListener,
                             private tiVideoPacketSink {
public:
    // `outgoing` and `beforeFec`, which may be null, outlive the encoder.
    tQLEncoderImpl(tiPacketSink& outgoing, tiBeforeFecPreparer* beforeFec,
                   const Clock& clock = Clock::System());
    ~tQLEncoderImpl();
    tQLEncoderImpl(const tQLEncoderImpl&) = delete;
    tQLEncoderImpl& operator=(const tQLEncoderImpl&) = delete;

    // Null: none. One thread at a time, without locks from the source's downwards.
    bool SetFrameSource(tiFrameSource* source);

    Event& GetFrameEvent() { return frameEvent_; }
    void EncodeStep();

    // False when something is refused.
    bool SetParams(const tQLEncoderParams& params);
    // Doesn't wait: they come into force with the next EncodeStep.
    void PostParams(const tQLEncoderParams& params);
    // Doesn't wait. Posted parameters count as set; sizes and rates are those asked for, whatever
    // load and pixel percentage make of them.
    tQLEncoderParams GetParams() const;

    void Reset();

    // Neither waits. A request that isn't forced is forgotten within a second of a key picture:
    // receivers repeat it. Clients' codecs don't hear of them.
    void RequestIntra(bool force);
    // For who asks only once: as soon as the last one is old enough.
    void OweIntra();
    void ReportLoss();  // asks for a key picture, unless parity packets repair losses

    // The RTP time of a picture taken now, in 1/90000 s.
    uint32_t GetClock() const;

    // For clients' codecs. Take one away only while it isn't used.
    tVideoCodecManagerImpl& GetCodecManager() { return codecs_; }

    // From the performance monitor; they don't wait.
    void SetFrameRateLimit(float framesPerSecond) override;
    void SetEconomyMode(uint8_t mode) override;
    void SetMaxPictureArea(uint32_t pixels) override;

private:
    using Size = tVideoCodecParams::Size;
    using Speed = tVideoCodecParams::Speed;

    struct Limits {
        float frameRate = 0;  // 0: none
        Speed speed = Speed::Normal;
        uint32_t area = 0;  // 0: none
        bool operator==(const Limits&) const = default;
    };

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameReady(const tSourceFrame& frame) override;
    void OnFrameSourceClosed() override { source_ = nullptr; }
    bool PushPacket(RTP_Packet* packet) override;
    tPictureView CutToShape(const tPictureView& picture) const;

    // Under the coding lock.
    void ApplyPosted();
    bool Apply(const tQLEncoderParams& params);
    bool SetCodecType(uint32_t codecType);
    void KeepSettings();
    bool SetCodecParams(const tVideoCodecParams& params);
    bool SetFecType(const tFecScheme& scheme);
    void ApplyLimits();
    Size LimitSize(const Size& size) const;
    bool UseFormat(const tImageFormat& format);
    void Encode(const tPictureExchange::Item& picture);
    void Protect(const RTP_Packet& packet);
    void LogRates();
    void Publish();

    void UpdatePacing();  // under the state lock

    const std::shared_ptr<tLog> log_;
    const Clock& clock_;
    tiPacketSink& outgoing_;
    tiBeforeFecPreparer* const beforeFec_;
    tVideoCodecManagerImpl codecs_;
    std::atomic<tiFrameSource*> source_{nullptr};
    tPictureExchange pictures_;
    Event frameEvent_{Event::Reset::Manual};

    tKeyRequests keys_;

    // Held while a picture is coded.
    tLock codingLock_{LockRank::VideoEncoder, "video encoder"};
    uint32_t codecType_ = 0;
    std::unique_ptr<tiVideoEncoder> codec_;
    tVideoCodecParams kept_;  // of the built-in codec, while another one is used
    tImageFormat format_;     // that the codec takes; none before its first picture
    tImageFormat refused_;    // the last that it didn't take, and when
    uint32_t refusedAt_ = 0;
    // As asked for; the codec gets less where limits say so.
    Size size_;
    Speed speed_ = Speed::Normal;
    tVideoCodecParams::Rate frameRate_{25, 1};
    uint32_t pixelPercent_ = 100;
    Limits limits_;
    tFecScheme fecScheme_;
    std::unique_ptr<tRSEncoder> fec_;

    uint16_t sequence_ = 0;
    std::optional<uint32_t> lastTimeMs_;  // of the last picture
    uint64_t mediaTime_ = 0;              // the same, 1/90000 s
    uint64_t wallClock_ = 0;
    tFpsMeter encoded_;
    uint32_t lastRateLog_;

    // Held for moments only.
    mutable tLock stateLock_{LockRank::VideoBuffers, "video encoder state"};
    tQLEncoderParams known_;
    tQLEncoderParams posted_;
    Limits wantedLimits_;
    tFrameRateControl pacing_;
    tFpsMeter incoming_;
};
