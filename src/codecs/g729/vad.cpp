/*
 * Tells speech from background noise, frame by frame. Detect measures a frame and tracks the
 * lowest energy; the first 32 frames are judged by energy alone while they build the first means.
 * From then on MakeDec judges the differences from the background, Smooth corrects the verdict
 * with the help of earlier frames, and UpdateBackground lets the means follow. Frames have to come
 * in order with counts from 1, since the phases and the blocks of eight hang on the count.
 */
#include "codecs/g729/vad.h"

#include <cstdlib>

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int kStartFrames = 32;
constexpr int kMinimumFrames = 128;  // that fill the buffer of minima

constexpr int16_t kQuiet = 3072;      // 15 dB: never speech
constexpr int16_t kEnergyStep = 614;  // 3 dB
constexpr int16_t kLikeBackground = 83;

// Of a sum with the exponent of the autocorrelation.
int16_t LogEnergy(int32_t energy, int exponent) {
    const auto [whole, fraction] = Log2(energy);
    // The result is log10 in Q11, so 2048 is 10 dB, and 4875 is the log10 of 240.
    int32_t log = Mpy_32_16({whole, fraction}, 9864);  // log10(2)
    log = L_mac(log, 9864, static_cast<int16_t>(exponent - 2));
    return sub(extract_h(L_shl(log, 11)), 4875);  // 240 samples
}

int16_t Mix(int16_t mean, int16_t weight, int16_t value, int16_t valueWeight) {
    return extract_h(L_mac(L_mult(mean, weight), value, valueWeight));
}

// Whether the differences from the background lie beyond one of 14 straight limits.
bool MakeDec(int16_t dSLE, int16_t dSE, int16_t SD, int16_t dSZC) {
    struct tLimit {
        int16_t x;
        int16_t y;
        bool above;
    };
    // In the order of the rows of makedec. Energy differences are background minus frame, so a
    // louder frame lies lower. Where x is 0 the limit does not depend on a second feature.
    const tLimit limits[] = {
        {dSZC, SD, true},   {dSZC, SD, true},   {dSZC, dSE, false}, {dSZC, dSE, false},
        {0, dSE, false},    {SD, dSE, false},   {0, SD, true},      {dSZC, dSE, false},
        {dSZC, dSE, false}, {0, dSE, false},    {SD, dSLE, false},  {dSE, dSLE, true},
        {dSE, dSLE, false}, {dSE, dSLE, false},
    };
    for (int i = 0; i < 14; ++i) {
        const auto [a, k, b, shift, c] = makedec[i];
        const int32_t line = Sat32(int64_t{2} * a * limits[i].x + int64_t{2} * k * b) >> shift;
        const int32_t way = Sat32(line + int64_t{2} * c * limits[i].y);
        if (limits[i].above ? way > 0 : way < 0) return true;
    }
    return false;
}

}  // namespace

bool tVad::Detect(const tFrame& frame) {
    const tFeatures now = Measure(frame);
    TrackMinimum(now.energy, frame.count);

    bool active = false;
    if (frame.count <= kStartFrames) active = Start(frame, now);
    // Frame 32 still adds to the sums, then they become means, and its verdict is made anew from
    // them.
    if (frame.count == kStartFrames) FinishStart();
    if (frame.count >= kStartFrames) {
        active =
            now.energy >= kQuiet && MakeDec(sub(meanSLE_, now.lowEnergy), sub(meanSE_, now.energy),
                                            now.distortion, sub(meanSZC_, now.zeroCrossings));
        active = Smooth(active, frame, now);
        UpdateBackground(frame, now);
    }
    // Set last, because Smooth compares with the frame before.
    prevEnergy_ = now.energy;
    return active;
}

tVad::tFeatures tVad::Measure(const tFrame& frame) const {
    const auto& [r, exponent] = frame.autocorrelation;
    tFeatures now{};
    now.energy = LogEnergy(L_Comp(r[0]), exponent);

    int32_t low = 0;
    for (int i = 1; i <= kLags; ++i) low = L_mac(low, r[i].hi, lbf_corr[i]);
    // Energy behind the low-band filter, from autocorrelations alone. Lags 1 and up count twice,
    // for both sides of lag 0.
    now.lowEnergy = LogEnergy(L_mac(L_shl(low, 1), r[0].hi, lbf_corr[0]), exponent);

    int32_t distortion = 0;
    for (int i = 0; i < kOrder; ++i) {
        const int16_t d = sub(frame.lsf[i], meanLsf_[i]);
        distortion = L_mac(distortion, d, d);
    }
    now.distortion = extract_h(distortion);

    // 80 pairs of neighbours. If all of them cross, 80 x 410 = 32800 saturates at 32767; a sample
    // of 0 is no crossing.
    for (int i = 121; i <= 200; ++i)
        if (frame.window[i - 1] * frame.window[i] < 0)
            now.zeroCrossings = add(now.zeroCrossings, 410);  // 1 / 80
    return now;
}

void tVad::TrackMinimum(int16_t energy, int count) {
    const bool blockEnds = count % 8 == 0;
    // Up to frame 128, min_ covers just the block of eight under way, and each block leaves its
    // minimum in the buffer.
    if (count <= kMinimumFrames) {
        if (energy < min_) min_ = prevMin_ = energy;
        if (blockEnds) {
            minBuffer_[count / 8 - 1] = min_;
            min_ = 32767;
        }
    } else {
        if (count % 8 == 1) {
            // Starts from the minimum of the 16 blocks stored, so min_ covers 129 to 136 frames:
            // in frame 137, frames 9 to 137. nextMin_ collects the new block by itself, to replace
            // the oldest one.
            min_ = prevMin_;
            nextMin_ = 32767;
        }
        min_ = std::min(min_, energy);
        nextMin_ = std::min(nextMin_, energy);
        if (blockEnds) {
            std::copy(minBuffer_.begin() + 1, minBuffer_.end(), minBuffer_.begin());
            minBuffer_.back() = nextMin_;
        }
    }
    if (blockEnds) prevMin_ = *std::min_element(minBuffer_.begin(), minBuffer_.end());
}

// The first frames tell by their energy alone, and fill the means.
bool tVad::Start(const tFrame& frame, const tFeatures& now) {
    if (now.energy < kQuiet) {
        ++lessCount_;
        return false;
    }
    const auto accumulate = [](int16_t& mean, int16_t value) {
        // Adding 1/32 of each value keeps the sum of 32 frames within 16 bits.
        mean = extract_h(L_mac(L_deposit_h(mean), value, 1024));  // 1 / 32
    };
    accumulate(meanE_, now.energy);
    accumulate(meanSZC_, now.zeroCrossings);
    for (int i = 0; i < kOrder; ++i) accumulate(meanLsf_[i], frame.lsf[i]);
    return true;
}

// Makes the sums over 32 frames a mean of those that were loud.
void tVad::FinishStart() {
    const auto scale = [this](int16_t& mean) {
        // With 8 quiet frames the sums hold 24/32 of the mean and have to grow by 4/3.
        mean = extract_h(L_shl(L_mult(mean, factor_fx[lessCount_]), shift_fx[lessCount_]));
    };
    scale(meanE_);
    scale(meanSZC_);
    for (int16_t& lsf : meanLsf_) scale(lsf);
    meanSE_ = sub(meanE_, 2048);   // 10 dB
    meanSLE_ = sub(meanE_, 2458);  // 12 dB
}

// Draws speech out a little, and ends it where only noise can follow.
bool tVad::Smooth(bool active, const tFrame& frame, const tFeatures& now) {
    vFlag_ = false;
    // Right after speech, a frame more than 2 dB above the background still counts as speech.
    if (frame.pastVad && !active && sub(meanSE_, now.energy) < -410 && now.energy > kQuiet)
        active = vFlag_ = true;

    if (!flag_) {
        flag_ = true;
    } else if (frame.ppastVad && frame.pastVad && !active &&
               std::abs(prevEnergy_ - now.energy) <= kEnergyStep) {
        active = vFlag_ = true;
        // Five such extensions, not necessarily in a row, switch this rule off for the next frame.
        // The flag then comes back.
        if (++countExt_ > 4) {
            countExt_ = 0;
            flag_ = false;
        }
    }

    if (!active) ++countSil_;
    // After more than 10 noise frames, speech has to begin with a rise of over 3 dB.
    if (active && countSil_ > 10 && now.energy - prevEnergy_ <= kEnergyStep) active = false;
    if (active) countSil_ = 0;

    // Overrules what came before, except a frame that was drawn out above: less than 3 dB over the
    // background is noise once the minima are known.
    if (now.energy - meanSE_ < kEnergyStep && frame.count > kMinimumFrames && !vFlag_ &&
        frame.rc1 < 19661)
        active = false;
    return active;
}

void tVad::UpdateBackground(const tFrame& frame, const tFeatures& now) {
    const bool alike = now.distortion < kLikeBackground;
    // The verdict plays no part here; energy, spectrum and rc1 (below 0.75) decide whether a frame
    // may shape the background.
    if (now.energy - meanSE_ < kEnergyStep && frame.rc1 < 24576 && alike) {
        // The longer the background is known, the slower it changes.
        countUpdate_ = std::min(countUpdate_ + 1, 60);
        // Counts up to 19 use row 0, 20 to 29 row 1, and 60 row 5.
        const int16_t* w = vad_update[std::clamp(countUpdate_ / 10 - 1, 0, 5)];
        meanSE_ = Mix(meanSE_, w[0], now.energy, w[1]);
        meanSLE_ = Mix(meanSLE_, w[0], now.lowEnergy, w[1]);
        meanSZC_ = Mix(meanSZC_, w[2], now.zeroCrossings, w[3]);
        for (int i = 0; i < kOrder; ++i) meanLsf_[i] = Mix(meanLsf_[i], w[4], frame.lsf[i], w[5]);
    }
    // A mean below the lowest recent energy, or over 10 dB above it, has lost the background. It
    // restarts at the minimum, with the first row of weights again.
    if (frame.count > kMinimumFrames && ((meanSE_ < min_ && alike) || meanSE_ - min_ > 2048)) {
        meanSE_ = min_;
        countUpdate_ = 0;
    }
}

}  // namespace g729
