#include "dsp/rate_converter.h"

#include <algorithm>
#include <utility>

#include "base/rate_codes.h"

bool tRateConverter::SetRates(uint32_t inputCode, uint32_t outputCode) {
    if (inputCode == inputCode_ && outputCode == outputCode_) {
        clean_ = true;
        return true;
    }
    const uint32_t input = GetSampleRateX10(inputCode);
    const uint32_t output = GetSampleRateX10(outputCode);
    std::unique_ptr<tResampler> resampler;
    if (input != output) {
        resampler = tResampler::Create(input, output);
        if (!resampler) return false;
    }
    resampler_ = std::move(resampler);
    ratio_ = input && output ? float(input) / float(output) : 1.0f;
    inputCode_ = inputCode;
    outputCode_ = outputCode;
    clean_ = true;
    return true;
}

size_t tRateConverter::Process(std::span<const int16_t> in, std::span<int16_t> out) {
    if (resampler_) {
        clean_ = false;
        return resampler_->Process(in, out);
    }
    const size_t count = std::min(in.size(), out.size());
    std::copy_n(in.begin(), count, out.begin());
    return count;
}

size_t tRateConverter::ProcessFloat(std::span<const float> in, std::span<float> out) {
    if (resampler_) {
        clean_ = false;
        return resampler_->ProcessFloat(in, out);
    }
    const size_t count = std::min(in.size(), out.size());
    std::copy_n(in.begin(), count, out.begin());
    return count;
}

void tRateConverter::Reset() {
    if (!clean_ && resampler_) resampler_->Reset();
    clean_ = true;
}
