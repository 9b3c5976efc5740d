#pragma once

#include <cstdint>
#include <span>

#include "ars/loss_period_estimator.h"
#include "rtp/fec_code.h"

// What rate control changes of a speech encoder.
struct tArsAudioMode {
    uint32_t codecType = 0;
    uint32_t rateIndex = 0;  // in the codec's list of modes
    uint32_t grouping = 0;   // frames per packet
    tFecScheme fec;
    bool takesParity = true;  // of the channel: parity packets may be sent
};

// What it changes of a video encoder.
struct tArsVideoMode {
    uint32_t codecType = 0;
    uint32_t bitrate = 0;
    float frameRate = 0;
    uint32_t probe = 0;  // percent of padding, to try a higher rate
    uint8_t fecData = 0;
    uint8_t fecParity = 0;
    float areaScale = 1.0f;  // share of the picture's area that is kept

    // Only read.
    // When it was coded, by Clock::TickMs. The rate waits a while after one before it rises, so 0
    // where they come again and again.
    uint32_t lastKeyPicture = 0;
    bool lowActivity = false;  // hardly anything moves: the rate isn't needed
    uint32_t width = 0;
    uint32_t height = 0;
};

// Only the half of the stream's own kind counts.
struct tArsMode {
    tArsAudioMode audio;
    tArsVideoMode video;
};

// A channel as rate control sees it; called under the channel's session lock. False: the channel
// has no open part of that kind, or refuses.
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
    // Pictures per second that the camera offers at its present size: how many were written.
    virtual uint32_t GetCaptureRates(std::span<float>) { return 0; }
    virtual void SetCaptureRate(float) {}
    virtual bool NeedsIntraFrame(uint32_t) { return false; }  // from the source with this SSRC
    virtual void RequestIntraFrame() {}                       // of the own encoder
    virtual void RequestIntraFrameAfterLoss() {}  // the same, unless lost packets are sent again

protected:
    ~tiArsChannel() = default;
};

// What rate control knows about one payload type of a participant.
struct tArsStatistics {
    tLossPeriodEstimator::Statistics losses;
    uint32_t lossEpisodes = 0;
    uint32_t rateProblems = 0;
    uint32_t roundTrip = 0;  // ms
    uint32_t reportTrip = 0xFFFFFFFF;
};

struct tArsCollectorParams {
    uint32_t windows = 5;
    float threshold = 0.45f;
};
