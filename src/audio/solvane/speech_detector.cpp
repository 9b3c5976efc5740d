/*
 * Compares the smoothed energy of the signal with that of its low-pass filtered copy, sample by
 * sample, and holds a positive result for a while to bridge short gaps. Init must come before
 * Process, which needs the filter it selects.
 */
#include "audio/solvane/speech_detector.h"

#include <algorithm>

const tSpeechDetector::tFilter tSpeechDetector::kFilter16k = {
    {0.00869131088256836f, -0.008588552474975586f, -0.008588552474975586f, 0.00869146641343832f, 0},
    {-2.93017578125f, 2.8665771484375f, -0.9361977577209473f, 0}};
const tSpeechDetector::tFilter tSpeechDetector::kFilter8k = {
    {0.050238609313964844f, -0.18932723999023438f, 0.2785797119140625f, -0.18932723999023438f,
     0.05023917555809021f},
    {-3.73394775390625f, 5.2564697265625f, -3.30511474609375f, 0.7830042839050293f}};

void tSpeechDetector::Init(uint32_t rate, float ratio, float level) {
    *this = {};
    filter_ = rate == 8000 ? &kFilter8k : &kFilter16k;
    // Smoothing over 32 ms and a hold of 50 ms at either rate.
    alpha_ = rate == 8000 ? 1.0f / 256 : 1.0f / 512;
    holdSamples_ = rate == 8000 ? 400 : 800;
    ratio_ = ratio;
    minEnergy_ = level * level;
}

float tSpeechDetector::Filter(float x) {
    const auto& [b, a] = *filter_;
    const float y = b[0] * x + state_[0];
    // The state takes the unclamped output; only the returned value is limited. The 16 kHz filter
    // is of third order, so its last coefficients are 0.
    for (size_t i = 0; i < 3; ++i) state_[i] = b[i + 1] * x - a[i] * y + state_[i + 1];
    state_[3] = b[4] * x - a[3] * y;
    return std::clamp(y, -32767.0f, 32767.0f);
}

bool tSpeechDetector::Process(std::span<const int16_t> samples) {
    for (const int16_t sample : samples) {
        const float x = sample;
        const float low = Filter(x);
        allEnergy_ += (x * x - allEnergy_) * alpha_;
        lowEnergy_ += (low * low - lowEnergy_) * alpha_;
        // With a ratio of 0.5 and a level of 50, energies of 10000 in all and 3000 below pass:
        // 5000 > 3000 and 10000 > 2500.
        if (ratio_ * allEnergy_ > lowEnergy_ && allEnergy_ > minEnergy_) {
            hold_ = holdSamples_;
        } else if (hold_ > 0) {
            --hold_;
        }
    }
    speech_ = hold_ > 0;
    return speech_;
}
