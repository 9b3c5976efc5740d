#pragma once

#include <cstdint>

class tLog;

// The way to a participant and back, and whether it grows.
class tRoundTripAnalyzer {
public:
    static constexpr uint32_t kUnknown = 0xFFFFFFFF;

    void Push(uint32_t roundTrip, uint32_t reserved);

    uint32_t GetRoundTrip() const { return smoothed_; }
    // The same with the other end's own delay, which reports may name.
    uint32_t GetReportTrip() const { return reserved_ < 0 ? kUnknown : smoothed_ + reserved_; }

    bool HasProblem() const { return problem_; }
    void ClearProblem() { problem_ = false; }
    // Drops a problem that is too small to act on.
    void Report(tLog* log, uint32_t participant);

    void ClearBaseline();

private:
    bool problem_ = false;
    uint32_t smoothed_ = kUnknown;
    uint32_t rises_ = 0;
    uint32_t worst_ = 0;
    int32_t reserved_ = -1;
};
