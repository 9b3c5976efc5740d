#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/wizard/gain_tuner.h"
#include "audio/wizard/record_analyzer.h"

// The words of the record that the wizard leaves, which tDuplexSettings::LoadCustomMode takes.
using tWizardResult = std::array<uint32_t, 10 + tSpectralGainMeter::kBands>;

// What the wizard measures: first the best gains, then the way from speaker to microphone.
class tWizardAnalyzer {
public:
    // The audio thread's: what the speaker plays.
    void Generate(std::span<int16_t> out);

    // All else belongs to the thread that listens. Both spans have the same length.
    void Listen(std::span<const int16_t> reference, std::span<const int16_t> microphone);
    bool IsDone() const { return recorder_.IsDone(); }
    uint16_t GetMicGain() const { return tuner_.GetMicGain(); }  // to be applied now
    uint16_t GetSpeakerGain() const { return tuner_.GetSpeakerGain(); }
    uint32_t GetProgress() const;  // percent
    tWizardResult GetResult() const;

private:
    tGainTuner tuner_;
    tRecordAnalyzer recorder_;
};
