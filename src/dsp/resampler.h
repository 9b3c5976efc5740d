#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "dsp/resampler_filters.h"

// Mono audio from one sample rate to another, by any ratio. Its owner's lock guards it; processing
// allocates nothing. The filters of one ratio are shared by all who use it.
class tResampler {
public:
    // Rates in tenths of Hz. Null when one of them is 0. Equal rates copy.
    static std::unique_ptr<tResampler> Create(uint32_t inputRateX10, uint32_t outputRateX10);

    // Takes all of `in` and returns the samples written. `out` needs room for MaxOutput samples:
    // what doesn't fit is lost.
    size_t Process(std::span<const int16_t> in, std::span<int16_t> out);
    size_t ProcessFloat(std::span<const float> in, std::span<float> out);  // within [-1, 1]

    size_t MaxOutput(size_t inputSamples) const {
        return (inputSamples * interpolation_ + decimation_ - 1) / decimation_;
    }

    void Reset();

    // Goes on where `other` stands. Starts anew when the two have different ratios.
    // For a stream that moves to another converter; none does today.
    void CopyState(const tResampler& other);

private:
    // The newest samples first, always in one piece: every sample is stored twice.
    class tHistory {
    public:
        void Push(float sample) {
            position_ = (position_ == 0 ? kLength : position_) - 1;
            samples_[position_] = samples_[position_ + kLength] = sample;
        }
        const float* Newest() const { return samples_.data() + position_; }

    private:
        static constexpr size_t kLength = tResamplerFilters::kFoldedTaps;

        std::array<float, 2 * kLength> samples_{};
        size_t position_ = 0;
    };

    static std::shared_ptr<const tResamplerFilters> GetFilters(uint32_t decimation,
                                                               uint32_t interpolation);

    tResampler(uint32_t decimation, uint32_t interpolation);
    float Interpolate() const;
    template <typename Sample>
    size_t Run(std::span<const Sample> in, std::span<Sample> out);
    template <typename Sample>
    size_t Raise(std::span<const Sample> in, std::span<Sample> out);
    template <typename Sample>
    size_t Lower(std::span<const Sample> in, std::span<Sample> out);

    const uint32_t decimation_;     // the input rate, divided by what both have in common
    const uint32_t interpolation_;  // the output rate likewise
    std::shared_ptr<const tResamplerFilters> filters_;  // null for equal rates
    tHistory input_;
    uint32_t phase_ = 0;
};
