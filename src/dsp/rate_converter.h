#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "dsp/resampler.h"

// Mono audio between two sample-rate codes (base/rate_codes.h). Copies while the rates are equal or
// none is set. Its owner's lock guards it.
class tRateConverter {
public:
    // False, with nothing changed, when a rate is unknown. Allocates when the rates change.
    bool SetRates(uint32_t inputCode, uint32_t outputCode);

    // Takes all of `in` and returns the samples written; `out` needs room for MaxOutput samples.
    size_t Process(std::span<const int16_t> in, std::span<int16_t> out);
    size_t ProcessFloat(std::span<const float> in, std::span<float> out);
    size_t MaxOutput(size_t inputSamples) const {
        return resampler_ ? resampler_->MaxOutput(inputSamples) : inputSamples;
    }

    // Forgets the samples that the filters hold.
    void Reset();

    float Ratio() const { return ratio_; }  // input Hz / output Hz
    uint32_t InputRate() const { return inputCode_; }
    uint32_t OutputRate() const { return outputCode_; }

private:
    float ratio_ = 1.0f;
    uint32_t outputCode_ = 0;
    uint32_t inputCode_ = 0;
    std::unique_ptr<tResampler> resampler_;
    bool clean_ = true;
};
