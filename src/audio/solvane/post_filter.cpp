/*
 * Turns every sample by a slowly running angle: the delayed sound times a cosine, less its Hilbert
 * transform times a sine. The output comes 31 samples late. History and phase go on across calls,
 * so the block length doesn't matter.
 */
#include "audio/solvane/post_filter.h"

#include <cmath>
#include <numbers>

#include "audio/solvane/fixed_point.h"

namespace {

constexpr int kQuarter = 800;

// Every second coefficient of the Hilbert transformer's first half; the others are 0, the second
// half is the first one mirrored with the other sign.
constexpr int kHilbert[] = {-10,  -26,  -53,   -93,   -152,  -234,  -347,  -497,
                            -697, -963, -1321, -1824, -2581, -3878, -6774, -20800};

const std::array<int16_t, kQuarter + 1>& QuarterSine() {
    static const auto table = [] {
        // Both ends are included, as phase_ and its complement each reach 0 and 800.
        std::array<int16_t, kQuarter + 1> sine;
        for (int i = 0; i <= kQuarter; ++i) {
            sine[i] = static_cast<int16_t>(
                std::lround(32767 * std::sin(std::numbers::pi * i / (2 * kQuarter))));
        }
        return sine;
    }();
    return table;
}

}  // namespace

void tPostFilter::Process(std::span<int16_t> samples) {
    const auto& sine = QuarterSine();
    for (int16_t& sample : samples) {
        // The second copy lies 63 places on, so that 63 samples in a row can be read from any
        // next_.
        history_[next_] = history_[next_ + kTaps] = sample;
        next_ = (next_ + 1) % kTaps;
        const int16_t* x = &history_[next_];  // oldest first

        int64_t sum = 0;
        for (size_t i = 0; i < std::size(kHilbert); ++i) {
            sum += 2 * int64_t{kHilbert[i]} * (x[2 * i] - x[kTaps - 1 - 2 * i]);
        }
        const int64_t turned = -sum >> 16;
        const int s = sineSign_ * sine[phase_];
        const int c = cosineSign_ * sine[kQuarter - phase_];
        // Both products are Q31, and their sum may exceed 32 bits before it is saturated.
        sample =
            static_cast<int16_t>(slv::Sat32(2 * int64_t{x[kTaps / 2]} * c - 2 * turned * s) >> 16);

        // Runs up to 800 and back to 0, 3200 steps a period. Each sign changes just after its
        // table value was 0, so the wave doesn't jump.
        phase_ += step_;
        if (phase_ > kQuarter) {
            phase_ = kQuarter - 1;
            step_ = -1;
            cosineSign_ = -cosineSign_;
        } else if (phase_ < 0) {
            phase_ = 1;
            step_ = 1;
            sineSign_ = -sineSign_;
        }
    }
}
