#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// The taps that turn one sample rate into another, for every position between two input samples.
// To a lower rate a first filter takes away what that rate can't hold, and the phases work on what
// it leaves. Both are folded into one, which only runs for the samples that come out.
class tResamplerFilters {
public:
    static constexpr size_t kPhaseTaps = 48;
    static constexpr size_t kAntiAliasTaps = 200;
    static constexpr size_t kFoldedTaps = kAntiAliasTaps + kPhaseTaps;  // the last is 0

    // The rates, without what they have in common.
    tResamplerFilters(uint32_t decimation, uint32_t interpolation);

    // For the newest input samples, newest first.
    std::span<const float> GetTaps(uint32_t phase) const {
        return std::span(taps_).subspan(phase * length_, length_);
    }

    // The two filters on their own.
    std::span<const float> GetPhase(uint32_t phase) const {
        return std::span(phases_).subspan(phase * kPhaseTaps, kPhaseTaps);
    }
    std::span<const float> GetAntiAlias() const { return antiAlias_; }

private:
    void MakePhases(uint32_t decimation, uint32_t interpolation);
    void MakeAntiAlias(double ratio);
    void Fold();

    std::vector<float> phases_;
    std::array<float, kAntiAliasTaps> antiAlias_{};
    std::vector<float> taps_;
    size_t length_ = kPhaseTaps;
};
