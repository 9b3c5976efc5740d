/*
 * Runs each sample through three second-order sections and then a first-order one, each fed by the
 * one before; both entry points share this state, so samples have to come in order.
 */
#include "audio/high_pass_filter.h"

#include <algorithm>
#include <cmath>

namespace {

struct tCoefficients {
    float b1, a1, a2;
};
constexpr tCoefficients kSections[] = {
    {-1.99999952f, 1.99622631f, -0.996231139f},
    {-1.99999845f, 1.99738443f, -0.997390389f},
    {-1.99999762f, 1.99906099f, -0.999067843f},
};
constexpr float kPole = 0.997906685f;

// Denormals in the feedback would make silence expensive.
float Flush(float value) {
    return std::isnormal(value) ? value : 0.0f;
}

}  // namespace

float tHighPassFilter::Step(float x) {
    for (size_t i = 0; i < sections_.size(); ++i) {
        tSection& s = sections_[i];
        const tCoefficients& c = kSections[i];
        const float y = Flush(x + c.b1 * s.x1 + s.x2 + c.a1 * s.y1 + c.a2 * s.y2);
        // The braces are filled from the old values before the assignment, so the history moves on
        // by one sample.
        s = {x, s.x1, y, s.y1};
        x = y;
    }
    const float y = Flush((x - lastInput_) + kPole * lastOutput_);
    lastInput_ = x;
    lastOutput_ = y;
    // Only the result is limited; lastOutput_ keeps the unlimited value for the feedback.
    return std::clamp(y, -1.0f, 1.0f);
}

void tHighPassFilter::Process(std::span<int16_t> samples) {
    for (int16_t& sample : samples) {
        sample = static_cast<int16_t>(Step(static_cast<float>(sample) * 3.05185094e-5f) * 32767);
    }
}

void tHighPassFilter::ProcessFloat(std::span<float> samples) {
    for (float& sample : samples) sample = Step(sample);
}
