#pragma once

#include <array>
#include <cstdint>

class tLog;

// The way to a participant and back, and whether it grows.
class tRoundTripAnalyzer {
public:
    static constexpr uint32_t kUnknown = 0xFFFFFFFF;
    static constexpr uint32_t kFullRate = 16;  // of GetRampFactor: nothing to cut

    void Push(uint32_t roundTrip, uint32_t reserved);
    // Looks for a queue that grows on the way of a video stream.
    void CheckRamp(uint32_t now, uint32_t stream);

    uint32_t GetRoundTrip() const { return smoothed_; }
    // The same with the other end's own delay, which reports may name.
    uint32_t GetReportTrip() const { return reserved_ < 0 ? kUnknown : smoothed_ + reserved_; }
    uint32_t GetRampFactor() const { return rampFactor_; }  // the rate that would fit, in 1/16

    bool HasProblem() const { return problem_; }
    void ClearProblem() { problem_ = false; }
    // Drops a problem that is too small to act on.
    void Report(tLog* log, uint32_t participant);

    void ClearBaseline();
    void FixThresholds();

private:
    struct Ramp {
        uint32_t smoothed = 0;
        uint32_t rises = 0;
        uint32_t startTime = 0;
        uint32_t startValue = 0;
    };

    bool problem_ = false;
    uint32_t smoothed_ = kUnknown;
    uint32_t critical_ = 0;
    uint64_t sum_ = 0;
    uint32_t count_ = 0;
    uint32_t rises_ = 0;
    uint32_t worst_ = 0;
    int32_t reserved_ = -1;
    uint32_t rampFactor_ = 0;  // until the first CheckRamp
    std::array<Ramp, 32> ramps_{};
};
