#pragma once

#include <array>
#include <span>

#include "audio/solvane/fixed_point.h"

// How much of the far end the microphone hears at most, in each frequency bin: where the far end
// has been loud for longer than its sound takes to come back, the pauses of all other sounds show
// it. What is louder than that is a near voice. This holds before the echo filter has learned
// anything, and so tells an echo from a voice within the first word.
class tEchoBound {
public:
    static constexpr size_t kBins = 65;

    // One block's spectra. `errors`, in 16.16: what the echo filter leaves of the near end, which
    // is all of it at first.
    void Process(std::span<const slv::Complex16, kBins> farEnd,
                 std::span<const slv::Complex16, kBins> nearEnd,
                 std::span<const slv::Complex32, kBins> errors);
    void Forget();  // the echo comes later than was thought

    bool IsNearHeard() const { return hold_ > 0; }  // or was a moment ago
    bool IsNearClear() const;                       // beyond what distortion looks like

    // The power in each bin that may be echo although the filter expects none, because the far end
    // has hardly had any sound there so far.
    std::span<const float, kBins> GetNewEchoes() const { return newEchoes_; }

private:
    static constexpr float kUnknown = 1;
    static constexpr size_t kLowestCount = 4;

    // Powers, smoothed.
    struct tBin {
        float far = 0;
        float near = 0;
        float left = 0;                               // of the near end
        float noise = 1e9f;                           // the microphone's lowest of late
        float farPeak = 0;                            // falls as a room's echo does
        std::array<float, kLowestCount> farLowest{};  // the newest first
        float mostEcho = kUnknown;                    // for a far end of 1
        float news = 1;                               // falls as the filter hears the far end

        void Follow(float newFar, float newNear, float newLeft, bool nextLowest);
        float GetEcho() const { return mostEcho * farPeak; }
        float GetLikelihood() const;  // of a near voice
    };

    std::array<tBin, kBins> bins_{};
    std::array<float, kBins> newEchoes_{};
    int blocks_ = 0;
    float likelihood_ = 0;
    int hold_ = 0;
};
