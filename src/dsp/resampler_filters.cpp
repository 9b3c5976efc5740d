#include "dsp/resampler_filters.h"

#include <algorithm>
#include <cmath>
#include <numbers>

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

}  // namespace

tResamplerFilters::tResamplerFilters(uint32_t decimation, uint32_t interpolation) {
    MakePhases(decimation, interpolation);
    if (interpolation >= decimation) {
        taps_ = phases_;
        return;
    }
    MakeAntiAlias(double(decimation) / interpolation);
    Fold();
}

void tResamplerFilters::MakePhases(uint32_t decimation, uint32_t interpolation) {
    phases_.resize(size_t{interpolation} * kPhaseTaps);
    const double cutoff = std::numbers::pi / std::max(decimation, interpolation);
    const double gain = interpolation < decimation ? double(interpolation) / decimation : 1.0;
    const size_t length = phases_.size();
    const double half = double(length) / 2;
    for (size_t j = 0; j < length; ++j) {
        const double t = double(j) - half + 0.5;
        phases_[j % interpolation * kPhaseTaps + j / interpolation] =
            float(gain * Sinc(cutoff * t) * KaiserWindow(t / half));
    }
}

void tResamplerFilters::MakeAntiAlias(double ratio) {
    const double width = (0.0315 * ratio + 0.988) * ratio;
    for (size_t i = 0; i < kAntiAliasTaps; ++i) {
        const double t = double(i) - kAntiAliasTaps / 2 + 0.5;
        antiAlias_[i] = float(Sinc(std::numbers::pi * t / width) / width *
                              KaiserWindow(t / (kAntiAliasTaps / 2)));
    }
}

void tResamplerFilters::Fold() {
    length_ = kFoldedTaps;
    taps_.resize(phases_.size() / kPhaseTaps * length_);
    for (size_t i = 0; i < phases_.size(); ++i) {
        float* to = &taps_[i / kPhaseTaps * length_ + i % kPhaseTaps];
        for (size_t k = 0; k < kAntiAliasTaps; ++k) to[k] += phases_[i] * antiAlias_[k];
    }
}
