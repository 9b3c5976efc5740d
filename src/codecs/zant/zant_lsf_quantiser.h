#pragma once

#include "codecs/zant/zant_frame.h"
#include "codecs/zant/zant_tables.h"

// Quantises spectra with a set of tables. There is one for calls; the training makes its own.
class tZantLsfQuantiser {
public:
    explicit tZantLsfQuantiser(const tZantLsfTables& tables);

    tZantLsfIndex Quantise(const tZantLsf& lsf, const tZantLsf& weights) const;
    tZantLsf Dequantise(uint64_t index) const;

private:
    static constexpr int kMaxLevels = 32;
    struct tCandidate;

    void BuildLevels(int count);
    int QuantiseScalar(float y, int count) const;
    void QuantiseAxes(tCandidate& candidate, int lsfClass, const tZantLsf& lsf, int from,
                      int to) const;

    // A coefficient lies on [-1, 1] and has 1 to 32 levels.
    float levels_[kMaxLevels + 1][kMaxLevels] = {};
    float thresholds_[kMaxLevels + 1][kMaxLevels / 2] = {};  // those below 0, ascending
    tZantLsf mean_[kZantLsfClasses];
    tZantLsf axis_[kZantLsfClasses][kZantOrder];      // as long as the deviation
    tZantLsf analysis_[kZantLsfClasses][kZantOrder];  // as long as its inverse
    uint8_t radix_[kZantLsfClasses][kZantOrder];
};
