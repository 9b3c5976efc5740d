/*
 * Bounds the echo in each bin and takes what exceeds the bound for a near voice. Process() first
 * lets a bin follow its powers and tighten its bound, then averages the likelihoods of bins 1 to
 * 35 into one smoothed value, which IsNearClear() reads directly and IsNearHeard() through a hold.
 * Forget() belongs to a change of the echo's delay, as the bounds rest on how the two ends lie in
 * time.
 */
#include "audio/solvane/echo_bound.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr size_t kFirstBin = 1;
constexpr size_t kEndBin = 36;  // 4.5 kHz at 16 kHz

constexpr float kSmoothing = 0.2f;
constexpr float kPeakFall = 0.97f;
constexpr float kNoiseRise = 1.002f;
constexpr float kNoiseMargin = 4;
constexpr float kLeastNear = 8;

constexpr int kBlocksPerLowest = 11;
constexpr float kLeastFar = 50;
constexpr float kEchoMargin = 6;      // a room's echo swings
constexpr float kEchoRise = 1.0005f;  // lest it hold for ever

constexpr float kLoudFar = 1000;
constexpr float kNewsFall = 0.98f;
constexpr float kUsualEcho = 0.2f;  // as a share of the highest

constexpr float kHighestShare = 6;  // of one bin, lest a single tone decide
constexpr float kLikelihoodSmoothing = 0.1f;
constexpr float kThreshold = 0.15f;
constexpr float kClear = 0.3f;
constexpr int kHoldBlocks = 156;

float PowerOf(slv::Complex16 x) {
    return static_cast<float>(slv::Power(x));
}

}  // namespace

void tEchoBound::tBin::Follow(float newFar, float newNear, float newLeft, bool nextLowest) {
    far += (newFar - far) * kSmoothing;
    near += (newNear - near) * kSmoothing;
    left += (std::min(newLeft, newNear) - left) * kSmoothing;
    noise = std::min(noise * kNoiseRise, near + 1);
    farPeak = std::max(farPeak * kPeakFall, far);
    if (far > kLoudFar) news *= kNewsFall;

    if (nextLowest) {
        // An entry is the lowest power within 11 blocks, so the four span 34 to 44 blocks. The
        // zeros of the start keep the minimum at 0 until they are shifted out, and no bound is
        // learnt before.
        std::shift_right(farLowest.begin(), farLowest.end(), 1);
        farLowest[0] = far;
    }
    farLowest[0] = std::min(farLowest[0], far);
    const float lowest = *std::ranges::min_element(farLowest);
    mostEcho = std::min(mostEcho * kEchoRise, kUnknown);
    // With near at 99 and a lowest far power of 1000, the bound becomes 6 * 100 / 1000 = 0.6.
    if (lowest > kLeastFar) mostEcho = std::min(mostEcho, kEchoMargin * (near + 1) / lowest);
}

float tEchoBound::tBin::GetLikelihood() const {
    const float ratio = left / (GetEcho() + kNoiseMargin * noise + kLeastNear);
    // Gives 0 at a ratio of 1 and 0.31 at 2; 10 would give 6.7 and is cut to 6. One bin thus adds
    // at most 6 / 35 = 0.17 to the mean, which is less than kClear.
    return ratio > 1 ? std::min(ratio - 1 - std::log(ratio), kHighestShare) : 0;
}

void tEchoBound::Process(std::span<const slv::Complex16, kBins> farEnd,
                         std::span<const slv::Complex16, kBins> nearEnd,
                         std::span<const slv::Complex32, kBins> errors) {
    const bool nextLowest = ++blocks_ % kBlocksPerLowest == 0;
    float sum = 0;
    for (size_t k = kFirstBin; k < kEndBin; ++k) {
        tBin& bin = bins_[k];
        bin.Follow(PowerOf(farEnd[k]), PowerOf(nearEnd[k]), PowerOf(slv::Round16(errors[k])),
                   nextLowest);
        newEchoes_[k] = bin.news * kUsualEcho * bin.GetEcho();
        sum += bin.GetLikelihood();
    }
    likelihood_ += (sum / (kEndBin - kFirstBin) - likelihood_) * kLikelihoodSmoothing;
    hold_ = likelihood_ > kThreshold ? kHoldBlocks : std::max(hold_ - 1, 0);
}

void tEchoBound::Forget() {
    for (tBin& bin : bins_) bin.mostEcho = kUnknown;
    likelihood_ = 0;
    hold_ = 0;
}

bool tEchoBound::IsNearClear() const {
    return likelihood_ > kClear;
}
