/*
 * Teaches an adaptive filter, in a few frequency bins, to predict the microphone's spectrum from
 * the far end's last 96, and reads the delay from where its coefficients are strong. Process steps
 * the ring position that all bins share, lets each bin learn, and on every twelfth call has the
 * coefficients judged. Looks that agree add up in evidence_, on which the header's queries rest.
 */
#include "audio/solvane/echo_delay.h"

#include <algorithm>

namespace {

constexpr size_t kFirstBin = 4;  // from 500 Hz to 3.3 kHz at 16 kHz
constexpr size_t kBinStep = 2;
constexpr float kStep = 0.5f;
constexpr float kLeastPower = 1000;
constexpr int kLookEvery = 12;   // 48 ms
constexpr float kClear = 5.f;    // times the mean coefficient's power; without an echo it is 3
constexpr float kKept = 0.995f;  // of the strongest coupling, from one look to the next

float Power(float re, float im) {
    return re * re + im * im;
}

}  // namespace

void tEchoDelay::tBin::Learn(slv::Complex16 farEnd, slv::Complex16 nearEnd, size_t newest) {
    // The slot about to be overwritten holds the oldest spectrum, so its power must leave the
    // running sum first.
    farPower -= Power(farRe[newest], farIm[newest]);
    farRe[newest] = farRe[newest + kDelays] = farEnd.re;
    farIm[newest] = farIm[newest + kDelays] = farEnd.im;
    farPower = std::max(farPower + Power(farRe[newest], farIm[newest]), 0.0f);

    const float* pastRe = &farRe[newest];
    const float* pastIm = &farIm[newest];
    float errorRe = nearEnd.re;
    float errorIm = nearEnd.im;
    for (size_t i = 0; i < kDelays; ++i) {
        errorRe -= pastRe[i] * re[i] - pastIm[i] * im[i];
        errorIm -= pastRe[i] * im[i] + pastIm[i] * re[i];
    }
    // Dividing by the power of the whole past makes the learning rate nearly independent of
    // loudness; the constant keeps the step small in near silence.
    const float step = kStep / (farPower + kLeastPower * kDelays);
    errorRe *= step;
    errorIm *= step;
    for (size_t i = 0; i < kDelays; ++i) {
        re[i] += pastRe[i] * errorRe + pastIm[i] * errorIm;
        im[i] += pastRe[i] * errorIm - pastIm[i] * errorRe;
    }
}

void tEchoDelay::Process(std::span<const slv::Complex16> farEnd,
                         std::span<const slv::Complex16> nearEnd) {
    newest_ = newest_ == 0 ? kDelays - 1 : newest_ - 1;
    std::shift_right(nearEnds_.begin(), nearEnds_.end(), 1);
    for (size_t b = 0; b < kBins; ++b) {
        const size_t k = kFirstBin + kBinStep * b;
        nearEnds_[0][b] = nearEnd[k];
        // The microphone's spectrum is early_ blocks old here, so coefficient i means a delay of i
        // - early_.
        bins_[b].Learn(farEnd[k], nearEnds_[early_][b], newest_);
    }
    if (++count_ % kLookEvery == 0) Find();
}

void tEchoDelay::Find() {
    float farPower = 0;
    for (const tBin& bin : bins_) farPower += bin.farPower;
    if (farPower < kLeastPower * kDelays * kBins) return;  // nothing new was learned

    float coupling = 0;
    std::array<float, kDelays + 1> profile{};
    for (const tBin& bin : bins_) {
        float sum = 1e-9f;
        for (size_t i = 0; i < kDelays; ++i) sum += Power(bin.re[i], bin.im[i]);
        for (size_t i = 0; i < kDelays; ++i) profile[i] += Power(bin.re[i], bin.im[i]) / sum;
        coupling += sum;
    }
    strongest_ = std::max(kKept * strongest_, coupling);
    isFading_ = coupling < strongest_ / 2;

    size_t best = 0;
    // An echo may spread over two neighbouring delays, so pairs compete; the profile's extra last
    // entry stays zero.
    const auto at = [&](size_t i) { return profile[i] + profile[i + 1]; };
    for (size_t i = 1; i < kDelays; ++i) {
        if (at(i) > at(best)) best = i;
    }
    // The profile totals about 12 over 96 delays, a mean of 0.25 for a pair, so clarity reaches 1
    // at 1.25.
    const float clarity = at(best) / (kClear * 2 * kBins / kDelays);
    const bool same = best + 1 >= delay_ && best <= delay_ + 1;
    // An unclear look wipes the evidence, a clear one elsewhere restarts it at 1. As delay_
    // follows each look, an echo that wanders by single steps keeps its evidence.
    evidence_ = clarity < 1 ? 0 : same ? evidence_ + clarity : 1;
    delay_ = best;
}
