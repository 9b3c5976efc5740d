#include "audio/solvane/clock_drift.h"

#include <algorithm>

namespace {

// Up to 3.7 kHz at 16 kHz: above, a late filter may be off by half a turn.
constexpr size_t kFirstBin = 2;
constexpr size_t kEndBin = 30;

constexpr double kLeastPower = 1000;
constexpr double kSmoothing = 0.01;
constexpr double kGain = 1e-4;      // finds the drift within 3 s
constexpr double kMostTurn = 2e-3;  // 1200 ppm

}  // namespace

void tClockDrift::Process(std::span<const slv::Complex32> errors,
                          std::span<const slv::Complex32> echoes) {
    double late = 0;
    double power = 0;
    for (size_t k = kFirstBin; k < kEndBin; ++k) {
        const slv::Complex16 error = slv::Round16(errors[k]);
        const slv::Complex16 echo = slv::Round16(echoes[k]);
        const auto bin = static_cast<double>(k);
        late += bin * (error.im * echo.re - error.re * echo.im);
        power += bin * bin * (echo.re * echo.re + echo.im * echo.im);
    }
    // Beside a weak echo most of the error is something else.
    const double phase = late / (power + usualPower_ + kLeastPower);
    usualPower_ += (power - usualPower_) * kSmoothing;
    turn_ = std::clamp(turn_ + phase * kGain, -kMostTurn, kMostTurn);
}
