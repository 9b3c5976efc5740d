/*
 * Tracks the power at two tones and at the sums and differences of their multiples, and reports
 * the ratio of the two groups in decibels. The constructor picks the bins once; AddBlock then
 * smooths the power in them until Reset starts anew.
 */
#include "audio/wizard/thd_meter.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kHzPerBin = 20;
constexpr double kSmoothing = 0.02;
constexpr double kNothing = 1e-15;

}  // namespace

tThdMeter::tThdMeter(int f1, int f2, int rate, int order)
    : length_(rate / kHzPerBin), transform_(BlockLength()), block_(BlockLength()) {
    const auto add = [this](int hz) { bins_.push_back({static_cast<size_t>(hz / kHzPerBin)}); };
    add(f1);
    add(f2);
    for (int a = -order; a <= order; ++a) {
        for (int b = -order; b <= order; ++b) {
            const bool isTone = (a == 1 && b == 0) || (a == 0 && b == 1);
            // For 700 and 1111 Hz, a = 2 and b = -1 give 289 Hz, which lands in bin 14.
            const int hz = a * f1 + b * f2;
            if (!isTone && hz >= 1 && hz <= rate / 2) add(hz);
        }
    }
}

void tThdMeter::Reset() {
    for (tBin& bin : bins_) bin.power = 0;
}

void tThdMeter::AddBlock(std::span<const int16_t> samples) {
    // The samples must not outnumber BlockLength(), the size of block_.
    std::ranges::transform(samples, block_.begin(), [](int16_t x) { return x / 32767.0; });
    for (tBin& bin : bins_) {
        const double power = std::norm(transform_.Get(block_, bin.number));
        bin.power += kSmoothing * (power - bin.power);
    }
}

double tThdMeter::GetDistortion() const {
    double others = 0;
    for (size_t i = 2; i < bins_.size(); ++i) others += bins_[i].power;
    // Powers of 1 and 0.01 give -20 dB. Right after Reset both sides are kNothing, which gives 0
    // dB.
    return -10 * std::log10(std::max(bins_[0].power + bins_[1].power, kNothing) /
                            std::max(others, kNothing));
}
