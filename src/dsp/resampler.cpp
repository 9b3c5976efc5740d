#include "dsp/resampler.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <utility>

#include "dsp/dot.h"
#include "platform/lock.h"
#include "platform/per_process.h"

namespace {

constexpr float kFullScale = 32767.0f;

float ToFloat(int16_t sample) {
    return static_cast<float>(sample) * (1.0f / kFullScale);
}
float ToFloat(float sample) {
    return sample;
}

template <typename Sample>
Sample FromFloat(float value);
template <>
float FromFloat<float>(float value) {
    return std::clamp(value, -1.0f, 1.0f);
}
template <>
int16_t FromFloat<int16_t>(float value) {
    return static_cast<int16_t>(std::clamp(value, -1.0f, 1.0f) * kFullScale);
}

}  // namespace

std::shared_ptr<const tResamplerFilters> tResampler::GetFilters(uint32_t decimation,
                                                                uint32_t interpolation) {
    struct tRegistry {
        tLock lock{LockRank::ResamplerTables, "resampler tables"};
        std::map<std::pair<uint32_t, uint32_t>, std::weak_ptr<const tResamplerFilters>> entries;
    };
    auto& registry = PerProcess([] { return new tRegistry; });

    tLockGuard guard(registry.lock);
    auto& entry = registry.entries[{decimation, interpolation}];
    std::shared_ptr<const tResamplerFilters> filters = entry.lock();
    if (!filters) entry = filters = std::make_shared<tResamplerFilters>(decimation, interpolation);
    return filters;
}

std::unique_ptr<tResampler> tResampler::Create(uint32_t inputRateX10, uint32_t outputRateX10) {
    if (inputRateX10 == 0 || outputRateX10 == 0) return nullptr;
    const uint32_t common = std::gcd(inputRateX10, outputRateX10);
    return std::unique_ptr<tResampler>(
        new tResampler(inputRateX10 / common, outputRateX10 / common));
}

tResampler::tResampler(uint32_t decimation, uint32_t interpolation)
    : decimation_(decimation), interpolation_(interpolation) {
    if (decimation != interpolation) filters_ = GetFilters(decimation, interpolation);
    Reset();
}

void tResampler::Reset() {
    input_ = {};
    phase_ = interpolation_ < decimation_ ? decimation_ : 0;
}

void tResampler::CopyState(const tResampler& other) {
    if (other.filters_ != filters_) return Reset();
    input_ = other.input_;
    phase_ = other.phase_;
}

size_t tResampler::Process(std::span<const int16_t> in, std::span<int16_t> out) {
    return Run(in, out);
}

size_t tResampler::ProcessFloat(std::span<const float> in, std::span<float> out) {
    return Run(in, out);
}

template <typename Sample>
size_t tResampler::Run(std::span<const Sample> in, std::span<Sample> out) {
    if (!filters_) {
        const size_t count = std::min(in.size(), out.size());
        std::copy_n(in.begin(), count, out.begin());
        return count;
    }
    return interpolation_ > decimation_ ? Raise(in, out) : Lower(in, out);
}

float tResampler::Interpolate() const {
    const std::span<const float> taps = filters_->GetTaps(phase_);
    return Dot(taps.data(), input_.Newest(), taps.size());
}

// `phase_` is the time from the newest input sample to the next output sample.
template <typename Sample>
size_t tResampler::Raise(std::span<const Sample> in, std::span<Sample> out) {
    size_t written = 0;
    for (const Sample sample : in) {
        input_.Push(ToFloat(sample));
        for (; phase_ < interpolation_; phase_ += decimation_)
            if (written < out.size()) out[written++] = FromFloat<Sample>(Interpolate());
        phase_ -= interpolation_;
    }
    return written;
}

template <typename Sample>
size_t tResampler::Lower(std::span<const Sample> in, std::span<Sample> out) {
    size_t written = 0;
    for (const Sample sample : in) {
        input_.Push(ToFloat(sample));
        phase_ -= interpolation_;
        if (phase_ >= interpolation_) continue;
        if (written < out.size()) out[written++] = FromFloat<Sample>(Interpolate());
        phase_ += decimation_;
    }
    return written;
}
