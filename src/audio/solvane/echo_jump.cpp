/*
 * Compares the microphone's recent spectra with the echo the filter expects, at 25 whole-block
 * offsets, and reports when they fit clearly better at another time than the present one. Each
 * call of Process stores both spectra in rings and updates a smoothed cross spectrum for every
 * offset. On every fourth call the search normalises these by the smoothed powers and turns their
 * phases to try the single samples in between.
 */
#include "audio/solvane/echo_jump.h"

#include <cmath>
#include <cstdlib>
#include <numbers>

namespace {

constexpr int kBlock = 32;
constexpr int kFrame = 128;
constexpr float kSmoothing = 0.06f;  // over 32 ms
// Added to both powers before they divide, so that silence causes no division by zero and very
// quiet bins count for little.
constexpr float kLeastPower = 100;
constexpr size_t kLookEvery = 4;

constexpr float kInPlace = 0.5f;
constexpr float kClear = 0.25f;
constexpr float kClearer = 1.5f;  // than where it was

// By half a block either way, and one sample more.
constexpr int kMostSamples = kBlock / 2 + 1;
// The search runs from -16 to 15 and the interpolation reads one sample further on either side, so
// -17 needs a row too.
struct tTurns {
    float re[2 * kMostSamples + 1][32];
    float im[2 * kMostSamples + 1][32];

    tTurns() {
        for (int d = 0; d <= 2 * kMostSamples; ++d) {
            for (int i = 0; i < 32; ++i) {
                const double turn = 2 * std::numbers::pi * (int{tEchoJump::kFirstBin} + i) *
                                    (d - kMostSamples) / kFrame;
                re[d][i] = static_cast<float>(std::cos(turn));
                im[d][i] = static_cast<float>(std::sin(turn));
            }
        }
    }
};

}  // namespace

void tEchoJump::tEnd::Push(size_t at, const tSpectrum& spectrum) {
    past[at] = spectrum;
    for (size_t i = 0; i < kBins; ++i) {
        const float now = spectrum.re[i] * spectrum.re[i] + spectrum.im[i] * spectrum.im[i];
        power[i] += (now - power[i]) * kSmoothing;
    }
}

bool tEchoJump::Process(std::span<const slv::Complex16> nearEnd,
                        std::span<const slv::Complex32> echoes) {
    constexpr size_t kPast = kMostBlocks + 1;
    const size_t now = ++blocks_ % kPast;
    tSpectrum near;
    tSpectrum echo;
    for (size_t i = 0; i < kBins; ++i) {
        near.re[i] = nearEnd[kFirstBin + i].re;
        near.im[i] = nearEnd[kFirstBin + i].im;
        echo.re[i] = static_cast<float>(echoes[kFirstBin + i].re) / 65536;
        echo.im[i] = static_cast<float>(echoes[kFirstBin + i].im) / 65536;
    }
    near_.Push(now, near);
    echo_.Push(now, echo);
    for (size_t offset = 0; offset < kOffsets; ++offset) {
        const bool early = offset < kMostBlocks;
        const size_t back = early ? kMostBlocks - offset : offset - kMostBlocks;
        // With 13 slots, now at 3 and back at 5 give slot 11. kPast is added first because the
        // unsigned difference could wrap below zero.
        const size_t then = (now + kPast - back) % kPast;
        const tSpectrum& a = near_.past[early ? then : now];
        const tSpectrum& b = echo_.past[early ? now : then];
        tSpectrum& sum = common_[offset];
        for (size_t i = 0; i < kBins; ++i) {
            sum.re[i] += (a.re[i] * b.re[i] + a.im[i] * b.im[i] - sum.re[i]) * kSmoothing;
            sum.im[i] += (a.im[i] * b.re[i] - a.re[i] * b.im[i] - sum.im[i]) * kSmoothing;
        }
    }
    return blocks_ % kLookEvery == 0 && Find();
}

float tEchoJump::Match(size_t offset, int samples) const {
    static const tTurns turns;
    const float* const re = turns.re[samples + kMostSamples];
    const float* const im = turns.im[samples + kMostSamples];
    const tSpectrum& common = common_[offset];
    float sum = 0;
    for (size_t i = 0; i < kBins; ++i) {
        sum += (common.re[i] * re[i] + common.im[i] * im[i]) * scale_[i];
    }
    return sum;
}

bool tEchoJump::Find() {
    for (size_t i = 0; i < kBins; ++i) {
        scale_[i] =
            1 /
            (kBins * std::sqrt((near_.power[i] + kLeastPower) * (echo_.power[i] + kLeastPower)));
    }
    const float here = Match(kMostBlocks, 0);
    // The echo is still where the filter expects it, which also spares the 800 trials below.
    if (here > kInPlace) return false;
    float best = 0;
    size_t offset = 0;
    int samples = 0;
    for (size_t o = 0; o < kOffsets; ++o) {
        for (int s = -kBlock / 2; s < kBlock / 2; ++s) {
            const float match = Match(o, s);
            if (match <= best) continue;
            best = match;
            offset = o;
            samples = s;
        }
    }
    // A new place must be good in itself and against the present one: with here at 0.3, best must
    // reach 0.45.
    if (best < kClear || best < kClearer * here) return false;
    const int whole = (static_cast<int>(offset) - int{kMostBlocks}) * kBlock + samples;
    if (std::abs(whole) < 2) return false;
    const float before = Match(offset, samples - 1);
    const float after = Match(offset, samples + 1);
    // The peak of a parabola through the three matches gives the fraction: 0.3, 0.5 and 0.4 yield
    // 0.1 / 0.6, about 0.17 samples.
    samples_ = whole + (after - before) / (4 * best - 2 * before - 2 * after);
    return true;
}
