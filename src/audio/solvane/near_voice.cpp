#include "audio/solvane/near_voice.h"

#include <algorithm>
#include <cmath>

namespace {

// Up to 3.5 kHz at 16 kHz. Above it, most of a quiet voice is hidden by noise.
constexpr size_t kFirstBin = 2;
constexpr size_t kEndBin = 28;

constexpr float kErrorSmoothing = 0.15f;
constexpr float kEchoRise = 0.3f;
constexpr float kEchoFall = 0.1f;
constexpr float kFloorRise = 1.002f;
constexpr float kLearning = 0.01f;
constexpr float kLearningBesideVoice = 0.0004f;
constexpr float kLeastEcho = 50;
constexpr float kLeastError = 4;

constexpr float kHighestShare = 6;  // of one bin, lest a single tone decide
constexpr float kLikelihoodSmoothing = 0.1f;
constexpr float kThreshold = 0.25f;
constexpr float kClear = 1.2f;

float PowerOf(slv::Complex32 x) {
    return static_cast<float>(slv::Power(slv::Round16(x)));
}

// The log likelihood of a voice, by how many times the power is above the expected one.
float LikelihoodOf(float ratio) {
    return ratio > 1 ? std::min(ratio - 1 - std::log(ratio), kHighestShare) : 0;
}

}  // namespace

void tNearVoice::tBin::Follow(float newError, float newEcho, float newNoise) {
    error += (newError - error) * kErrorSmoothing;
    floor = std::min(floor * kFloorRise, error + 1);
    noise = std::max(floor, newNoise);
    echo += (newEcho - echo) * (newEcho > echo ? kEchoRise : kEchoFall);
}

void tNearVoice::tBin::Learn(bool fast) {
    const float rate = fast ? kLearning : kLearningBesideVoice;
    usualError += (std::max(error - noise, 0.0f) - usualError) * rate;
    usualEcho += (echo - usualEcho) * rate;
}

float tNearVoice::tBin::GetExpected() const {
    const float left = usualEcho > 0 ? std::min(usualError / usualEcho, 1.0f) : 1;
    return left * echo + noise + kLeastError;
}

void tNearVoice::Process(std::span<const slv::Complex32, kBins> errors,
                         std::span<const slv::Complex32, kBins> echoes,
                         const tNoiseSuppressor& noise, bool learn) {
    float sum = 0;
    for (size_t k = kFirstBin; k < kEndBin; ++k) {
        const float echo = PowerOf(echoes[k]);
        bins_[k].Follow(PowerOf(errors[k]), echo, noise.GetNoise(k));
        sum += LikelihoodOf(bins_[k].error / bins_[k].GetExpected());
        if (echo > kLeastEcho) bins_[k].Learn(learn);
    }
    likelihood_ += (sum / (kEndBin - kFirstBin) - likelihood_) * kLikelihoodSmoothing;
}

bool tNearVoice::IsHeard() const {
    return likelihood_ > kThreshold;
}

bool tNearVoice::IsClear() const {
    return likelihood_ > kClear;
}
