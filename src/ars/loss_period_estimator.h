#pragma once

#include <array>
#include <cstdint>

// Divides a stream into good periods, with at most single losses far apart, and bursts of losses.
// Times are in the stream's clock.
class tLossPeriodEstimator {
public:
    // What a client sees: times in ms, losses in 1/256. Shortest and longest are distances to the
    // mean.
    struct Statistics {
        uint32_t bursts = 0;
        uint32_t interval = 0, shortestInterval = 0, longestInterval = 0;
        uint32_t length = 0, shortestLength = 0, longestLength = 0;
        uint32_t burstLoss = 0;
        uint32_t gapLoss = 0;
    };
    struct Estimates {
        uint8_t share = 0;
        uint8_t growth = 0;
    };

    explicit tLossPeriodEstimator(uint32_t clockRate) : clockRate_(clockRate) {}

    void OnPacket(uint32_t timestamp, uint32_t arrival, uint16_t sequence);
    Statistics GetStatistics() const;
    // False before the first period is complete. `window`: ms that a receive rate looks back.
    bool GetEstimates(uint32_t window, Estimates& estimates) const;

private:
    struct Stretch {
        uint32_t packets = 0;
        uint32_t losses = 0;
        uint32_t time = 0;
        void Add(const Stretch& other);
    };
    struct Period {
        Stretch good;
        Stretch burst;
        bool hasBurst = false;
    };
    struct Totals {
        uint32_t time = 0;
        Stretch good, burst;
        uint32_t bursts = 0;  // that the sums hold
        uint32_t shortestInterval = 0xFFFFFFFF, longestInterval = 0;
        uint32_t shortestBurst = 0xFFFFFFFF, longestBurst = 0;
        uint32_t earlierBursts = 0;  // time of all bursts but the last
        uint32_t lastBurst = 0;
    };

    void OnGap(uint32_t distance, uint32_t lost, uint32_t elapsed);
    void OnNext(uint32_t elapsed, uint16_t sequence);
    Totals Sum() const;
    static void AddBurst(const Period& period, uint32_t previousBurst, Totals& totals);
    const Period& Back(uint32_t periods) const;
    Period& Head() { return periods_[head_]; }

    uint32_t clockRate_;
    std::array<Period, 8> periods_{};
    uint32_t head_ = 0;
    uint32_t complete_ = 0;   // that are kept
    uint32_t completed_ = 0;  // ever
    bool started_ = false;
    bool good_ = true;
    Stretch pending_;  // after a loss, until it is known what that began
    uint16_t sequence_ = 0, lossSequence_ = 0;
    uint32_t arrival_ = 0;
    uint32_t timestamp_ = 0;
    float timeRatio_ = 1.0f;  // arrival time by media time
};
