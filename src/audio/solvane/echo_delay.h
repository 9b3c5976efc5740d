#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "audio/solvane/fixed_point.h"

// Finds how much later than its reference the echo comes, as televisions and wireless speakers play
// later than they say. A coarse filter over a long time, in a few frequency bins only: where its
// coefficients stand out is the echo. Knows the delay after half a second of speech, also beside
// noise or another voice.
class tEchoDelay {
public:
    static constexpr size_t kMostEarly = 8;
    // `early`: by how much it may come before its reference, in 4 ms; at most kMostEarly.
    explicit tEchoDelay(size_t early = 0) : early_(early) {}

    // Spectra of every 4 ms.
    void Process(std::span<const slv::Complex16> farEnd, std::span<const slv::Complex16> nearEnd);

    static constexpr size_t kDelays = 96;
    // Looks that agree make it more and more certain that there is an echo, and where.
    bool IsSuspected() const { return evidence_ > 1; }
    bool IsKnown() const { return evidence_ >= kEnough; }
    bool IsSure() const { return evidence_ >= kSure; }
    // An echo stays. What a near voice taught in its place fades while the far end talks alone.
    bool IsBeyondDoubt() const { return evidence_ >= kBeyondDoubt && !isFading_; }
    void LookAgain() { evidence_ = 0; }
    // In 4 ms; that of the strongest reflection.
    int Get() const { return static_cast<int>(delay_) - static_cast<int>(early_); }

private:
    static constexpr size_t kBins = 12;
    static constexpr float kEnough = 4;
    static constexpr float kSure = 6;
    static constexpr float kBeyondDoubt = 40;

    struct tBin {
        // The far end's past, newest first; twice, so that it is contiguous.
        std::array<float, 2 * kDelays> farRe{};
        std::array<float, 2 * kDelays> farIm{};
        std::array<float, kDelays> re{};
        std::array<float, kDelays> im{};
        float farPower = 0;

        void Learn(slv::Complex16 farEnd, slv::Complex16 nearEnd, size_t newest);
    };

    void Find();

    size_t early_;
    std::array<std::array<slv::Complex16, kBins>, kMostEarly + 1> nearEnds_{};  // newest first
    std::array<tBin, kBins> bins_{};
    size_t newest_ = 0;
    int count_ = 0;
    size_t delay_ = 0;
    float evidence_ = 0;   // one for each look that found the same, more for a clear one
    float strongest_ = 0;  // of late, the power that all coefficients had together
    bool isFading_ = false;
};
