/*
 * Estimates the echo that outlasts the filter. Measure reads its strength and decay from the
 * filter's last four parts, and Process carries the power on with them.
 */
#include "audio/solvane/reverberation.h"

#include <algorithm>
#include <cmath>

// Below 1, so that the sum in Process stays bounded, at about 67 times its input.
constexpr float kMost = 0.985f;

void tReverberation::Measure(const tEchoFilter& filter) {
    constexpr size_t kParts = tEchoFilter::kParts;
    const size_t length = filter.GetTaps() / kParts;
    std::array<float, kParts> sums{};
    for (size_t k = 0; k < shares_.size(); ++k) {
        const auto parts = filter.GetPartPowers(k);
        for (size_t i = 0; i < kParts; ++i) sums[i] += parts[i];
        shares_[k] = (parts[kParts - 1] + parts[kParts - 2]) / static_cast<float>(2 * length);
    }
    // From the middle of the filter to its end.
    const float before = sums[kParts - 4] + sums[kParts - 3] + 1e-9f;
    const float end = sums[kParts - 2] + sums[kParts - 1];
    // The pairs lie 2 * length apart, hence the root: a tenth over 20 steps gives 0.89 for each.
    fall_ = std::min(std::pow(end / before, 1 / static_cast<float>(2 * length)), kMost);
}

void tReverberation::Process(const tEchoFilter& filter) {
    for (size_t k = 0; k < powers_.size(); ++k) {
        powers_[k] =
            fall_ * powers_[k] + shares_[k] * static_cast<float>(slv::Power(filter.GetOldest(k)));
    }
}
