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
    // Spectra of every 4 ms.
    void Process(std::span<const slv::Complex16> farEnd, std::span<const slv::Complex16> nearEnd);

    static constexpr size_t kDelays = 96;
    // Looks that agree make it more and more certain that there is an echo, and where.
    bool IsSuspected() const { return evidence_ > 1; }
    bool IsKnown() const { return evidence_ >= kEnough; }
    bool IsSure() const { return evidence_ >= kSure; }
    void LookAgain() { evidence_ = 0; }
    size_t Get() const { return delay_; }  // in 4 ms; that of the strongest reflection

private:
    static constexpr size_t kBins = 12;
    static constexpr float kEnough = 4;
    static constexpr float kSure = 6;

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

    std::array<tBin, kBins> bins_{};
    size_t newest_ = 0;
    int count_ = 0;
    size_t delay_ = 0;
    float evidence_ = 0;  // one for each look that found the same, more for a clear one
};
