#include "audio/solvane/noise_suppressor.h"

#include <algorithm>

using slv::Complex32;

namespace {

constexpr int32_t kOne = 4096;        // Q12
constexpr int32_t kLeastNoise = 128;  // power: a quiet room's, which needs no learning
constexpr int32_t kHighestRatio = 0x1FFE0;
constexpr int32_t kSmoothing = slv::Q31(0.03);
constexpr int32_t kLowBinFloor = 0x0CCCCCCC;
constexpr size_t kLowBins = 4;

void FollowRatio(int32_t& ratio, int32_t power, int32_t noise) {
    const int64_t now =
        std::min<int64_t>((int64_t{power} * kOne) / (int64_t{noise} + kLeastNoise), kHighestRatio);
    ratio -=
        slv::MulQ31(ratio - std::max<int32_t>(static_cast<int32_t>(now) - kOne, 0), kSmoothing);
}

int32_t WienerGain(int32_t ratio, int32_t floor) {
    return std::max(slv::Sat32((int64_t{ratio} << 31) / (ratio + kOne)), floor);
}

Complex32 Scale(Complex32 x, int32_t gain) {
    return {slv::MulQ31(x.re, gain), slv::MulQ31(x.im, gain)};
}

}  // namespace

tNoiseSuppressor::tOutput tNoiseSuppressor::Process(size_t bin, Complex32 value, int16_t floor,
                                                    bool learn) {
    tRecord& r = records_[bin];
    const int32_t power = slv::Sat32(slv::Power(slv::Round16(value)));
    FollowRatio(r.fastRatio, power, r.fastPower);
    FollowRatio(r.slowRatio, power, r.slowPower);
    r.peak = std::max(r.peak * 0.9987f, static_cast<float>(r.fastRatio) / kOne);

    r.fastPower += slv::MulQ31(power - r.fastPower, kSmoothing);
    if (learn) {
        const int32_t factor = slv::Q31(0.002) / (kOne + r.slowRatio) * kOne;
        r.slowPower += slv::MulQ31(power - r.slowPower, factor);
    }

    const int32_t lowest = bin < kLowBins ? kLowBinFloor : int32_t{floor} << 16;
    return {Scale(value, WienerGain(r.fastRatio, lowest)),
            Scale(value, WienerGain(r.slowRatio, lowest))};
}

float tNoiseSuppressor::FindPeak() const {
    return std::ranges::max_element(records_, {}, &tRecord::peak)->peak;
}

int64_t tNoiseSuppressor::SumSlowRatios() const {
    int64_t sum = 0;
    for (const tRecord& record : records_) sum += record.slowRatio;
    return sum;
}
