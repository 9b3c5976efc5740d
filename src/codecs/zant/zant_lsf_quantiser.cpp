/*
 * Turns a spectrum into one integer and back. The distance from a class's mean is projected on the
 * axes of that class, and each projection is rounded to one of a few levels. Quantise tries the
 * first axes of all classes, finishes only the closest and packs digits and class into the index,
 * from which Dequantise sums the same axes again. The constructor fills the tables that both read.
 */
#include "codecs/zant/zant_lsf_quantiser.h"

#include <algorithm>

#include "codecs/zant/zant_kernels.h"

namespace {

constexpr int kPreselected = 7;  // classes whose quantisation is tried to the end
constexpr int kPreselectionOrder = 4;

}  // namespace

// A class on the way: how far its reconstruction has come.
struct tZantLsfQuantiser::tCandidate {
    tZantLsf reconstruction;
    std::array<uint8_t, kZantOrder> digits;
    float error;
    bool selected = false;

    void Measure(const tZantLsf& lsf, const tZantLsf& weights) {
        error = 0;
        for (int i = 0; i < kZantOrder; ++i) {
            const float d = reconstruction[i] - lsf[i];
            error += weights[i] * d * d;
        }
    }
};

tZantLsfQuantiser::tZantLsfQuantiser(const tZantLsfTables& tables) {
    for (int count = 2; count <= kMaxLevels; ++count) BuildLevels(count);
    for (int c = 0; c < kZantLsfClasses; ++c) {
        for (int i = 0; i < kZantOrder; ++i) {
            // Figures of an odd training must not lead out of the arrays.
            radix_[c][i] = std::clamp<uint8_t>(tables.radix[c][i], 1, kMaxLevels);
            mean_[c][i] = tables.mean[c][i] / 32768.f;
            const float deviation = tables.deviation[c][i] / 131072.f;
            for (int j = 0; j < kZantOrder; ++j) {
                const float direction = tables.transform[c][i][j] / 32768.f;
                // A level on [-1, 1] can serve every axis because the deviation is multiplied in
                // here and divided out below. The two undo each other only if the directions of a
                // class are orthonormal.
                axis_[c][i][j] = direction * deviation;
                analysis_[c][i][j] = direction / deviation;
            }
        }
    }
}

// A master quantiser with a multiple of the levels serves: each level is then a threshold of its.
void tZantLsfQuantiser::BuildLevels(int count) {
    // Doubling ends with a master of 17 to 32 levels. For 5 levels it is 20 and the step 8:
    // source[4] and source[12] are levels, source[8] and source[16] thresholds, and the middle
    // level stays 0.
    int master = count, step = 2;
    for (; master < 17; master *= 2) step *= 2;
    // Entry 0 of a row is never read, so row m takes m - 1 figures: 17 starts at 0, 18 at 16, 19
    // at 33.
    const float* source = kZantMasterQuantiser + ((master - 3) * master - 238) / 2;
    for (int k = 0; k < count / 2; ++k) {
        levels_[count][k] = source[step / 2 + k * step];
        levels_[count][count - 1 - k] = -levels_[count][k];
    }
    for (int k = 0; k < (count - 1) / 2; ++k) thresholds_[count][k] = source[step * (k + 1)];
}

int tZantLsfQuantiser::QuantiseScalar(float y, int count) const {
    if (count < 2) return 0;
    if (y > 0) return count - 1 - QuantiseScalar(-y, count);
    const float* thresholds = thresholds_[count];
    return static_cast<int>(std::upper_bound(thresholds, thresholds + (count - 1) / 2, y) -
                            thresholds);
}

void tZantLsfQuantiser::QuantiseAxes(tCandidate& candidate, int lsfClass, const tZantLsf& lsf,
                                     int from, int to) const {
    tZantLsf offset;
    // The offset is from the mean, not from what earlier axes left, so a second call can go on
    // where the first stopped. The reconstruction must start as the mean.
    for (int i = 0; i < kZantOrder; ++i) offset[i] = lsf[i] - mean_[lsfClass][i];
    for (int k = from; k < to; ++k) {
        const int count = radix_[lsfClass][k];
        const float y = zant_dot(analysis_[lsfClass][k].data(), offset.data(), kZantOrder);
        candidate.digits[k] = static_cast<uint8_t>(QuantiseScalar(y, count));
        const float level = levels_[count][candidate.digits[k]];
        for (int i = 0; i < kZantOrder; ++i)
            candidate.reconstruction[i] += axis_[lsfClass][k][i] * level;
    }
}

tZantLsfIndex tZantLsfQuantiser::Quantise(const tZantLsf& lsf, const tZantLsf& weights) const {
    tCandidate candidates[kZantLsfClasses];
    for (int c = 0; c < kZantLsfClasses; ++c) {
        candidates[c].reconstruction = mean_[c];
        QuantiseAxes(candidates[c], c, lsf, 0, kPreselectionOrder);
        candidates[c].Measure(lsf, weights);
    }
    // Needs at least kPreselected classes, or best would stay null.
    for (int n = 0; n < kPreselected; ++n) {
        tCandidate* best = nullptr;
        for (tCandidate& candidate : candidates)
            if (!candidate.selected && (!best || candidate.error < best->error)) best = &candidate;
        best->selected = true;
    }

    int best = -1;
    for (int c = 0; c < kZantLsfClasses; ++c) {
        if (!candidates[c].selected) continue;
        QuantiseAxes(candidates[c], c, lsf, kPreselectionOrder, kZantOrder);
        candidates[c].Measure(lsf, weights);
        if (best < 0 || candidates[c].error < candidates[best].error) best = c;
    }

    // Axis 0 becomes the lowest digit. Digits 3 and 2 on axes of 5 and 4 levels give 2 * 5 + 3 =
    // 13, and 13 % 5 is 3 again.
    uint64_t index = 0;
    for (int k = kZantOrder - 1; k >= 0; --k)
        index = index * radix_[best][k] + candidates[best].digits[k];
    return {index * kZantLsfClasses + static_cast<uint64_t>(best), kZantLsfBits[best]};
}

tZantLsf tZantLsfQuantiser::Dequantise(uint64_t index) const {
    // The class comes off first because the radices depend on it. Remainders keep each digit below
    // its radix, whatever the index.
    const int lsfClass = static_cast<int>(index % kZantLsfClasses);
    index /= kZantLsfClasses;
    tZantLsf lsf = mean_[lsfClass];
    for (int k = 0; k < kZantOrder; ++k) {
        const uint32_t count = radix_[lsfClass][k];
        const float level = levels_[count][index % count];
        index /= count;
        for (int i = 0; i < kZantOrder; ++i) lsf[i] += axis_[lsfClass][k][i] * level;
    }
    return lsf;
}
