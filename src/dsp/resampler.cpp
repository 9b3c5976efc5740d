#include "dsp/resampler.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <numeric>
#include <utility>
#include <vector>

#include "dsp/dot.h"
#include "platform/lock.h"

namespace {

constexpr double kKaiserBeta = 2.5 * std::numbers::pi;

double Bessel0(double x) {
    double sum = 1.0, term = 1.0;
    for (int k = 1; term > 1e-6; ++k) {
        const double factor = x / 2 / k;
        term *= factor * factor;
        sum += term;
    }
    return sum;
}

// `position` runs from -1 to 1 over the window.
double KaiserWindow(double position) {
    static const double scale = Bessel0(kKaiserBeta);
    return Bessel0(kKaiserBeta * std::sqrt(std::max(0.0, 1.0 - position * position))) / scale;
}

double Sinc(double x) {
    return std::sin(x) / x;
}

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

struct tResampler::tFilters {
    tFilters(uint32_t decimation, uint32_t interpolation);

    std::vector<float> phases;  // for each position between two input samples, its taps
    std::array<float, kAntiAliasTaps> antiAlias{};
};

tResampler::tFilters::tFilters(uint32_t decimation, uint32_t interpolation)
    : phases(size_t{interpolation} * kPhaseTaps) {
    const double cutoff = std::numbers::pi / std::max(decimation, interpolation);
    const double gain = interpolation < decimation ? double(interpolation) / decimation : 1.0;
    const size_t length = phases.size();
    const double half = double(length) / 2;
    for (size_t j = 0; j < length; ++j) {
        const double t = double(j) - half + 0.5;
        phases[j % interpolation * kPhaseTaps + j / interpolation] =
            float(gain * Sinc(cutoff * t) * KaiserWindow(t / half));
    }
    if (interpolation >= decimation) return;

    const double ratio = double(decimation) / interpolation;
    const double width = (0.0315 * ratio + 0.988) * ratio;
    for (size_t i = 0; i < kAntiAliasTaps; ++i) {
        const double t = double(i) - kAntiAliasTaps / 2 + 0.5;
        antiAlias[i] = float(Sinc(std::numbers::pi * t / width) / width *
                             KaiserWindow(t / (kAntiAliasTaps / 2)));
    }
}

std::shared_ptr<const tResampler::tFilters> tResampler::GetFilters(uint32_t decimation,
                                                                   uint32_t interpolation) {
    struct tRegistry {
        tLock lock{LockRank::ResamplerTables, "resampler tables"};
        std::map<std::pair<uint32_t, uint32_t>, std::weak_ptr<const tFilters>> entries;
    };
    static auto& registry = *new tRegistry;  // outlives threads that still run at exit

    tLockGuard guard(registry.lock);
    auto& entry = registry.entries[{decimation, interpolation}];
    std::shared_ptr<const tFilters> filters = entry.lock();
    if (!filters) entry = filters = std::make_shared<tFilters>(decimation, interpolation);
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
    input_ = band_ = {};
    phase_ = interpolation_ < decimation_ ? decimation_ : 0;
}

void tResampler::CopyState(const tResampler& other) {
    if (other.filters_ != filters_) return Reset();
    input_ = other.input_;
    band_ = other.band_;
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

float tResampler::Interpolate(const tHistory& history) const {
    return Dot(filters_->phases.data() + phase_ * kPhaseTaps, history.Newest(), kPhaseTaps);
}

// `phase_` is the time from the newest input sample to the next output sample.
template <typename Sample>
size_t tResampler::Raise(std::span<const Sample> in, std::span<Sample> out) {
    size_t written = 0;
    for (const Sample sample : in) {
        input_.Push(ToFloat(sample));
        for (; phase_ < interpolation_; phase_ += decimation_)
            if (written < out.size()) out[written++] = FromFloat<Sample>(Interpolate(input_));
        phase_ -= interpolation_;
    }
    return written;
}

template <typename Sample>
size_t tResampler::Lower(std::span<const Sample> in, std::span<Sample> out) {
    size_t written = 0;
    for (const Sample sample : in) {
        input_.Push(ToFloat(sample));
        band_.Push(Dot(filters_->antiAlias.data(), input_.Newest(), kAntiAliasTaps));
        phase_ -= interpolation_;
        if (phase_ >= interpolation_) continue;
        if (written < out.size()) out[written++] = FromFloat<Sample>(Interpolate(band_));
        phase_ += decimation_;
    }
    return written;
}
