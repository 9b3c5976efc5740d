#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Kernels that give the sound between two samples, in equal steps from the first to the second.
class SincTable {
public:
    // `band`: the highest frequency that comes through, as a share of the one that samples can
    // hold.
    SincTable(double band, uint32_t steps);

    uint32_t Taps() const { return taps_; }  // even; the place is after the first half of them
    uint32_t Steps() const { return steps_; }

    // The value there. `samples`: as many as there are taps.
    template <class Sample>
    int16_t Interpolate(const Sample* samples, uint32_t step) const {
        const float* kernel = &kernels_[size_t{step} * taps_];
        float sum = 0;
        for (uint32_t i = 0; i < taps_; ++i) sum += kernel[i] * float(samples[i]);
        return Round(sum);
    }

private:
    static int16_t Round(float sample);

    const uint32_t taps_;
    const uint32_t steps_;
    std::vector<float> kernels_;
};
