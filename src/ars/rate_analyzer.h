#pragma once

#include <cstdint>

#include "ars/ars_feedback.h"

class tLog;

// Whether a participant gets clearly less than was sent.
class tRateAnalyzer {
public:
    explicit tRateAnalyzer(uint32_t now) : startTime_(now) {}

    void Restart(uint32_t now);
    // A record comes; false while it is too early to judge.
    bool Begin(uint32_t now);
    void Check(const tArsFeedbackRecord& record, uint32_t sentRate, bool video, bool rising,
               uint32_t participant, tLog* log);

    bool HasProblem() const { return problem_; }
    void ClearProblem() { problem_ = false; }
    uint32_t GetReceivedRate() const { return received_; }
    uint32_t GetProblemCount() const { return problems_; }

private:
    bool problem_ = false;
    uint32_t received_ = 0;  // bit/s, of the last report
    bool checked_ = false;
    uint32_t problems_ = 0;
    uint32_t startTime_;
};
