#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/cpu_time.h"

// A video encoder as the monitor steers it. Called under the monitor's cycle lock.
class tiEncoderPerfControl {
public:
    virtual void SetFrameRateLimit(float framesPerSecond) = 0;  // 0: none
    virtual void SetEconomyMode(uint8_t mode) = 0;              // 0 to 2, the cheapest
    virtual void SetMaxPictureArea(uint32_t pixels) = 0;        // 0: none

protected:
    ~tiEncoderPerfControl() = default;
};

// What showing one remote participant costs, in shares of the machine.
struct tPerfParticipantReport {
    uint32_t participant = 0;
    double costPerFrame = 0;
    double decodeCostPerFrame = 0;
};

// A channel as the monitor tells it. Called under the cycle lock: the channel doesn't unregister
// there.
class tiPerfListener {
public:
    virtual void OnPerfReport(std::span<const tPerfParticipantReport> reports) = 0;
    virtual void OnPictureAreaChanged() = 0;

protected:
    ~tiPerfListener() = default;
};

// Statistics look back over so much.
constexpr uint32_t kPerfWindowMs = 8000;
constexpr double kPerfWindowTicks = double(kPerfCounterFrequency) * kPerfWindowMs / 1000;
constexpr size_t kMaxPerfSamples = 1001;

struct tPerfEncodeSample {
    uint32_t time;
    uint8_t economyMode;
    uint32_t codecType;
    uint32_t width;
    uint32_t height;
    uint64_t cpuTicks;
    uint64_t wallTicks;
};

struct tPerfEncoderRecord {
    std::vector<tPerfEncodeSample> samples;  // oldest first
    uint32_t codecType = 0;                  // of the last sample
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t allowedAt = 0;      // when there was time for a picture
    uint64_t lastCpuTicks[2]{};  // of the last ones coded

    // What the encoder should do, and what it was told.
    struct Limits {
        uint8_t economyMode = 0;
        double frameRate = 0;  // 0: none
        uint32_t area = 0;
    };
    Limits wanted;
    Limits applied;
    uint32_t areaTime = 0;         // when the area was last lowered; 0: never
    double lastFrameRate = 0;      // wanted by the last cycle
    uint32_t frameRateCycles = 0;  // for which it has stayed

    // Over the window.
    double rate = 0;  // frames per second
    uint64_t cpuTicks = 0;
    uint64_t wallTicks = 0;
    double wallTicksPerPixel = 0;
    uint64_t pixels = 0;
    bool uniformSize = true;
};
