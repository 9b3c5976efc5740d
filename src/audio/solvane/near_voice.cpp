/*
 * Judges a near voice by the power that echo, distortion, reverberation and noise together can't
 * explain. For each block a first pass smooths the powers of all bins and sums the telling ones.
 * From these sums the distortion is learnt, and a second pass needs them for the shares, the
 * likelihood and the usual remainder. The highest likelihood comes from the blocks before, so a
 * voice that was clear opens the bins of later blocks.
 */
#include "audio/solvane/near_voice.h"

#include <algorithm>
#include <cmath>

namespace {

// Up to 3.5 kHz at 16 kHz. Above it, most of a quiet voice is hidden by noise.
constexpr size_t kFirstBin = 2;
constexpr size_t kEndBin = 28;

constexpr float kErrorSmoothing = 0.15f;
constexpr float kEchoRise = 0.3f;
constexpr float kEchoFall = 0.04f;
constexpr float kFloorRise = 1.002f;
constexpr float kLearning = 0.01f;
constexpr float kLearningBesideVoice = 0.0004f;
constexpr float kMisfitMargin = 3;  // the wrong echo is added to the true one
constexpr float kLeastEcho = 50;
constexpr float kLeastError = 4;

constexpr float kDistortionLearning = 0.0007f;  // over 3 s
constexpr float kUsualShare = 0.01f;            // of the echo that a good filter leaves
constexpr float kDistortionMargin = 4;
constexpr float kMostLeft = 0.05f;         // of the echo by distortion; voices are louder
constexpr float kMostDistortion = 0.003f;  // or it would hide voices

constexpr float kHighestShare = 6;  // of one bin, lest a single tone decide
constexpr float kLikelihoodSmoothing = 0.1f;
constexpr float kThreshold = 0.15f;
constexpr float kClear = 1.2f;
constexpr float kHighestFall = 0.9995f;  // half of it in 3 s

bool IsTelling(size_t bin) {
    return bin >= kFirstBin && bin < kEndBin;
}

float PowerOf(slv::Complex32 x) {
    return static_cast<float>(slv::Power(slv::Round16(x)));
}

// The log likelihood of a voice, by how many times the power is above the expected one.
float LikelihoodOf(float ratio) {
    // Twice the expected power gives 2 - 1 - 0.69 = 0.31, four times gives 1.61; the cap is
    // reached at about 9.2 times.
    return ratio > 1 ? std::min(ratio - 1 - std::log(ratio), kHighestShare) : 0;
}

}  // namespace

void tNearVoice::tBin::Follow(float newError, float newEcho, float newNoise) {
    error += (newError - error) * kErrorSmoothing;
    // The + 1 keeps the floor above 0, from where no factor could raise it. Rising by 1.002 a
    // block, it needs about 347 blocks to double.
    floor = std::min(floor * kFloorRise, error + 1);
    noise = std::max(floor, newNoise);
    echo += (newEcho - echo) * (newEcho > echo ? kEchoRise : kEchoFall);
}

void tNearVoice::tBin::Learn(bool fast) {
    const float rate = fast ? kLearning : kLearningBesideVoice;
    // Noise is taken off first, or a noisy room would pass for a filter that leaves much echo.
    usualError += (std::max(error - noise, 0.0f) - usualError) * rate;
    usualEcho += (echo - usualEcho) * rate;
}

float tNearVoice::tBin::GetExpectedEcho(float distortion, float misfit) const {
    // Before anything is learnt, the whole echo is expected to be left. Later, 10 left of 1000
    // gives 0.01, which a misfit of 0.1 overrules with 0.3.
    const float left = usualEcho > 0 ? std::min(usualError / usualEcho, 1.0f) : 1;
    return std::max(std::max(left, kMisfitMargin * misfit) * echo, distortion);
}

void tNearVoice::tDistortion::Learn(float echo, float error) {
    // Both swings are taken from the old means, before these move.
    const float echoSwing = echo - usualEcho_;
    const float errorSwing = error - usualError_;
    usualEcho_ += echoSwing * kDistortionLearning;
    usualError_ += errorSwing * kDistortionLearning;
    variance_ += (echoSwing * echoSwing - variance_) * kDistortionLearning;
    common_ += (echoSwing * errorSwing - common_) * kDistortionLearning;
}

float tNearVoice::tDistortion::GetExpected(float echo) const {
    // The slope of error over echo. A slope of 0.02 gives (0.02 - 0.01) * 4 / 26 = 0.0015 of the
    // summed echo for each bin; from about 0.03 on, the cap holds.
    const float share = common_ / (variance_ + 1) - kUsualShare;
    return echo *
           std::clamp(share * kDistortionMargin / (kEndBin - kFirstBin), 0.0f, kMostDistortion);
}

void tNearVoice::Process(std::span<const slv::Complex32, kBins> errors,
                         std::span<const slv::Complex32, kBins> echoes,
                         std::span<const float, kBins> reverberation,
                         std::span<const float, kBins> newEchoes, const tNoiseSuppressor& noise,
                         bool learn, float misfit) {
    float allEcho = 0;
    float allError = 0;
    for (size_t k = 0; k < kBins; ++k) {
        tBin& bin = bins_[k];
        bin.Follow(PowerOf(errors[k]), PowerOf(echoes[k]), noise.GetNoise(k));
        if (!IsTelling(k)) continue;
        allEcho += bin.echo;
        allError += std::max(bin.error - bin.noise - reverberation[k], 0.0f);
    }
    // A remainder above a twentieth of the echo may be a voice, which mustn't be learnt as
    // distortion.
    if (allEcho > kLeastEcho * kBins && allError < kMostLeft * allEcho)
        distortion_.Learn(allEcho, allError);

    const float distortion = distortion_.GetExpected(allEcho);
    // 1 without any voice of late, 0 from 1.2 on, where every share becomes 1. After a peak of 2.4
    // that lasts about 1386 blocks.
    const float doubt = std::max(1 - highest_ / kClear, 0.0f);
    float sum = 0;
    for (size_t k = 0; k < kBins; ++k) {
        tBin& bin = bins_[k];
        const float echo =
            bin.GetExpectedEcho(distortion, misfit) + reverberation[k] + newEchoes[k];
        shares_[k] = std::max(1 - doubt * echo / (bin.error + 1), 0.0f);
        if (IsTelling(k)) sum += LikelihoodOf(bin.error / (echo + bin.noise + kLeastError));
        // Comes after the comparison, so that a block doesn't raise its own expectation. Without
        // echo there is nothing to learn from.
        if (PowerOf(echoes[k]) > kLeastEcho) bin.Learn(learn);
    }
    likelihood_ += (sum / (kEndBin - kFirstBin) - likelihood_) * kLikelihoodSmoothing;
    highest_ = std::max(highest_ * kHighestFall, likelihood_);
}

bool tNearVoice::IsHeard() const {
    return likelihood_ > kThreshold;
}

bool tNearVoice::IsClear() const {
    // A bin adds 6 at most, so at least six of the 26 must have stood out at once.
    return likelihood_ > kClear;
}
