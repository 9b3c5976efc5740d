#pragma once

#include <cstdint>
#include <optional>

#include "ars/ars_stream.h"
#include "ars/jitter_analyzer.h"
#include "ars/line_meter.h"
#include "ars/rate_analyzer.h"
#include "ars/round_trip_analyzer.h"

// A remote receiver: what its feedback says about the way to it.
class tArsParticipant {
public:
    struct FecRequest {
        uint8_t data;
        uint8_t parity;
    };
    struct State {
        uint32_t roundTrip;
        uint32_t reportTrip;
        uint32_t episodes;
        uint32_t rateProblems;
    };

    explicit tArsParticipant(uint32_t now) : rate_(now) {}

    // `rising`: the controller has just raised the rate, and wants to know how that went.
    void OnAudioFeedback(uint32_t now, uint32_t id, const tArsStream& stream,
                         const tArsFeedbackRecord& record, bool rising, tLog* log);
    void OnVideoFeedback(uint32_t now, tArsStream& stream, const tArsFeedbackRecord& record);

    const tLineMeter& GetLine() const { return line_; }

    bool HasProblem() const { return problem_; }
    void ClearProblems();
    // Even when as much arrives as is sent, it may all be late.
    bool NeedsLess() const { return queueStays_; }
    uint32_t GetRecommendedRate() const { return rate_.GetReceivedRate(); }
    uint32_t GetFeedbackCount() const { return feedbackCount_; }
    const std::optional<FecRequest>& GetFecRequest() const { return fecRequest_; }
    State GetState() const;

    void OnStateChange(bool rising);  // of the controller
    void RestartRate(uint32_t now) { rate_.Restart(now); }

    uint32_t fastReports = 0;  // left
    uint32_t lastReport = 0;
    uint32_t reportPeriod = 0;

private:
    bool MeasureRoundTrip(uint32_t now, const tArsStream& stream, const tArsFeedbackRecord& record,
                          tLossStatCollector::Match& match);
    void MeasureLine(uint32_t now, const tArsFeedbackRecord& record,
                     const tLossStatCollector::Match& match);

    bool QueueStays(uint32_t now);

    tRateAnalyzer rate_;
    tJitterAnalyzer jitter_;
    tRoundTripAnalyzer roundTrip_;
    tLineMeter line_;
    uint32_t queue_ = 0;  // ms, when it was last looked at
    uint32_t queueTime_ = 0;
    bool queueStays_ = false;
    std::optional<uint16_t> lastLost_;  // packets of video, as it counts
    bool inEpisode_ = false;            // of bursts of losses
    uint32_t episodes_ = 0;
    bool problem_ = false;
    uint32_t feedbackCount_ = 0;  // since the controller's last change
    std::optional<FecRequest> fecRequest_;
};
