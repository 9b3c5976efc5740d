/*
 * Runs two measurements one after the other: calls go to the tuner until it is done and to the
 * recorder from then on. The audio thread and the listening thread each see the change through the
 * tuner's atomic flag, so they may switch at slightly different moments.
 */
#include "audio/wizard/wizard_analyzer.h"

#include <algorithm>

namespace {

constexpr double kOne = 2147483647;  // in Q31

}  // namespace

void tWizardAnalyzer::Generate(std::span<int16_t> out) {
    if (tuner_.IsDone())
        recorder_.Generate(out);
    else
        tuner_.Generate(out);
}

void tWizardAnalyzer::Listen(std::span<const int16_t> reference,
                             std::span<const int16_t> microphone) {
    if (tuner_.IsDone())
        recorder_.Listen(reference, microphone);
    else
        tuner_.Listen(reference, microphone);
}

uint32_t tWizardAnalyzer::GetProgress() const {
    // Each stage is worth half: a finished tuner and a recorder at 50 give (100 + 50) / 2 = 75.
    return (tuner_.GetProgress() + (tuner_.IsDone() ? recorder_.GetProgress() : 0)) / 2;
}

tWizardResult tWizardAnalyzer::GetResult() const {
    tWizardResult words = {40 + 2 * tSpectralGainMeter::kBands,
                           0,
                           GetMicGain(),
                           GetSpeakerGain(),
                           0,
                           20000,  // the tones' amplitude
                           static_cast<uint32_t>(recorder_.GetNearScale() * kOne),
                           static_cast<uint32_t>(kOne),
                           recorder_.GetBandwidthIndex(),
                           tSpectralGainMeter::kBands};
    // The bands are never negative, so widening them to uint32_t keeps their values.
    std::ranges::copy(recorder_.GetBands(), words.begin() + 10);
    return words;
}
