/*
 * Learns what jitter and delay trend are usual, and then flags reports that go well beyond it.
 * Collect gathers the baseline, FixThresholds derives the limits from it, and Check holds later
 * reports against them. The limits outlive ClearBaseline, so a new baseline can be gathered while
 * the old limits still serve.
 */
#include "ars/jitter_analyzer.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"

namespace {

// Jitter below this is no reason to send less.
constexpr uint32_t kCriticalJitter = 160000;

}  // namespace

void tJitterAnalyzer::Collect(const tArsFeedbackRecord& record) {
    if (record.jitter != tArsFeedbackRecord::kNoJitter) {
        jitterSum_ += record.jitter;
        ++jitterCount_;
    }
    if (record.delayTrend != tArsFeedbackRecord::kNoTrend) {
        lowestTrend_ = std::min<int32_t>(lowestTrend_, record.delayTrend);
        highestTrend_ = std::max<int32_t>(highestTrend_, record.delayTrend);
        ++trendCount_;
    }
}

void tJitterAnalyzer::Check(const tArsFeedbackRecord& record, uint32_t participant, tLog* log) {
    char jitter[64] = "", low[64] = "", high[64] = "";
    if (record.jitter != tArsFeedbackRecord::kNoJitter && record.jitter > criticalJitter_) {
        SafeSprintf(jitter, sizeof jitter, ", Jitter: %f > CriticalJitter: %f",
                    record.jitter * 0.125, criticalJitter_ * 0.125);
        // Passing a limit under kCriticalJitter is only logged; it takes a usual jitter of 96000
        // or more to get there.
        problem_ |= criticalJitter_ >= kCriticalJitter;
    }
    if (record.delayTrend != tArsFeedbackRecord::kNoTrend) {
        if (record.delayTrend < criticalLow_) {
            SafeSprintf(low, sizeof low, ", Tg: %f < CriticalMinTg: %f", record.delayTrend / 1000.0,
                        criticalLow_ / 1000.0);
            // A limit above zero, after a baseline of rising delay, gives a log line but no
            // problem.
            problem_ |= criticalLow_ <= 0;
        }
        if (record.delayTrend > criticalHigh_) {
            SafeSprintf(high, sizeof high, ", Tg: %f > CriticalMaxTg: %f",
                        record.delayTrend / 100.0, criticalHigh_ / 100.0);
            problem_ |= criticalHigh_ >= 0;
        }
    }
    if (!*jitter && !*low && !*high) return;
    LogPrintfSafe(
        log, kLogFull,
        "ARS: Jitter Analyzer of Participant %u detected problem in Stream: 1, PT: %u%s%s%s",
        participant, record.payloadType, jitter, low, high);
}

void tJitterAnalyzer::ClearBaseline() {
    jitterCount_ = trendCount_ = 0;
    jitterSum_ = 0;
    // Reversed extremes, so that the first trend sets both.
    lowestTrend_ = kHighest;
    highestTrend_ = kLowest;
}

void tJitterAnalyzer::FixThresholds() {
    if (jitterCount_ != 0) {
        // Five thirds of the average: a sum of 3000 from 3 reports gives 1666.
        criticalJitter_ = static_cast<uint32_t>(jitterSum_ * 5 / (uint64_t{jitterCount_} * 3));
    }
    // A single trend shows no spread; the former limits stay.
    if (trendCount_ < 2) return;
    // Half as much again as the range seen, on either side: -20 to 40 gives 90, hence limits of
    // -110 and 130.
    const int32_t spread = (highestTrend_ - lowestTrend_) * 3 / 2;
    criticalLow_ = lowestTrend_ - spread;
    criticalHigh_ = highestTrend_ + spread;
}
