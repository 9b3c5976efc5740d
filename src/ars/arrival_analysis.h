#pragma once

#include <array>
#include <cstdint>

// Counts the losses and repetitions of one stream, and notices when its packets come later and
// later. Times are in the stream's clock.
class tArrivalAnalysis {
public:
    explicit tArrivalAnalysis(uint32_t clockRate) : largestJump_(clockRate * 30) {}

    // True when the sender should hear of it soon.
    bool OnPacket(uint32_t arrival, uint32_t timestamp, uint16_t sequence);

    uint32_t Lost() const { return lost_; }
    uint32_t Duplicates() const { return duplicates_; }
    uint32_t DelayRamp() const { return ramp_; }

private:
    void Restart(uint32_t arrival, uint32_t timestamp, uint16_t sequence);
    void OnLate(uint32_t age);
    bool OnDelayChange(int32_t change);
    int32_t TypicalRun() const;  // 0: unknown

    int32_t largestJump_;
    bool started_ = false;
    uint32_t arrival_ = 0;
    uint32_t timestamp_ = 0;
    uint16_t sequence_ = 0;
    uint64_t received_ = 0;  // bit n: sequence_ - n
    uint32_t strangers_ = 0;
    uint32_t lost_ = 0;
    uint32_t duplicates_ = 0;

    // A run is a row of packets, each later than the one before.
    int32_t runSum_ = 0;
    uint32_t runLength_ = 0;
    std::array<int32_t, 16> runs_{};
    uint32_t runCount_ = 0;
    uint32_t ramp_ = 0;
};
