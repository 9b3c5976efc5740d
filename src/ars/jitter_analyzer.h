/*
 * Keeps a baseline of feedback, the limits made from it, and whether a later report broke them.
 */
#pragma once

#include <cstdint>
#include <limits>

#include "ars/ars_feedback.h"

class tLog;

// Compares jitter and delay trend after a step up with those before it.
class tJitterAnalyzer {
public:
    void Collect(const tArsFeedbackRecord& record);
    void Check(const tArsFeedbackRecord& record, uint32_t participant, tLog* log);

    bool HasProblem() const { return problem_; }
    void ClearProblem() { problem_ = false; }
    void ClearBaseline();
    void FixThresholds();

private:
    static constexpr int32_t kLowest = std::numeric_limits<int32_t>::min();
    static constexpr int32_t kHighest = std::numeric_limits<int32_t>::max();

    // Stays set, whatever later reports say, until ClearProblem.
    bool problem_ = false;
    uint32_t jitterCount_ = 0;
    uint64_t jitterSum_ = 0;
    // While 0, any jitter above 0 is logged, but none counts as a problem.
    uint32_t criticalJitter_ = 0;
    uint32_t trendCount_ = 0;
    int32_t lowestTrend_ = kHighest;
    int32_t highestTrend_ = kLowest;
    // Until two trends were collected and fixed, no trend can pass these extremes.
    int32_t criticalLow_ = kLowest;
    int32_t criticalHigh_ = kHighest;
};
