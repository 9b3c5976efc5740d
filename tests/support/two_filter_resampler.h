/*
 * Band-limits the input with one filter and then interpolates the result at the output's instants
 * with a second. Both filters read histories that share one position.
 */
#pragma once

#include <numeric>
#include <span>
#include <vector>

#include "dsp/dot.h"
#include "dsp/resampler_filters.h"

// To a lower rate in two steps, one filter after the other: what tResampler does in one.
class TwoFilterResampler {
public:
    TwoFilterResampler(uint32_t from, uint32_t to)
        : from_(from / std::gcd(from, to)), to_(to / std::gcd(from, to)), filters_(from_, to_) {}

    std::vector<float> Process(std::span<const float> in) {
        std::vector<float> out;
        out.reserve(in.size());
        for (const float sample : in) {
            // Going backwards puts the newest sample at at_, and the second copy kTaps further on
            // keeps the kTaps values from there contiguous without wrapping.
            at_ = (at_ == 0 ? kTaps : at_) - 1;
            Push(input_, sample);
            Push(band_, Dot(filters_.GetAntiAlias().data(), input_.data() + at_, kTaps));
            // From 3 to 2, phase_ goes 3, 1 (output), 4, 2 (none), 0 (output), 3: two samples
            // leave for three that come.
            phase_ -= to_;
            if (phase_ >= to_) continue;
            const std::span<const float> taps = filters_.GetPhase(phase_);
            out.push_back(Dot(taps.data(), band_.data() + at_, taps.size()));
            phase_ += from_;
        }
        return out;
    }

private:
    static constexpr size_t kTaps = tResamplerFilters::kAntiAliasTaps;

    void Push(std::vector<float>& history, float sample) {
        history[at_] = history[at_ + kTaps] = sample;
    }

    const uint32_t from_;
    const uint32_t to_;
    const tResamplerFilters filters_;
    std::vector<float> input_ = std::vector<float>(2 * kTaps);
    std::vector<float> band_ = std::vector<float>(2 * kTaps);
    size_t at_ = 0;
    uint32_t phase_ = from_;
};
