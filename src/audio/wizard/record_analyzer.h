#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "audio/wizard/spectral_gain_meter.h"

// Plays a noise that has something of everything, records it for five seconds and measures the way
// from the speaker to the microphone. Works at 16 kHz.
class tRecordAnalyzer {
public:
    tRecordAnalyzer();

    // The audio thread's: what the speaker plays.
    void Generate(std::span<int16_t> out);

    // All else belongs to the thread that listens. Both spans have the same length.
    void Listen(std::span<const int16_t> reference, std::span<const int16_t> microphone);
    bool IsDone() const { return done_; }
    uint32_t GetProgress() const;  // percent

    // What the microphone has to be multiplied by, lest it be louder than what is played.
    double GetNearScale() const { return nearScale_; }
    // The echo of each band in 1/1023.
    const std::array<int16_t, tSpectralGainMeter::kBands>& GetBands() const { return bands_; }
    // The bands that the speaker hardly plays: 0, 2 or 3.
    uint32_t GetBandwidthIndex() const { return bandwidthIndex_; }

private:
    void Analyse();
    void MeasureBands();

    const std::vector<int16_t> signal_;
    size_t played_ = 0;
    std::atomic<bool> done_{false};

    size_t skipped_ = 0;
    std::vector<int16_t> reference_;
    std::vector<int16_t> microphone_;
    double nearScale_ = 1;
    std::array<int16_t, tSpectralGainMeter::kBands> bands_;
    uint32_t bandwidthIndex_ = 0;
};
